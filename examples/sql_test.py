"""What nx_sql prints and answers, for scripts that are wrong in the ways in which people write them; and
that nx_server begins by finishing what a crash has interrupted.

Usage: sql_test.py NX_SQL NX_SERVER
"""

import pathlib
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
    ("--keep-going", "BEGN\nSELECT 1;\nDELETE FROM t;\nEND;\n" + COUNT, 1, "1", "up to line 4"),
    ("--keep-going", "SELEC 1;\nDELETE FROM t;\n" + COUNT, 1, "0", "line 1 pos 7"),
    ("", "SELECT 1; SELEC 2;\nDELETE FROM t;", 1, "1", "line 1 pos 17"),
    # Variables.
    ("", "DECLARE x INT;\nSET x = 5;\n\nSELECT x + 1;\n" + COUNT, 0, "6\n1", ""),
    # Letters.
    ("", "\ufeffSELECT 'č';", 0, "č", ""),
    ("", "SELECT 1;\nINSERT INTO t VALUES (2);\nSELECT 'č';".encode("cp1250"), 1, "1", "line 3"),
    # The end of a transaction.
    ("", "START TRANSACTION;\nDELETE FROM t;", 1, "", "COMMIT"),
    ("", "START TRANSACTION;\nDELETE FROM t;\nCOMMIT;\n" + COUNT, 0, "0", ""),
]


def run(*arguments, script=b"", output=subprocess.PIPE):
    done = subprocess.run([PROGRAM, "--tsv", *arguments], input=script, stdout=output,
                          stderr=subprocess.PIPE, timeout=60)
    return done.returncode, (done.stdout or b"").decode().strip(), done.stderr.decode()


def check(name, found, status, rows, error):
    if found[0] == status and found[1] == rows and error in found[2] and bool(found[2]) == bool(status):
        return True
    print(f"{name}\n  gives {found}\n  in place of {(status, rows, error)}")
    return False


def journals_after_server_start(folder):
    with subprocess.Popen([PROGRAM, folder], stdin=subprocess.PIPE, stdout=subprocess.PIPE) as crashing:
        crashing.stdin.write(SETUP + b"\n")
        crashing.stdin.flush()
        for _ in range(SETUP.count(b";")): crashing.stdout.readline()
        crashing.kill()
    crashed = any(pathlib.Path(folder).glob("*.n$*"))
    with subprocess.Popen([SERVER, "--port", "0", folder], stdout=subprocess.PIPE) as server:
        server.stdout.readline()
        left = any(pathlib.Path(folder).glob("*.n$*"))
        server.terminate()
    return crashed, left


def main():
    passed = True
    for options, script, status, rows, error in CASES:
        with tempfile.TemporaryDirectory() as folder:
            run(folder, script=SETUP)
            text = script if isinstance(script, bytes) else script.encode()
            found = run(*options.split(), folder, script=text)
            passed &= check(repr(script), found, status, rows, error)
    with tempfile.TemporaryDirectory() as folder:
        passed &= check("a folder in place of a file", run(folder, folder), 1, "", "can't be read")
        if pathlib.Path("/dev/full").exists():
            with open("/dev/full", "wb") as full:
                passed &= check("a full disk", run(folder, script=b"SELECT 1;", output=full), 1, "", "space")
    with tempfile.TemporaryDirectory() as folder:
        found = journals_after_server_start(folder)
        if found != (True, False):
            passed = False
            print(f"Journals after a crash, and after the start of a server: {found}")
    return 0 if passed else 1


sys.exit(main())
