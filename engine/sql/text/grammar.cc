#include "engine/sql/text/grammar.h"

#include <algorithm>
#include <cassert>
#include <deque>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

namespace nx {
namespace {

// The language. Upper-case words, and quoted texts without their quotes, are names of tokens;
// lower-case words are productions. "<identifier>" takes the words that can serve as names, too.
//
//   A B        both, in this order
//   A | B      the first that matches, even if a later one would match more
//   [ A ]      once or not at all
//   { A }      as often as it matches, also not at all; { A }+ at least once
//   { A }^3    the same, for an A that takes what stands before it into itself: what the production
//              has so far then lies three levels deeper in the tree of nodes
//   ( A )      a group
constexpr std::string_view kProductions =
    // Script, switches and statement kinds
    R"sql(
identifier = "<identifier>"
name = identifier | "<quoted_name>" | "<quoted_temp_name>"
column_name = name
identifier_list = identifier { "," identifier }
column_name_list = column_name { "," column_name }
paren_column_list = "(" column_name { "," column_name } ")"
string_list = "<character_string_literal>" { "," "<character_string_literal>" }
script = { script_switch } [ statement ] { ";" [ statement ] } [ ";" ] "<eof>"
next_part = { ELSE | ( ELSEIF condition THEN ) | ( CATCH condition ) | ( UNTIL condition ) }
    [ statement ] ";" "<eof>"
block = compound_statement | if_statement | repeat_statement | try_statement | while_statement
foreign_transaction = BEGIN [ IMMEDIATE ] { identifier } ";" "<eof>"
script_switch = ( #L ( "+" | "-" ) )
    | ( #T "<unsigned_integer_literal>" )
    | option_switch
    | ( #V ( "+" | "-" ) )
option_switch = #OPT "::" identifier "::" identifier [ "=" "<character_string_literal>" ]
statement = { ( #B ( "+" | "-" ) ) | ( #I ( "+" | "-" ) ) | ( #S ( "+" | "-" ) ) }
    statement_kind
statement_list = statement_kind { ";" statement_kind } ";"
compound_statement = BEGIN [ [ NOT ] ATOMIC ] statement_list END
routine_body = compound_statement | statement_kind
statement_kind = insert_statement | update_statement | delete_statement |
    logmessage_statement | create_statement | drop_statement | alter_statement |
    assert_statement | query_expression | return_statement | declare_statement | set_statement |
    leave_statement | iterate_statement | if_statement | while_statement | repeat_statement |
    call_statement | routine_call | start_transaction | commit_statement | rollback_statement |
    try_statement | signal_statement | set_passwords | use_statement | compound_statement |
    execute_immediate | open_statement | fetch_statement | close_statement | enable_statement
)sql"
    // Query expressions
    R"sql(
query_expression = ( joined_table | query_term | parenthesized_query )
    { ( UNION | EXCEPT ) [ ALL | DISTINCT ] query_term }
query_term = query_primary { INTERSECT [ ALL | DISTINCT ] query_primary }
query_primary = select | ( "(" query_term ")" ) | ( TABLE "(" routine_call ")" )
select = SELECT [ ALL | DISTINCT ] [ TOP top_value [ PERCENT ] [ "," top_value ] ]
    selection_list [ INTO name [ "." name ] ] [ FROM from_list ] [ WHERE condition ]
    [ GROUP BY group_column_list ] [ HAVING condition ] [ ORDER BY order_list ]
top_value = parameter | expression | "<unsigned_integer_literal>"
selection_list = selection { "," selection }
selection = "*" | ( condition [ [ AS ] column_name ] )
from_list = from_item { "," from_item }
from_item = ( joined_table | parenthesized_query | table_primary ) [ "(" column_name_list ")" ]
joined_table = table_reference join_clause { join_clause }^3 [ correlation ]
parenthesized_query = "(" query_expression ")" [ correlation ]
table_reference = table_primary | ( "(" query_expression ")" [ correlation ] )
table_primary = ( name [ "." name ] [ correlation ] )
    | ( TABLE "(" name "(" argument_list ")" ")" correlation )
correlation = [ AS ] name
join_clause = ( CROSS JOIN table_reference )
    | ( [ NATURAL ] [ INNER | ( LEFT [ OUTER ] ) | ( RIGHT [ OUTER ] ) | ( FULL [ OUTER ] ) ]
          JOIN table_reference [ ( ON condition ) | ( USING "(" using_column_list ")" ) ] )
using_column_list = column_name { "," column_name }
group_column_list = group_column { "," group_column }
group_column = name [ "." name ] collation_clause
order_list = order_item { "," order_item }
order_item = ( order_column | "<unsigned_integer_literal>" ) order_options
order_column = name [ "." name ]
order_options = collation_clause { IGNORE CASE } [ ASC | DESC ]
    [ ( NULLS ( FIRST | LAST | ONLY ) ) | ( NO NULLS ) ]
collation_clause =
    [ ( ( COLLATE "<character_string_literal>" ) | locale_clause ) compare_options ]
compare_options = { IGNORE ( ( KANA TYPE ) | NONSPACE | SYMBOLS | WIDTH ) } [ USE STRING SORT ]
locale_clause = LOCALE "<unsigned_integer_literal>"
)sql"
    // Conditions and scalar expressions
    R"sql(
condition = condition_term { OR condition_term }
condition_term = condition_factor { AND condition_factor }
condition_factor = [ NOT ] predicate
predicate = exists_predicate
    | unique_predicate
    | contains_predicate
    | ( expression
          [ comparison
          | ( [ NOT ] between_predicate )
          | ( [ NOT ] like_predicate )
          | ( [ NOT ] in_predicate )
          | match_predicate
          | is_predicate ] )
comparison = ( "=" | "<=" | "<" | ">" | ">=" | "<>" | "%" | "%%" )
    ( quantified_subquery | expression )
quantified_subquery = ( ALL | ANY | SOME ) "(" select ")"
between_predicate = BETWEEN expression AND expression
like_predicate = LIKE expression [ ESCAPE expression ] [ IGNORE CASE ]
in_predicate = IN "(" ( select | expression_list ) ")"
match_predicate = MATCH [ UNIQUE ] [ PARTIAL | FULL | SIMPLE ] "(" select ")"
is_predicate = IS [ NOT ] ( NULL | TRUE | FALSE | UNKNOWN )
exists_predicate = EXISTS "(" select ")"
unique_predicate = UNIQUE "(" query_expression ")"
contains_predicate = CONTAINS "(" name "," fulltext_condition ")"
fulltext_condition = [ fulltext_term { OR fulltext_term } ]
fulltext_term = [ fulltext_factor { AND fulltext_factor } ]
fulltext_factor = [ NOT ] [ STARTS WITH ] expression
expression = term { ( "+" | "-" | "||" ) term }
term = factor { ( "*" | "/" ) factor }
factor = [ "-" ]
    ( literal | column_reference | builtin_function | aggregate_function |
      parenthesized_operand | "?" | named_parameter )
literal = string_literal | "<unsigned_integer_literal>" | "<float_literal>" | boolean_literal |
    date_literal | time_literal | timestamp_literal | interval_literal | binary_literal |
    guid_literal | unicode_literal | NULL
column_reference = name [ "." ( ( name [ "." name ] ) | "*" ) ] [ "(" argument_list ")" ]
argument_list = [ expression { "," expression } ]
expression_list = expression { "," expression }
parenthesized_operand = "(" ( condition | select ) ")"
parameter = "?" | named_parameter
named_parameter = ":" name
aggregate_function = ( COUNT "(" ( "*" | ( [ ALL | DISTINCT ] expression ) ) ")" )
    | ( ( MIN | MAX | SUM | AVG | MED | STD | LIST ) "(" [ ALL | DISTINCT ] expression ")" )
builtin_function = ( CASE case_body )
    | ( CAST cast_operand )
    | ( ( CHARACTER_LENGTH | CHAR_LENGTH ) "(" expression [ USING ( CHARACTERS | OCTETS ) ]
          ")" )
    | ( OCTET_LENGTH "(" expression ")" )
    | ( COALESCE "(" expression_list ")" )
    | ( EXTRACT "(" datetime_field FROM expression ")" )
    | ( NULLIF "(" expression "," expression ")" )
    | ( POSITION "(" expression IN expression [ USING ( CHARACTERS | OCTETS ) ] ")" )
    | ( SUBSTRING "(" expression FROM expression [ FOR expression ]
          [ USING ( CHARACTERS | OCTETS ) ] ")" )
    | SYSTEM_ROW#
    | ( TRIM "(" [ LEADING | TRAILING | BOTH ] [ expression ] [ FROM expression ] ")" )
case_body = ( ( expression { simple_when_clause }+ ) | { when_clause }+ ) [ ELSE case_result ]
    END
when_clause = WHEN condition THEN case_result
simple_when_clause = WHEN expression THEN case_result
case_result = NULL | expression
cast_operand = "(" case_result AS data_type ")"
datetime_field = YEAR | MONTH | DAY | HOUR | MINUTE | SECOND
string_literal = { [ N ] "<character_string_literal>" }+
unicode_literal = U "&" { "<character_string_literal>" }+
    [ UESCAPE "<character_string_literal>" ]
binary_literal = ( X { "<character_string_literal>" }+ ) | "<bracketed_binary_string_literal>"
boolean_literal = TRUE | FALSE | UNKNOWN
date_literal = DATE "<character_string_literal>"
time_literal = TIME "<character_string_literal>"
timestamp_literal = TIMESTAMP "<character_string_literal>"
guid_literal = GUID "<character_string_literal>"
interval_literal = INTERVAL [ "+" | "-" ] ( parameter | "<character_string_literal>" )
    datetime_field [ TO datetime_field ]
)sql"
    // Data manipulation and transactions
    R"sql(
insert_statement = INSERT INTO name [ "." name ]
    ( ( DEFAULT VALUES )
    | ( [ "(" column_name_list ")" ] ( values_clause | query_expression ) ) )
values_clause = VALUES "(" value_list ")" { "," "(" value_list ")" }
value_list = value_item { "," value_item }
value_item = DEFAULT | NULL | expression
update_statement = UPDATE table_primary SET update_list [ WHERE condition ]
update_list = update_item { "," update_item }
update_item = name [ "." name ] "=" ( NULL | expression | DEFAULT )
delete_statement = DELETE FROM table_primary [ WHERE condition ]
start_transaction = START TRANSACTION [ SERIALIZABLE | SNAPSHOT ]
commit_statement = COMMIT [ WORK ]
rollback_statement = ROLLBACK [ WORK ]
)sql"
    // Data definition
    R"sql(
create_statement = CREATE
    ( create_function | create_index | create_procedure | create_table | create_trigger |
      create_view | create_assembly | create_alias )
create_table = [ ( GLOBAL | LOCAL ) TEMPORARY ] TABLE name [ "." name ]
    ( table_body | table_as_query )
table_body = [ DESCRIPTION "<character_string_literal>" ]
    [ ( BLOCKSIZE | ( BLOCK [ SIZE ] ) ) "<unsigned_integer_literal>" ]
    [ ( INITIALSIZE | ( INITIAL [ SIZE ] ) ) "<unsigned_integer_literal>" ]
    [ ( GROWSIZE | ( GROW [ SIZE ] ) ) "<unsigned_integer_literal>" ]
    [ STORAGE [ ENGINE ] "<character_string_literal>" ]
    [ ENCRYPTION [ ENGINE ] "<character_string_literal>"
      [ ENCRYPT WITH "<character_string_literal>" ] ] [ DEFAULT character_set_clause ]
    [ DEFAULT ( ( COLLATION "<character_string_literal>" ) | locale_clause ) compare_options ]
    "(" table_element { "," table_element } ")"
table_element = column_definition | table_constraint | ( LIKE name [ "." name ] )
table_as_query = [ "(" column_name_list ")" ] AS "(" select ")" WITH [ NO ] DATA
column_definition = column_name data_type [ DEFAULT default_value ] [ NOT NULL ]
    { [ CONSTRAINT name ] ( ( PRIMARY KEY ) | UNIQUE | ( CHECK "(" condition ")" ) ) }
    [ [ CONSTRAINT name ] REFERENCES name [ "(" column_name ")" ] referential_actions ]
    [ DESCRIPTION "<character_string_literal>" ]
default_value = NULL | default_literal | EMPTY | CURRENT_DATE | CURRENT_TIME | LOCALTIME |
    CURRENT_TIMESTAMP | LOCALTIMESTAMP | NEWGUID | CURRENT_USER | USER | SESSION_USER
default_literal = "<float_literal>"
    | ( [ "-" ] "<unsigned_integer_literal>" )
    | string_literal
    | date_literal
    | time_literal
    | timestamp_literal
    | interval_literal
    | boolean_literal
    | binary_literal
    | guid_literal
referential_actions = { ON ( ( UPDATE referential_action ) | ( DELETE referential_action ) ) }
referential_action = CASCADE | RESTRICT | ( SET NULL ) | ( SET DEFAULT )
table_constraint = [ CONSTRAINT name ]
    ( primary_key_constraint | unique_constraint | foreign_key_constraint | check_constraint )
primary_key_constraint = PRIMARY KEY paren_column_list
unique_constraint = UNIQUE paren_column_list
foreign_key_constraint = FOREIGN KEY paren_column_list REFERENCES name [ paren_column_list ]
    referential_actions
check_constraint = CHECK "(" condition ")"
create_index = [ UNIQUE | PRIMARY ] INDEX name ON name [ "." name ] "(" index_element
    { "," index_element } ")"
index_element = column_name order_options
create_view = VIEW name [ "." name ] [ "(" column_name_list ")" ]
    [ DESCRIPTION "<character_string_literal>" ] AS query_expression
create_alias = ALIAS name FROM alias_path
alias_path = ( "<character_string_literal>" [ ENFORCE ] ) | MEMORY
alter_statement = ALTER ( alter_table | alter_alias | alter_system_password )
alter_table = TABLE name [ "." name ]
    ( ( ADD ( ( [ COLUMN ] column_definition ) | table_constraint ) )
    | ( ALTER [ COLUMN ] column_name alter_column_action )
    | ( DROP
          ( ( [ COLUMN [ IF EXISTS ] ] column_name [ RESTRICT ] )
          | ( CONSTRAINT [ IF EXISTS ] name [ RESTRICT ] ) ) )
    | ( SET DESCRIPTION "<character_string_literal>" )
    | ( RENAME [ TO ] name ( IGNORE | RESTRICT ) ) )
alter_column_action = ( SET DEFAULT default_value )
    | ( DROP ( DEFAULT | ( CONSTRAINT NOT NULL ) ) )
    | ( ADD CONSTRAINT NOT NULL )
    | ( SET DESCRIPTION "<character_string_literal>" )
    | ( CAST [ AS ] data_type ( IGNORE | RESTRICT ) [ WITH BESTFIT ] )
    | ( RENAME [ TO ] name ( IGNORE | RESTRICT ) )
alter_alias = ALIAS name SET ( ( PATH TO alias_path ) | ( NAME TO name ) )
alter_system_password = SYSTEMPASSWORD TO "<character_string_literal>"
    [ ENCRYPTION [ ENGINE ] "<character_string_literal>" ]
drop_statement = DROP
    ( ( TABLE [ IF EXISTS ] name [ "." name ] [ RESTRICT ] )
    | ( INDEX [ IF EXISTS ] name "." name [ "." name ] )
    | drop_routine
    | ( TRIGGER [ IF EXISTS ] name [ "." name ] )
    | ( VIEW [ IF EXISTS ] name [ "." name ] [ RESTRICT ] )
    | ( ASSEMBLY [ IF EXISTS ] name )
    | ( ALIAS [ IF EXISTS ] name ) )
drop_routine = ( ROUTINE | PROCEDURE | FUNCTION ) [ IF EXISTS ] name [ "." name ] [ RESTRICT ]
    [ NORESTRICT ]
use_statement = USE ( name | DEFAULT_ALIAS )
set_passwords = SET PASSWORDS [ [ ADD | REMOVE ] string_list ]
data_type = numeric_type
    | string_type
    | ( DATE | TIME | DATETIME | TIMESTAMP )
    | ( BOOL | BOOLEAN )
    | ( ( BLOB [ length ] )
        | ( BINARY LARGE OBJECT [ length ] )
        | ( IMAGE [ length ] )
        | ( BYTEARRAY length ) )
    | ( RECREV | GUID )
numeric_type = TINYINT
    | BYTE
    | WORD
    | DWORD
    | INT
    | INTEGER
    | SMALLINT
    | SHORTINT
    | LARGEINT
    | BIGINT
    | ( AUTOINC precision_scale )
    | ( FLOAT [ length ] )
    | REAL
    | ( DOUBLE PRECISION )
    | EXTENDED
    | MONEY
    | ( NUMERIC precision_scale )
    | ( DECIMAL precision_scale )
    | ( DEC precision_scale )
string_type = ( character_type | national_character_type ) collation_clause
character_type = ( ( TEXT [ length ] )
    | ( CHARACTER LARGE OBJECT [ length ] )
    | ( CHAR LARGE OBJECT [ length ] )
    | ( CLOB [ length ] )
    | ( SHORTSTRING [ length ] )
    | ( ( ( CHAR [ VARYING ] ) | ( CHARACTER [ VARYING ] ) | VARCHAR ) [ length ] )
    | SINGLECHAR
    | ( NULLSTRING [ length ] ) ) [ character_set_clause ]
national_character_type = ( NATIONAL CHARACTER LARGE OBJECT [ length ] )
    | ( NCHAR LARGE OBJECT [ length ] )
    | ( ( ( NCHAR [ VARYING ] ) | NVARCHAR | ( NATIONAL ( CHARACTER | CHAR ) [ VARYING ] ) )
          [ length ] )
    | ( NTEXT [ length ] )
    | ( NCLOB [ length ] )
    | NSINGLECHAR
length = "(" "<unsigned_integer_literal>" ")"
precision_scale = [ "(" "<unsigned_integer_literal>" [ "," "<unsigned_integer_literal>" ] ")" ]
character_set_clause = ( CHARACTER SET "<character_string_literal>" )
    | ( CODEPAGE "<unsigned_integer_literal>" )
)sql"
    // Routines and control flow
    R"sql(
create_function = FUNCTION name [ "." name ] "("
    [ function_parameter { "," function_parameter } ] ")" RETURNS ( data_type | TABLE )
    routine_characteristics [ DESCRIPTION "<character_string_literal>" ] [ AS ]
    ( compound_statement
    | ( RETURN ( function_return_query | condition ) )
    | ( EXTERNAL external_name ) )
function_parameter = name [ AS ] data_type
function_return_query = ( "(" function_return_query ")" ) | select
create_procedure = PROCEDURE name [ "." name ] "("
    [ procedure_parameter { "," procedure_parameter } ] ")" routine_characteristics
    [ DESCRIPTION "<character_string_literal>" ] [ AS ]
    ( routine_body | ( EXTERNAL external_name ) )
procedure_parameter = [ IN | OUT | INOUT ] name data_type
external_name = [ NAME name [ "." name [ "." name ] ] ]
routine_characteristics = { language_clause
    | ( [ NOT ] DETERMINISTIC )
    | ( NO SQL )
    | ( CONTAINS SQL )
    | ( READS SQL DATA )
    | ( MODIFIES SQL DATA )
    | null_call_clause }
language_clause = LANGUAGE ( SQL | CLR )
null_call_clause = ( RETURNS NULL ON NULL INPUT ) | ( CALLED ON NULL INPUT )
create_trigger = TRIGGER name [ "." name ] ( BEFORE | AFTER ) trigger_event
    { "," trigger_event } ON name
    [ REFERENCING { ( OLD [ ROW ] [ AS ] name ) | ( NEW [ ROW ] [ AS ] name ) }+ ]
    [ DESCRIPTION "<character_string_literal>" ] [ AS ] [ FOR EACH ROW ]
    [ WHEN "(" condition ")" ] routine_body
trigger_event = INSERT | ( UPDATE [ OF column_name_list ] ) | DELETE
create_assembly = [ SCRIPT | NET ] ASSEMBLY name [ AUTHORIZATION name ] FROM
    "<character_string_literal>"
declare_statement = DECLARE identifier_list
    ( ( data_type [ DEFAULT default_value ] ) | ( CURSOR FOR select ) )
set_statement = SET name [ "." name ] "=" ( NULL | DEFAULT | condition )
if_statement = IF condition THEN statement_list { ELSEIF condition THEN statement_list }
    [ ELSE statement_list ] END IF
while_statement = WHILE condition DO statement_list END WHILE
repeat_statement = REPEAT statement_list UNTIL condition END REPEAT
leave_statement = LEAVE
iterate_statement = ITERATE
return_statement = RETURN [ condition | return_query ]
return_query = ( "(" return_query ")" ) | query_expression
call_statement = CALL name [ "." name ] "(" argument_list ")"
routine_call = name "(" argument_list ")"
execute_immediate = EXECUTE IMMEDIATE expression
logmessage_statement = LOGMESSAGE "(" argument_list ")"
open_statement = OPEN identifier
close_statement = CLOSE identifier
fetch_statement = FETCH
    [ CURRENT
    | NEXT
    | PRIOR
    | FIRST
    | LAST
    | ( ABSOLUTE expression )
    | ( RELATIVE expression ) ] FROM identifier INTO identifier_list
try_statement = TRY statement_list { CATCH condition [ statement_list ] }+ END
signal_statement = SIGNAL expression
assert_statement = ASSERT TABLE name "=" TABLE name [ IGNORE ORDER ]
enable_statement = ( ENABLE | DISABLE ) ( TRIGGER | PROCEDURE | FUNCTION ) ( ALL | name )
)sql";

constexpr auto kIdentifier = static_cast<size_t>(Token("<identifier>"));
constexpr auto kFirstNonReserved = static_cast<size_t>(Token("#B"));

class Compiler {
 public:
  Compiler() {
    for (size_t i = 0; i < kProductions.size();) {
      const size_t start = kProductions.find_first_not_of(" \n", i);
      if (start == std::string_view::npos) break;
      i = std::min(kProductions.find_first_of(" \n", start), kProductions.size());
      words_.push_back(kProductions.substr(start, i - start));
    }
    words_.push_back("");
    words_.push_back("=");  // as if another production followed the last one

    while (word_ + 2 < words_.size()) {
      const std::string_view name = words_[word_];
      word_ += 2;
      productions_[name] = ReadAlternatives();
    }

    // Productions refer to each other in circles.
    for (bool news = true; news;) {
      news = false;
      for (auto& parts : parts_) {
        for (Construct& part : parts) news |= UpdateStarts(part);
      }
      for (auto& [name, body] : productions_) news |= UpdateStarts(body);
    }
  }

  const Construct& Production(std::string_view name) const { return productions_.at(name); }

 private:
  bool Take(std::string_view word) {
    if (words_[word_] != word) return false;
    ++word_;
    return true;
  }

  Construct Join(Construct::Kind kind, std::vector<Construct> parts) {
    Construct whole;
    whole.kind = kind;
    whole.count = static_cast<uint16_t>(parts.size());
    whole.parts = parts_.emplace_back(std::move(parts)).data();
    return whole;
  }

  // Up to the closing bracket or the next production.
  Construct ReadAlternatives() {
    std::vector<Construct> alternatives;
    do {
      alternatives.push_back(ReadSequence());
    } while (Take("|"));
    const bool tokens =
        std::all_of(alternatives.begin(), alternatives.end(),
                    [](const Construct& one) { return one.kind == Construct::Kind::kToken; });
    if (alternatives.size() > 1 && !tokens)
      return Join(Construct::Kind::kAlternatives, std::move(alternatives));
    // A choice between single tokens is one token out of a set.
    for (const Construct& one : alternatives) alternatives[0].expected |= one.expected;
    return alternatives[0];
  }

  Construct ReadSequence() {
    constexpr std::string_view kEnds = "|)]}";
    std::vector<Construct> parts;
    while (words_[word_ + 1] != "=" && kEnds.find(words_[word_][0]) == std::string_view::npos)
      parts.push_back(ReadPart());
    return parts.size() == 1 ? parts[0] : Join(Construct::Kind::kSequence, std::move(parts));
  }

  Construct ReadPart() {
    const std::string_view word = words_[word_++];
    if (word == "(" || word == "[" || word == "{") {
      Construct whole = ReadAlternatives();
      const std::string_view end = words_[word_++];
      if (word == "[") whole = Join(Construct::Kind::kOption, {whole});
      if (word == "{") {
        whole = Join(Construct::Kind::kRepetition, {whole});
        whole.required = end == "}+";
        whole.nests = end.starts_with("}^") ? static_cast<uint8_t>(end[2] - '0') : 0;
      }
      return whole;
    }
    if (word[0] >= 'a' && word[0] <= 'z') {
      Construct& production = productions_[word];
      // A production that is only a token, and was defined before, is copied here instead of being
      // called.
      if (production.kind == Construct::Kind::kToken && production.expected.any())
        return production;
      Construct call;
      call.kind = Construct::Kind::kProduction;
      call.parts = &production;
      call.count = 1;
      return call;
    }
    Construct token;
    const std::string_view name = word[0] == '"' ? word.substr(1, word.size() - 2) : word;
    const auto code = static_cast<size_t>(FindToken(name));
    if (code == std::size(SqlTokenNames))
      throw std::logic_error("SqlTokenNames lacks a word of the grammar: " + std::string(name));
    token.expected.set(code);
    return token;
  }

  // Works out what the construct can begin with from what its parts can; true when that is news.
  static bool UpdateStarts(Construct& construct) {
    using Kind = Construct::Kind;
    const auto parts = construct.Parts();
    const auto may_be_empty = [](const Construct& part) { return part.MayBeEmpty(); };
    bool empty = false;
    switch (construct.kind) {
      case Kind::kToken:
        break;
      case Kind::kSequence:
        empty = std::all_of(parts.begin(), parts.end(), may_be_empty);
        break;
      case Kind::kOption:
        empty = true;
        break;
      case Kind::kRepetition:
        assert(!parts[0].MayBeEmpty());  // it would never end
        empty = !construct.required;
        break;
      case Kind::kAlternatives:
      case Kind::kProduction:
        empty = std::any_of(parts.begin(), parts.end(), may_be_empty);
        break;
    }
    for (const Construct& part : parts) {
      construct.expected |= part.expected;
      if (construct.kind == Kind::kSequence && !part.MayBeEmpty()) break;
    }

    TokenSet starts = construct.expected;
    if (starts[kIdentifier]) {
      for (size_t code = kFirstNonReserved; code < starts.size(); ++code) starts.set(code);
    }
    if (empty) starts.set();
    return std::exchange(construct.starts, starts) != starts;
  }

  std::vector<std::string_view> words_;
  size_t word_ = 0;
  std::map<std::string_view, Construct> productions_;
  std::deque<std::vector<Construct>> parts_;
};

}  // namespace

const Construct& Script() {
  static const Construct& script = Production("script");
  return script;
}

const Construct& Production(std::string_view name) {
  static const Compiler compiler;
  return compiler.Production(name);
}

}  // namespace nx
