"""What nx_sql prints and answers, for scripts that are wrong in the ways in which people write them, and for
people at a terminal; and that nx_server begins by finishing what a crash has interrupted.

Usage: sql_test.py NX_SQL NX_SERVER
"""

import contextlib
import os
import pathlib
import pty
import re
import resource
import select
import signal
import subprocess
import sys
import tempfile

PROGRAM, SERVER = sys.argv[1:]
SETUP = b"CREATE TABLE t (a INT); INSERT INTO t VALUES (1);"
COUNT = "SELECT COUNT(*) FROM t;"

# Options, script, status, rows, and a piece of the error.
CASES = [
    # Nothing of a mistyped block runs, but what follows it does.
    ("--keep-going", "CREATE PROCEDURE p() MODIFIES SQL DATA BEGIN\nDECLARE x INTEGR;\nDELETE FROM t;\nEND;\n"
     + COUNT, 1, "1", "line 2 pos 11"),
    ("--keep-going", "IF 1 = 0 THEN\nSELEC 1;\nDELETE FROM t;\nEND IF;\n" + COUNT, 1, "1", "line 2 pos 7"),
    ("--keep-going", "IF 1 = 0 THN\nDELETE FROM x;\nDELETE FROM t;\nEND IF;\n" + COUNT, 1, "1", ""),
    # What may be a block with a mistyped BEGIN isn't one: other databases have a GO between two statements.
    ("--keep-going", "GO\nSELECT 1;\nDELETE FROM t;\n" + COUNT, 1, "0", "up to line 2"),
    ("--keep-going", "CREATE PROCEDURE p() MODIFIES SQL DATA BEGIN\nIF 1 = 1 THEN\nSELEC 1;\nEND IF;\nDELETE FROM t;\nEND;\n"
     "CREATE PROCEDURE q() BEGIN\nSELEC 1;\nEND;\nINSERT INTO t VALUES (2);\n" + COUNT, 1, "2", "up to line 6"),
    ("--keep-going", "CREATE OR REPLACE PROCEDURE p IS n INT;\nBEGIN\nDELETE FROM t; END;\n" + COUNT, 1, "1", "up to line 3"),
    ("--keep-going", "CREATE PROCEDURE p() MODIFIES SQL DATA BEGIN\n  TYR\n    SELECT 1;\n  CATCH TRUE SELECT 2; END;\n"
     "  DELETE FROM t;\nEND;\n" + COUNT, 1, "1", "up to line 5"),
    ("--keep-going", "CREATE FUNCTION f() RETURNS void AS $$\nDELETE FROM t;\nBEGIN DELETE FROM t; END;\n$$;\n" + COUNT,
     1, "1", "line 1"),
    ("--keep-going", "IF 1 = 0 THN\nDELETE FROM t;\nEND IF;\nINSERT INTO t VALUES (2);\nIF 1 = 0 THN\nDELETE FROM t;\nEND IF;\n"
     + COUNT, 1, "2", "up to line 3"),
    ("--keep-going", "SELEC 1;\nDELETE FROM t;\n" + COUNT, 1, "0", "line 1 pos 7"),
    ("--keep-going", "CREATE TABEL k (start TIME, begin INT);\nDELETE FROM t;\n" + COUNT, 1, "0", "line 1 pos 8"),
    ("", "SELECT 1; SELEC 2;\nDELETE FROM t;", 1, "1", "line 1 pos 17"),
    # A missing quote swallows what follows it, up to the next text.
    ("", "SELECT 1;\nSELECT 'Jana;\nSELECT 'Petr';", 1, "1", "text that begins at line 2, pos 8"),
    ("", "SELECT 1;\nINSERT INTO t VALUES ('Jana);\nINSERT INTO t VALUES ('Petr);", 1, "1",
     "text before it begins at line 2, pos 23"),
    ("", "SELECT 1;\nEXECUTE IMMEDIATE 'SELEC 1';", 1, "1", "line 1 pos 7"),
    # Variables.
    ("", "DECLARE x INT;\nSET x = 5;\n\nSELECT x + 1;\n" + COUNT, 0, "6\n1", ""),
    # Bytes, as another database reads them.
    ("", "CREATE TABLE k (photo BLOB, mac BYTEARRAY(2)); INSERT INTO k VALUES (X'FF5C', X'0009'); SELECT * FROM k;", 0,
     "\\\\xFF5C\t\\\\x0009", ""),
    # Letters.
    ("", "\ufeffSELECT 'č';", 0, "č", ""),
    ("--keep-going", "SELECT 1;\nINSERT INTO t VALUES (2);\nSELECT 'č';".encode("cp1250"), 1, "1",
     "line 3: the text isn't in UTF-8, so the rest"),
    # Dumps of other databases, as the guide says.
    ("--keep-going", "PRAGMA foreign_keys=OFF;\nCREATE TABLE k (id INTEGER PRIMARY KEY AUTOINCREMENT);\nCREATE TABLE l (n TEXT);\n"
     "INSERT INTO l VALUES('a;\nb');\nCREATE TRIGGER i AFTER DELETE ON l WHEN old.n > 1 BEGIN DELETE FROM t; DELETE FROM t; END;\n"
     "SELECT n FROM l;\n" + COUNT, 1, "a;\\nb\n1", "Write the type AUTOINC"),
    ("--keep-going", "CREATE ALIAS public FROM 'FOLDER'; #OPT::session::NONSTRICTASSIGNMENT='1';\n\\restrict a\n"
     "CREATE TABLE public.k (\n    born date\n);\nALTER TABLE public.k OWNER TO postgres;\n"
     "CREATE FUNCTION public.f() RETURNS void\n    LANGUAGE sql\n    AS $$DELETE FROM t;\nDELETE FROM t;$$;\n"
     "INSERT INTO public.k VALUES ('2014-03-15');\n\\unrestrict a\nSELECT * FROM k;\n" + COUNT, 1, "2014-03-15\n1", "up to line 10"),
    # The end of a transaction.
    ("", "START TRANSACTION;\nDELETE FROM t;", 1, "", "COMMIT"),
    ("", "START TRANSACTION;\nDELETE FROM t;\nCOMMIT;\n" + COUNT, 0, "0", ""),
    # An error undoes the transaction, and what follows up to its COMMIT belongs to that.
    ("--keep-going", "START TRANSACTION;\nDELETE FROM nowhere;\nDELETE FROM t;\nCOMMIT;\n" + COUNT, 1, "1", "line 2"),
    ("--keep-going", "DECLARE x INT;\nSET x = 1;\nSTART TRANSACTION;\nDELETE FROM nowhere WHERE a = x;\nDELETE FROM t;\n"
     "COMMIT;\n" + COUNT, 1, "1", "line 1"),
    ("--keep-going", "START TRANSACTION;\nDELETE FROM nowhere;\nBEGIN\nSELEC 1;\nCOMMIT;\nDELETE FROM t;\nEND;\n"
     "DELETE FROM t;\nCOMMIT;\n" + COUNT, 1, "1", "line 2"),
    # A transaction as another database begins it, and one that was meant as a block.
    ("--keep-going", "BEGIN TRANSACTION;\nDELETE FROM t;\nCOMMIT;\n" + COUNT, 1, "1", "line 1"),
    ("--keep-going", "BEGIN;\nDELETE FROM t;\nEND;\n" + COUNT, 1, "1", "up to line 3"),
    ("--keep-going", "START TRANSACTION;\nDELETE FROM nowhere;\nSTART TRANSACTION;\nDELETE FROM t;\nCOMMIT;\n" + COUNT,
     1, "0", "line 2"),
    # Here it is over already, and there the refused row leaves it open.
    ("--keep-going", "START TRANSACTION;\nIF 1 = 1 THEN ROLLBACK; END IF;\nDELETE FROM nowhere;\nDELETE FROM t;\n" + COUNT,
     1, "0", "line 3"),
    ("--keep-going", "CREATE TABLE k (a INT PRIMARY KEY);\nSTART TRANSACTION;\nINSERT INTO k VALUES (1);\n"
     "INSERT INTO k VALUES (1);\nDELETE FROM t;\nCOMMIT;\n" + COUNT, 1, "0", "line 4"),
    ("--keep-going", "CREATE TABLE k (a INT PRIMARY KEY);\nCREATE TABLE d (a INT REFERENCES k);\nSTART TRANSACTION;\n"
     "DELETE FROM t;\nINSERT INTO d VALUES (1);\nCOMMIT;\n" + COUNT, 1, "1", "The transaction is undone"),
]

# A row as each program prints it that the guide to SQL asks for a dump.
DUMPS = {
    "sqlite3": "INSERT INTO pupils VALUES(1,'0905123456 0911222333','2014-03-15','2024-09-02 08:30:00.123456',X'00ff');",
    "pg_dump": "INSERT INTO public.pupils OVERRIDING SYSTEM VALUE VALUES (2, 'Оксана ''\\x00'' b', '2014-03-15', '2024-09-02 08:30:00.5+02', '\\x00ff');",
}


def run(*arguments, script=b"", output=subprocess.PIPE):
    done = subprocess.run([PROGRAM, "--tsv", *arguments], input=script, stdout=output,
                          stderr=subprocess.PIPE, timeout=60)
    return done.returncode, (done.stdout or b"").decode().strip(), done.stderr.decode()


def check(name, found, status, rows, error):
    if found[0] == status and found[1] == rows and error in found[2] and bool(found[2]) == bool(status):
        return True
    print(f"{name}\n  gives {found}\n  in place of {(status, rows, error)}")
    return False


def rows_of_dumps():
    """What the guide's commands for dumps load."""
    page = (pathlib.Path(__file__).parent.parent / "docs/guide/sql.md").read_text(encoding="utf-8")
    [commands] = re.findall(r"(?s)```sh\n(load\(\) .*?)```", page)
    with tempfile.TemporaryDirectory() as folder:
        run(folder, script=b"CREATE TABLE pupils (id INT, name NVARCHAR(40), born DATE, seen TIMESTAMP, photo BLOB);")
        for program, row in DUMPS.items():
            path = pathlib.Path(folder, program)
            path.write_text(f"#!/bin/sh\ncat <<'END'\n{row}\nEND\n", encoding="utf-8")
            path.chmod(0o700)
        commands = commands.replace("scripts/sql", PROGRAM).replace("/data/school", folder)
        subprocess.run(f"PATH={folder}:$PATH\n{commands}", shell=True, timeout=60, check=True)
        return run(folder, script=b"SELECT * FROM pupils;")


def server_after_crash(folder, lost_table=""):
    """Whether a crash has left journals, whether a server listens after it, and whether that has left journals."""
    with subprocess.Popen([PROGRAM, folder], stdin=subprocess.PIPE, stdout=subprocess.PIPE) as crashing:
        crashing.stdin.write(SETUP + b"\n")
        crashing.stdin.flush()
        for _ in range(SETUP.count(b";")): crashing.stdout.readline()
        crashing.kill()
    crashed = any(pathlib.Path(folder).glob("*.n$*"))
    if lost_table: pathlib.Path(folder, lost_table).unlink()
    with subprocess.Popen([SERVER, "--port", "0", folder], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as server:
        listens = b" listens on " in server.stdout.readline()
        left = any(pathlib.Path(folder).glob("*.n$*"))
        server.terminate()
    return crashed, listens, left


# Programs with arguments that are wrong, and a piece of the first line that they print.
WRONG_USES = [
    (PROGRAM, "", "folder"), (PROGRAM, "--tvs folder", "--tvs"), (PROGRAM, "folder --server", "--server needs"),
    (PROGRAM, "--server 127.0.0.1 KTData", "--key-file"), (PROGRAM, "--key-file key KTData", "--server"),
    (PROGRAM, "--server 127.0.0.1 --key-file key", "alias"),
    (SERVER, "", "folder"), (SERVER, "one two", "one and two"), (SERVER, "--port 65536 folder", "65536"),
    (SERVER, "--listen 127.0.0.1:1 folder", "--port"),
]


# What somebody types at a terminal, whether Ctrl-C comes before it, and the pieces that appear then.
TYPED = [
    ("SELEC 1;\nSELECT 41 + 1;\n", False, "\r\n^ begins no statement\r\n", " 42\r\n"),
    ("SELECT -1e300;\n", False, "\n-1e+300\r\n"),
    ("SELEC 1; SELECT 46;\n", False, "begins no statement", " 46\r\n"),
    ("BEGIN;\nSELECT 53;\nROLLBACK;\nSELECT 47;\n", False, "START TRANSACTION", "didn't run", "nothing ran", " 47\r\n"),
    ("BEGIN;\nSTART TRANSACTION;\nSELECT 48;\nCOMMIT;\n", False, " 48\r\n"),
    ("BEGIN IMMEDIATE TRANSACTION;\nSELECT 53;\nCOMMIT;\nSELECT 54;\n", False, "START TRANSACTION begins", " 54\r\n"),
    ("CREATE PROCEDURE p() BEGIN\nSELEC 1;\n\nSELECT 53;\nEND;\nSELECT 55;\n", False, "has a mistake", "line 2 pos 7", " 55\r\n"),
    ("IF a THN\nSELECT 53;\n\n", False, "empty line ends it", "THEN"),
    ("SELECT 'a;\n', 49;\n", False, "no closing quote", "49\r\n"),
    ("SELECT photo, note FROM long;\n", False, "(100 bytes)  \\x1B]0;title\\x07" + "x" * 63 + "…\r\n"),
    ("START TRANSACTION;\nSELECT 'C\udcc4';\nCOMMIT; SELECT 50;\n", False, "isn't in UTF-8", " 50\r\n"),
    ("SELECT 51; SELECT 2,\n", False, " 51\r\n"),
    ("SELECT 43;\n", True, " 43\r\n"),
    ("SELECT 52; WHILE TRUE DO TRY SIGNAL 'x'; CATCH TRUE END; END WHILE;\n", False, " 52\r\n"),
    ("SELECT 44;\n", True, " 44\r\n"),
    ("START TRANSACTION; DELETE FROM nowhere; SELECT 53; COMMIT;\nSELECT 45;\n", False, " 45\r\n"),
]


def terminal_passes(folder):
    run(folder, script=b"CREATE TABLE long (photo BLOB, note CLOB); INSERT INTO long VALUES (X'" + b"00" * 100
        + b"', '\x1b]0;title\x07" + b"x" * 1000 + b"');")
    end, other = pty.openpty()
    with subprocess.Popen([PROGRAM, folder], stdin=other, stdout=other, stderr=other) as program:
        os.close(other)
        for text, interrupt, *pieces in TYPED:
            shown = ""

            def shows(pattern):
                nonlocal shown
                while not re.search(pattern, shown) and select.select([end], [], [], 60)[0]:
                    shown += os.read(end, 4096).decode(errors="replace")
                return re.search(pattern, shown)

            if interrupt:
                program.send_signal(signal.SIGINT)
                shows("\r\n")  # what is typed before that belongs to the interrupted line
                shown = ""
            os.write(end, text.encode(errors="surrogateescape"))
            row = r"\(1 row, [\d.]+ ms\)\r\n" if pieces[-1].endswith("\r\n") else ""
            if not shows("(?s)" + ".*".join(map(re.escape, pieces)) + row) or " 53\r\n" in shown:
                print(f"At a terminal, {text!r}\n  shows {shown!r}")
                program.kill()
                return False
        os.write(end, b"\x04")
    os.close(end)
    return True


def typed(folder, text):
    """What a terminal's user gets who ends with Ctrl-D."""
    end, other = pty.openpty()
    with subprocess.Popen([PROGRAM, "--tsv", folder], stdin=other, stdout=subprocess.PIPE,
                          stderr=subprocess.PIPE) as program:
        os.close(other)
        os.write(end, text + b"\x04")
        rows, errors = program.communicate(timeout=60)
    os.close(end)
    return program.returncode, rows.decode(), errors.decode()


def start(*arguments, script):
    """Goes on when the first line of the output is there."""
    program = subprocess.Popen([PROGRAM, *arguments], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                               stderr=subprocess.PIPE)
    program.stdin.write(script)
    program.stdin.flush()
    program.stdout.readline()
    return program


def after_closed_pipe(folder):
    many = ", ".join(f"t {name}" for name in "abcdefghijklmnop")
    run(folder, script=SETUP + b"INSERT INTO t VALUES (2);")
    with start(folder, script=f"SELECT 'a row' FROM {many};\n".encode()) as program:
        program.stdout.close()
        program.stdin.close()
        return program.wait(60), program.stderr.read().decode()


@contextlib.contextmanager
def served_folder(log=subprocess.DEVNULL, before_start=None):
    """The server's process, and the arguments with which nx_sql reaches it."""
    with (tempfile.TemporaryDirectory() as folder,
          subprocess.Popen([SERVER, "--port", "0", folder], stdout=subprocess.PIPE, stderr=log,
                           preexec_fn=before_start) as server):
        address = server.stdout.readline().decode().split(" listens on ")[1].split(". ")[0]
        yield server, ["--server", address, "--key-file", f"{folder}/login.key", "KTData"]
        server.send_signal(signal.SIGCONT)
        server.terminate()


def status_while_server_stands_still(number, times):
    """After so many signals, one a second, while a statement waits for the server."""
    endless = b"SELECT 1;\nWHILE TRUE DO TRY SIGNAL 'x'; CATCH TRUE END; END WHILE;\n"
    with served_folder() as (server, arguments), start(*arguments, script=endless) as client:
        with contextlib.suppress(subprocess.TimeoutExpired): client.wait(1)
        server.send_signal(signal.SIGSTOP)
        for _ in range(times):
            client.send_signal(number)
            with contextlib.suppress(subprocess.TimeoutExpired): client.wait(1)
        with contextlib.suppress(subprocess.TimeoutExpired): client.wait(10)
        client.kill()
    return client.returncode


def ends_of_programs_on_served_folder():
    """Of a second server, and of nx_sql, both of which must leave the folder alone."""
    with served_folder() as (_, arguments):
        folder = pathlib.Path(arguments[3]).parent
        return [subprocess.run([*program, folder], input=b"SELECT 1;", capture_output=True, timeout=60, check=False)
                for program in ([SERVER, "--port", "0"], [PROGRAM, "--tsv"])]


def log_of_server(script):
    """What the server writes when a client runs that."""
    with tempfile.TemporaryFile() as log:
        with served_folder(log) as (_, arguments): run("--keep-going", *arguments, script=script)
        log.seek(0)
        return re.sub(r"127\.0\.0\.1:\d+", "ADDRESS", log.read().decode())


def rows_of_old_tables():
    """Before a pack: their indices on text were sorted by other rules, so they are of no use."""
    with tempfile.TemporaryDirectory() as folder:
        subprocess.run([sys.executable, pathlib.Path(__file__).parent.parent / "datacheck/old_tables.py", folder], check=True)
        return run(f"{folder}/data", script="""SELECT COUNT(*) FROM Zaci WHERE Prijmeni = 'Müller';
            SELECT TOP 1 Prijmeni FROM Zaci ORDER BY Prijmeni IGNORE CASE DESC;""".encode())


def after_an_error_without_log(before_start):
    """What a client gets then, and how long the file with the last transaction's number is."""
    with served_folder(before_start=before_start) as (_, arguments):
        run(*arguments, script=b"SELECT 1 / 0;")
        return run(*arguments, script=b"SELECT 1;"), pathlib.Path(arguments[3]).with_name("nxTrans.cfg").stat().st_size


def leave_log_without_reader():
    reader, writer = os.pipe()
    os.dup2(writer, 2)
    os.close(reader)


def next_client_after_drop_alias():
    with served_folder() as (_, arguments):
        run(*arguments, script=b"DROP ALIAS KTData;")
        return run(*arguments, script=b"SELECT 1;")


def after_a_file_reaches_its_limit():
    with served_folder() as (server, arguments):
        resource.prlimit(server.pid, resource.RLIMIT_FSIZE, (300000, 300000))
        long = f"INSERT INTO t VALUES (2, '{'x' * 400000}');"
        return run("--keep-going", *arguments, script=f"""CREATE TABLE t (a INT, b CLOB); INSERT INTO t VALUES (1, '');
            {long} SELECT a FROM t;""".encode())


def main():
    passed = True
    for options, script, status, rows, error in CASES:
        with tempfile.TemporaryDirectory() as folder:
            run(folder, script=SETUP)
            text = script if isinstance(script, bytes) else script.replace("FOLDER", folder).encode()
            found = run(*options.split(), folder, script=text)
            passed &= check(repr(script), found, status, rows, error)
    rows = ("1\t0905123456 0911222333\t2014-03-15\t2024-09-02 08:30:00.123\t\\\\x00FF\n"
            "2\tОксана '\\\\x00' b\t2014-03-15\t2024-09-02 08:30:00.500\t\\\\x00FF")
    passed &= check("dumps of other databases", rows_of_dumps(), 0, rows, "")
    with tempfile.TemporaryDirectory() as folder:
        passed &= check("a folder in place of a file", run(folder, folder), 1, "", "can't be read")
        if pathlib.Path("/dev/full").exists():
            with open("/dev/full", "wb") as full:
                passed &= check("a full disk", run(folder, script=b"SELECT 1;", output=full), 1, "", "space")
    with tempfile.TemporaryDirectory() as folder:
        passed &= terminal_passes(folder)
        cut_line = b"SELECT 1" + b" " * 4100 + b"+ x\n;\nSELECT 2;\n"  # the terminal drops the "+ x"
        passed &= check("a line that the terminal has cut", typed(folder, cut_line), 1, "", "Ctrl-C")
        passed &= check("Ctrl-D behind a statement without its end", typed(folder, b"SELECT 1;\nSELECT 2\n"), 1, "1\n",
                        'has no ";"')
        found = after_closed_pipe(folder)
        if found != (128 + signal.SIGPIPE, ""):
            passed = False
            print(f"After its reader has left: {found}")
    for number, times in [(signal.SIGINT, 2), (signal.SIGTERM, 1)]:
        if (status := status_while_server_stands_still(number, times)) != 128 + number:
            passed = False
            print(f"{times} times {number} while the server stands still: {status}")
    for program, arguments, piece in WRONG_USES:
        done = subprocess.run([program, *arguments.split()], capture_output=True, timeout=60, check=False)
        if done.returncode != 2 or piece not in done.stderr.decode().partition("\n")[0]:
            passed = False
            print(f"{program} {arguments}\n  gives {done}")
    for done in ends_of_programs_on_served_folder():
        passed &= check(f"{done.args} on a served folder", (done.returncode, done.stdout.decode(), done.stderr.decode()),
                        1, "", "Another program has the folder open")
    log = log_of_server(b"SELECT 1 /\n 0; CREATE TABLE c (a INT NOT NULL); INSERT INTO c VALUES (NULL);")
    if log != ("Client ADDRESS: Division by 0. Operand source: 0; SQL: SELECT 1 / 0;\n"
               'Client ADDRESS: Field validation "$required" for field "a" failed: Field value required. [$2604/9732]; '
               "SQL: INSERT INTO c VALUES (NULL);\n"):
        passed = False
        print(f"The server's log: {log!r}")
    for before_start in leave_log_without_reader, lambda: (os.close(0), os.close(2)):
        if (found := after_an_error_without_log(before_start)) != ((0, "1", ""), 8):
            passed = False
            print(f"A server whose log is gone: {found}")
    passed &= check("queries of old tables", rows_of_old_tables(), 0, "9\nŽák", "")
    passed &= check("the next client after DROP ALIAS", next_client_after_drop_alias(), 0, "1", "")
    passed &= check("a file at its limit", after_a_file_reaches_its_limit(), 1, "1", "too large")
    # Without its table a journal can't be applied. Clients hear of that, and the file may come back.
    for lost_table, expected in [("", (True, True, False)), ("t.nx1", (True, True, True))]:
        with tempfile.TemporaryDirectory() as folder:
            if (found := server_after_crash(folder, lost_table)) != expected:
                passed = False
                print(f"The server after a crash, when {lost_table or 'nothing'} is lost: {found}")
    return 0 if passed else 1


sys.exit(main())
