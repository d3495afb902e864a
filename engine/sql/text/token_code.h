#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

namespace nx {

// What kind of token a token is: the place of its name in SqlTokenNames.
enum class TokenCode : uint16_t {};

// Every token of the language, under the name that messages show.
inline constexpr std::string_view SqlTokenNames[] = {
    // Forms
    "<eof>", "<identifier>", "<float_literal>", "<unsigned_integer_literal>",
    "<character_string_literal>", "<quoted_temp_name>", "<quoted_name>",
    "<bracketed_binary_string_literal>", "<comment1>", "<comment2>", "<comment3>", "<white_space>",
    // Signs
    "%%", "::", "<=", ">=", "<>", "||", "%", "&", "/", ";", "?", ":", ".", "=", ")", "(", "*", "<",
    ">", ",", "+", "-",
    // Reserved words
    "COUNT", "ALL", "DISTINCT", "MIN", "MAX", "SUM", "AVG", "MED", "STD", "LIST", "ANY", "SOME",
    "ALTER", "SYSTEMPASSWORD", "TO", "IF", "EXISTS", "WITH", "BESTFIT", "IGNORE", "TABLE", "COLUMN",
    "SET", "DEFAULT", "DROP", "CONSTRAINT", "NOT", "NULL", "CAST", "AS", "ASSERT", "ORDER", "EMPTY",
    "PRIMARY", "UNIQUE", "CHECK", "REFERENCES", "ON", "UPDATE", "DELETE", "BETWEEN", "AND", "TRUE",
    "FALSE", "UNKNOWN", "LEAVE", "START", "COMMIT", "ROLLBACK", "ELSE", "END", "OR", "ITERATE",
    "CREATE", "MEMORY", "ALIAS", "FROM", "PATH", "SCRIPT", "NET", "ASSEMBLY", "AUTHORIZATION",
    "FUNCTION", "RETURNS", "RETURN", "EXTERNAL", "IN", "OUT", "INOUT", "LANGUAGE", "SQL",
    "DETERMINISTIC", "NO", "CONTAINS", "READS", "MODIFIES", "CALLED", "PROCEDURE", "INDEX",
    "GLOBAL", "LOCAL", "CHARACTER", "LOCALE", "LIKE", "TRIGGER", "INSERT", "OF", "REFERENCING",
    "ROW", "FOR", "EACH", "WHEN", "TEXT", "LARGE", "CHAR", "CLOB", "SHORTSTRING", "VARYING",
    "VARCHAR", "SINGLECHAR", "NULLSTRING", "NCHAR", "NVARCHAR", "NATIONAL", "NTEXT", "NCLOB",
    "NSINGLECHAR", "COLLATE", "BLOB", "BINARY", "IMAGE", "BYTEARRAY", "TINYINT", "BYTE", "WORD",
    "DWORD", "INT", "INTEGER", "SMALLINT", "SHORTINT", "LARGEINT", "BIGINT", "AUTOINC", "FLOAT",
    "REAL", "DOUBLE", "PRECISION", "EXTENDED", "MONEY", "NUMERIC", "DECIMAL", "DEC", "DATE", "TIME",
    "DATETIME", "TIMESTAMP", "BOOL", "BOOLEAN", "RECREV", "GUID", "DECLARE", "CURSOR", "FETCH",
    "INTO", "WHERE", "CALL", "ENABLE", "DISABLE", "EXECUTE", "IMMEDIATE", "STARTS", "THEN",
    "ELSEIF", "CASE", "VALUES", "INTERVAL", "IS", "CROSS", "JOIN", "NATURAL", "INNER", "LEFT",
    "RIGHT", "FULL", "USING", "ESCAPE", "MATCH", "INTERSECT", "REPEAT", "UNTIL", "CHARACTER_LENGTH",
    "CHAR_LENGTH", "OCTET_LENGTH", "COALESCE", "EXTRACT", "NULLIF", "POSITION", "SUBSTRING",
    "SYSTEM_ROW#", "TRIM", "LEADING", "TRAILING", "BOTH", "SELECT", "GROUP", "BY", "HAVING",
    "DEFAULT_ALIAS", "PASSWORDS", "BEGIN", "ATOMIC", "FOREIGN", "UNION", "EXCEPT", "SIGNAL", "TRY",
    "CATCH", "WHILE", "DO", "YEAR", "MONTH", "DAY", "HOUR", "MINUTE", "SECOND",
    // Words that can serve as names too. A new word belongs here, since a table may have a column
    // with that name.
    "#B", "#I", "#L", "#OPT", "#S", "#T", "#V", "ABSOLUTE", "ADD", "AFTER", "ASC", "BEFORE",
    "BLOCK", "BLOCKSIZE", "CASCADE", "CHARACTERS", "CLOSE", "CLR", "CODEPAGE", "COLLATION",
    "CURRENT", "CURRENT_DATE", "CURRENT_TIME", "CURRENT_TIMESTAMP", "CURRENT_USER", "DATA", "DESC",
    "DESCRIPTION", "ENCRYPT", "ENCRYPTION", "ENFORCE", "ENGINE", "FIRST", "GROW", "GROWSIZE",
    "INITIAL", "INITIALSIZE", "INPUT", "KANA", "KEY", "LAST", "LOCALTIME", "LOCALTIMESTAMP",
    "LOGMESSAGE", "N", "NAME", "NEW", "NEWGUID", "NEXT", "NONSPACE", "NORESTRICT", "NULLS",
    "OBJECT", "OCTETS", "OLD", "ONLY", "OPEN", "OUTER", "PARTIAL", "PERCENT", "PRIOR", "RELATIVE",
    "REMOVE", "RENAME", "RESTRICT", "ROUTINE", "SERIALIZABLE", "SESSION_USER", "SIMPLE", "SIZE",
    "SNAPSHOT", "SORT", "STORAGE", "STRING", "SYMBOLS", "TEMPORARY", "TOP", "TRANSACTION", "TYPE",
    "U", "UESCAPE", "USE", "USER", "VIEW", "WIDTH", "WORK", "X"};

constexpr TokenCode FindToken(std::string_view name) {
  return static_cast<TokenCode>(std::ranges::find(SqlTokenNames, name) - SqlTokenNames);
}

// The code of a token that is known when this is compiled: Token("SELECT"), Token("<eof>").
consteval TokenCode Token(std::string_view name) {
  const TokenCode code = FindToken(name);
  return code < TokenCode{std::size(SqlTokenNames)} ? code : throw "no such token";
}

// "<identifier>" for a word that isn't in the table. Letter case doesn't matter.
TokenCode FindWord(std::string_view word);

// A name spelt like this has to be quoted. "#B" and "#I" count too, though the grammar takes them
// for names.
bool IsReservedWord(std::string_view word);

}  // namespace nx
