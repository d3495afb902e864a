"""Does what docs/guide/running_a_server.md tells, with the very lines of that page, on real servers that lose
tables, rows, blocks, memory and their disk's space.

Usage: running_a_server_test.py NX_SQL NX_SERVER RECOVER HAND_IN [SANITIZERS]
"""

import concurrent.futures
import contextlib
import os
import pathlib
import re
import shutil
import signal
import subprocess
import sys
import tempfile

PROGRAM, SERVER, RECOVER, HAND_IN, *SANITIZERS = sys.argv[1:]
PAGE = (pathlib.Path(__file__).parent.parent / "docs/guide/running_a_server.md").read_text(encoding="utf-8")
BLOCK = 4096
WAIT = 300  # seconds, for a busy machine

TABLES = """
CREATE TABLE pupils (id AUTOINC PRIMARY KEY, name NVARCHAR(40));
INSERT INTO pupils (name) VALUES ('Jana'), ('Petr');
CREATE TABLE Absences (Pupil INT REFERENCES pupils (id) ON DELETE CASCADE, Lesson INT, PRIMARY KEY (Pupil, Lesson));
INSERT INTO absences VALUES (1, 1), (1, 2), (2, 1);
CREATE TABLE marks (id AUTOINC PRIMARY KEY, pupil INT, mark SMALLINT CHECK (mark BETWEEN 1 AND 5), note VARCHAR(30),
                    CONSTRAINT of_pupil FOREIGN KEY (pupil) REFERENCES pupils (id) ON DELETE CASCADE);
START TRANSACTION;
BEGIN
  DECLARE i INT;
  SET i = 0;
  WHILE i < 2000 DO
    INSERT INTO marks (pupil, mark, note) VALUES (1 + MOD(i, 2), 1 + MOD(i, 3), 'a note');
    SET i = i + 1;
  END WHILE;
END;
COMMIT;
"""
ROWS = "SELECT COUNT(*), SUM(mark), SUM(pupil) FROM marks WHERE id > 0; SELECT name FROM pupils ORDER BY id;"
ALL_ROWS = "2000\t3999\t3000\nJana\nPetr"
SPOIL = "DELETE FROM pupils WHERE id = 1; UPDATE marks SET mark = 5; INSERT INTO marks (pupil, mark) VALUES (2, 5);"


def blocks(heading):
    """The language and text of each block below the heading, up to the next one."""
    section = re.search(rf"^#+ {re.escape(heading)}\n(.*?)(?=^#+ |\Z)", PAGE, re.M | re.S)
    found = re.findall(r"^```(\w+)\n(.*?)^```$", section.group(1), re.M | re.S) if section else []
    assert found, f"The page has nothing to do below {heading!r}"
    return found


class School:
    """A machine with a server that was set up as the page says, in a folder that stands for /srv."""

    def __init__(self, root):
        self.root, self.server, self.address = root, None, None
        self.folder = pathlib.Path(root, "school")
        self.folder.mkdir()
        self.start()
        self.ask(TABLES)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()

    def here(self, text):
        for there, place in [("sudo ", ""), ("chown -R ktserver", f"chown -R {os.getuid()}"),
                             ("/mnt/old_disk/srv", f"{self.root}/old_disk"), ("/srv", self.root),
                             ("--listen 0.0.0.0", "--port 0"), ("127.0.0.1", self.address or ""),
                             ("/usr/local/bin/nx_server", SERVER), ("nx_sql ", PROGRAM + " "), ("nx_recover ", RECOVER + " ")]:
            text = text.replace(there, place)
        return text

    def start(self, members="/dev/null"):
        """Also as a member of a control group."""
        command = re.search(r"^ExecStart=(.*)$", PAGE, re.M).group(1)
        self.server = subprocess.Popen(["sh", "-c", f"echo $$ >{members} && exec {self.here(command)}"], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.address = re.search(r"127\.0\.0\.1:\d+|0\.0\.0\.0:\d+", self.server.stdout.readline().decode()).group()

    def stop(self, crash=False):
        self.server.kill() if crash else self.server.terminate()
        self.server.wait(WAIT)
        self.server.stdout.close()

    def client(self, *options):
        [(_, command)] = blocks("Before the first step")
        return subprocess.Popen([*self.here(command).split(), *options], stdin=subprocess.PIPE,
                                stdout=subprocess.PIPE, stderr=subprocess.PIPE)

    def ask(self, text):
        """The rows, or what went wrong."""
        with self.client("--tsv") as client:
            rows, error = client.communicate(text.encode(), WAIT)
        return (error or rows).decode().strip()

    @staticmethod
    def tell(client, text):
        """Runs SQL whose only row is the answer. The client goes on."""
        client.stdin.write(text.encode() + b"\n")
        client.stdin.flush()
        return client.stdout.readline().decode().strip()

    def follow(self, *steps):
        """Carries out blocks of the page. Gives what their commands print, and the errors of the SQL."""
        printed = ""
        for language, text in steps:
            if language == "sql":
                with self.client() as client: printed += client.communicate(self.here(text).encode(), WAIT)[1].decode()
                continue
            for line in text.splitlines():
                if (action := line.removeprefix("sudo systemctl ")) != line:
                    if action != "start ktserver": self.stop()
                    if action != "stop ktserver": self.start()
                else:
                    done = subprocess.run(self.here(line), shell=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
                                          timeout=WAIT, check=False)
                    printed += done.stdout.decode()
        return printed


def rows_come_back(school):
    """From a copy of the folder, and from one of single tables, while the server runs. What is newer stays."""
    copy, *rows, remove = blocks("A row was deleted")
    other_columns = """ALTER TABLE pupils DROP name; ALTER TABLE pupils ADD class INT; ALTER TABLE pupils ADD name NVARCHAR(40);
                       UPDATE pupils SET name = 'Petr';"""
    for backup, steps, change, last_steps in ("monday", [*blocks("The whole folder"), copy], other_columns, [remove]), (
            "tuesday", blocks("Single tables, while the server runs"), "", []):
        yield f"A backup of {backup}", school.follow(*steps), ""
        yield "Spoiling the tables", school.ask(change + SPOIL), ""
        steps = [(language, text.replace("NUMBERS", "SELECT id FROM monday.marks").replace("monday", backup))
                 for language, text in rows]
        yield f"Taking the rows of {backup}", school.follow(*steps, *last_steps), ""
        yield f"The rows of {backup}, and the new one", school.ask(ROWS + "SELECT COUNT(*) FROM absences;"), "2001\t4004\t3002\nJana\nPetr\n3"
        yield from rules_hold(school)
        school.ask("DELETE FROM marks WHERE id > 2000;")


def rows_without_a_key_come_back(school):
    """Each once, also those of a table whose name needs quotes."""
    school.ask("CREATE TABLE \"Class Books\" (title NVARCHAR(9)); INSERT INTO \"Class Books\" VALUES ('Atlas'), ('Atlas');")
    copy, look, (language, take_back), *_ = blocks("A row was deleted")
    school.follow(*blocks("The whole folder"), copy)
    school.ask("DELETE FROM \"Class Books\";")
    take_back = take_back.replace("'pupils', 'id', 'id NOT IN (0)'", "'Class Books', 'title', 'TRUE'")
    yield "Taking the books", school.follow(look, (language, take_back)), ""
    yield "The books", school.ask("SELECT title FROM \"Class Books\";"), "Atlas\nAtlas"


def rules_hold(school):
    """Keys, references and checks are there, and the next mark gets a number of its own."""
    for change, code in [("INSERT INTO marks (pupil, mark) VALUES (77, 1)", 9733), ("UPDATE marks SET mark = 9", 9751),
                         ("INSERT INTO pupils (id) VALUES (1)", 9729)]:
        yield change, f"/{code}]" in school.ask(change), True
    yield "A new pupil with marks", school.ask(
        "INSERT INTO pupils (id) VALUES (3); INSERT INTO marks (pupil, mark) VALUES (3, 1), (3, 2);"
        "DELETE FROM pupils WHERE id = 3; SELECT COUNT(*) FROM marks WHERE pupil = 3;"), "0"


def everything_comes_back(school):
    school.follow(*blocks("The whole folder"))
    school.ask("CREATE TABLE later (a INT); UPDATE pupils SET name = 'nobody'; UPDATE marks SET mark = 5;")
    school.server.kill()
    copy, *restore = blocks("The machine is dead")
    yield "Restoring the backup", school.follow(*restore), ""
    yield "The rows of the backup", school.ask(ROWS), ALL_ROWS
    yield from rules_hold(school)

    root = pathlib.Path(school.root)
    shutil.rmtree(root / "monday")
    (root / "old_disk").mkdir()
    (root / "broken").rename(root / "old_disk/school")
    yield "Restoring the old disk", school.follow(copy, *restore), ""
    yield "The rows up to the crash", school.ask(ROWS), "2000\t10000\t3000\nnobody\nnobody"


def table_comes_back(school):
    """Whatever the server was doing, none of it gets into the file that was put back."""
    def exchange(): school.follow(("sh", """sudo cp -a /srv/monday/marks.nx1 /srv/school/marks.new
                                            sudo mv /srv/school/marks.new /srv/school/marks.nx1"""))
    def crash(): school.stop(crash=True)
    *_, open_once, restore, enter = blocks("A table can't be read")
    school.follow(*blocks("The whole folder"))
    for state, before in ("used", exchange), ("running", bool), ("stopped", school.stop), ("crashed", crash):
        school.ask("UPDATE marks SET mark = 5; DELETE FROM marks WHERE id > 1000;")
        before()
        if before != exchange:
            yield f"Restoring a table of a {state} server", school.follow(open_once, restore), ""
        yield f"The rows after it was {state}", school.ask(ROWS), ALL_ROWS
        school.ask("INSERT INTO marks (pupil, mark) VALUES (1, 1); DELETE FROM marks WHERE id > 2000;")
        school.stop()
        school.start()
        yield f"The rows after another start, when it was {state}", school.ask(ROWS), ALL_ROWS

    with school.client("--tsv") as user:
        school.tell(user, "START TRANSACTION; SELECT COUNT(*) FROM marks;")
        exchange()
        refusal = user.communicate(b"UPDATE marks SET mark = 4; COMMIT;", WAIT)[1].decode()
    yield "A change of somebody who used the table meanwhile", "/9221]" in refusal, True
    yield "The rows after that", school.ask(ROWS), ALL_ROWS

    school.ask("UPDATE marks SET mark = 5;")
    school.stop(crash=True)
    monday = pathlib.Path(school.root, "monday")
    shutil.rmtree(monday)
    shutil.copytree(school.folder, monday)
    school.start()
    school.ask("DELETE FROM pupils WHERE id = 1;")
    yield "Restoring a table from the copy of a crashed folder", school.follow(open_once, restore, enter), ""
    yield "Its rows", school.ask(ROWS), "2000\t10000\t3000\n?\nPetr"
    yield "The rows when the pupil is deleted again", school.ask("DELETE FROM pupils WHERE id = 1;" + ROWS), "1000\t5000\t2000\nPetr"


def lost_pupils_keep_their_numbers(school):
    school.follow(*blocks("The whole folder"))
    school.ask("INSERT INTO pupils (name) VALUES ('Eva'), ('Dan');"
               "INSERT INTO marks (pupil, mark) VALUES (3, 1); INSERT INTO absences VALUES (4, 1);")
    *_, open_once, (language, restore), enter = blocks("A table can't be read")
    yield "Restoring the pupils", school.follow(open_once, (language, restore.replace("marks", "pupils")), enter), ""
    yield "The pupils, and the number of a new one", school.ask(
        "INSERT INTO pupils (name) VALUES ('Ema'); SELECT id, name FROM pupils ORDER BY id;"), "1\tJana\n2\tPetr\n3\t?\n4\t?\n5\tEma"


def dropped_table_comes_back(school):
    *_, open_once, restore, _ = blocks("A table can't be read")
    school.follow(*blocks("The whole folder"))
    school.ask("DROP TABLE marks;")
    yield "Restoring it", school.follow(open_once, restore, *blocks("A table was dropped")), ""
    yield "The rows", school.ask(ROWS), ALL_ROWS
    yield from rules_hold(school)


def damage(table, signature, place):
    """Wipes out blocks of that kind, as a bad disk does."""
    content = bytearray(table.read_bytes())
    found = [n for n in range(0, len(content), BLOCK) if content[n:n + 4] == signature]
    for n in found[place]: content[n:n + BLOCK] = bytes(BLOCK)
    table.write_bytes(content)


def damaged_index_is_mended(school):
    school.stop()
    damage(school.folder / "marks.nx1", b"NXIH", slice(1, None))
    school.start()
    yield "A query with a damaged index", "/8962]" in school.ask(ROWS), True
    yield "Making the indices anew", school.follow(blocks("A table can't be read")[0]), ""
    yield "The rows", school.ask(ROWS), ALL_ROWS
    yield from rules_hold(school)


def damaged_rows_are_saved(school):
    mend, recover, exchange, *_ = blocks("A table can't be read")
    school.follow(*blocks("The whole folder"))
    school.ask("INSERT INTO marks (pupil, mark) VALUES (2, 1);")
    school.stop()
    damage(school.folder / "marks.nx1", b"NXDH", slice(5, 7))
    school.start()
    yield "Making the indices of a table with damaged rows anew", "/8962]" in school.follow(mend), True
    told = school.follow(recover)
    yield "Putting the saved rows in its place", school.follow(exchange), ""
    rows, failed = (int(school.ask(f"SELECT COUNT(*) FROM {table};")) for table in ("marks", "marks_Failed"))
    yield "What was saved", told, f"Rows in marks_Recovered: {rows}, in marks_Failed: {failed}\n"
    yield "Some rows are lost", 1000 < rows < 2001, True
    copy, look, take_back, *_, end, remove = blocks("A row was deleted")
    only_marks = re.sub(r"CALL take_back\('(?!marks).*\n", "", take_back[1])
    yield "Adding what is missing", school.follow(copy, look, ("sql", only_marks), end, remove), ""
    yield "The rows", school.ask("DELETE FROM marks WHERE id = 2001;" + ROWS), ALL_ROWS
    yield from rules_hold(school)


def damaged_journal_is_put_aside(school):
    school.follow(*blocks("The whole folder"))  # its stop brings all changes into the tables
    with school.client("--tsv") as client:
        school.tell(client, "".join(f"UPDATE marks SET mark = {mark} WHERE id = 1;" for mark in range(1, 6)) + "SELECT 1;")
        school.stop(crash=True)
    written = [path for path in school.folder.glob("*.n$2") if any(path.read_bytes()[2000:2500])]
    journal = min(written, key=lambda path: int(path.stem))
    content = bytearray(journal.read_bytes())
    content[2000] ^= 1
    journal.write_bytes(content)
    school.start()
    refusal = school.ask(ROWS)
    yield "A query with a damaged journal", [word in refusal for word in (journal.name, "marks.nx1", "/15360]")], [True] * 3
    [(language, steps)] = blocks("A journal is damaged")
    yield "Putting the journal aside", school.follow((language, re.sub(r"\d+\.n\$2", lambda _: journal.name, steps))), ""
    yield "Making the indices of its table anew", school.follow(blocks("A table can't be read")[0]), ""
    yield "The rows", school.ask("UPDATE marks SET mark = 1 WHERE id = 1;" + ROWS), ALL_ROWS
    yield from rules_hold(school)


def server_starts_again(school):
    """After what the page says about the server's last lines."""
    def refusal(): return subprocess.run([SERVER, "--port", "0", school.folder], stdout=subprocess.DEVNULL, stderr=subprocess.PIPE,
                                         timeout=WAIT, check=False).stderr.decode()
    def cure(line):
        """What the page tells to do after that line."""
        [step] = re.findall(rf"^\| [^|]*{line}[^|]* \| ([^|]*) \|$", PAGE, re.M)
        return step.strip("`")
    school.follow(*blocks("The whole folder"))
    yield "A second server", (line := "Another program has the folder open") in refusal() and bool(cure(line)), True
    school.stop()
    (school.folder / "login.key").write_text("")
    yield "An empty key", (line := "login.key has no key") in refusal(), True
    _, start = blocks("The server doesn't start")
    school.follow(("sh", cure(line)), start)
    yield "The rows with the key of the backup", school.ask(ROWS), ALL_ROWS

    school.ask("INSERT INTO pupils (name) VALUES ('Eva');")
    school.stop()
    damage(school.folder / "$SQL$VIEWS.nx1", b"NX!2", slice(0, 1))
    school.start()
    yield "Damaged views", "$SQL$VIEWS" in school.ask(ROWS), True
    *_, open_once, (language, restore), _ = blocks("A table can't be read")
    for name in '"$SQL$VIEWS"', "'$SQL$VIEWS'":  # in double quotes, the shell leaves nothing of the name
        school.follow(open_once, (language, restore.replace("'marks'", name)))
    changed = ALL_ROWS.replace("3999", "10000") + "\nEva"
    yield "Only the views are those of the backup", school.ask("UPDATE marks SET mark = 5;" + ROWS), changed

    school.stop(crash=True)
    (school.folder / "marks.nx1").unlink()
    school.start()
    yield "A missing table", (line := "No such file or directory") in school.ask(ROWS) and bool(cure(line)), True
    yield "Restoring it", school.follow(open_once, (language, restore)), ""
    yield "Its rows, with the last change", school.ask(ROWS), changed


def full_disk_loses_nothing(school):
    look, remove, change = blocks("The disk is full")
    grow = "INSERT INTO marks (pupil, mark) SELECT pupil, mark FROM marks WHERE id < 1000;"
    count = "SELECT COUNT(*) FROM marks;"
    school.ask("SELECT * INTO spare FROM marks;")
    others = pathlib.Path(school.root, "broken")
    others.mkdir()
    disk = os.statvfs(school.root)
    (others / "marks.nx1").write_bytes(bytes(disk.f_bavail * disk.f_frsize - (1 << 20)))
    rows = 2000
    while not (refusal := school.ask(grow)): rows += 999
    yield "A change when the disk is full", "No space left on device" in refusal, True
    yield "The rows while it is full", school.ask(count), str(rows)
    yield "Dropping a table, and then a change", school.ask("DROP TABLE spare; DELETE FROM marks WHERE id = 1;"), ""
    yield "What takes the room", school.follow(look).splitlines()[-1].endswith(str(others)), True
    yield "A change when there is space again", school.follow(remove, change), ""
    yield "A large change", school.ask(grow), ""
    school.stop(crash=True)
    school.start()
    yield "The rows after a crash", school.ask(count), str(rows - 1 + 998)


def dead_client_leaves_its_locks(school):
    """For a while. Changes of the schema don't even wait for somebody who reads."""
    for death in signal.SIGKILL, signal.SIGSTOP:
        with school.client("--tsv") as client:
            school.tell(client, "START TRANSACTION; SELECT COUNT(*) FROM marks;")
            refusal = school.ask("ALTER TABLE marks ADD more INT;")
            yield "A change of a used table's schema", re.sub(r"(?s).*(Connected from: )\S+\s+.*/", r"\1", refusal), "Connected from: 10031]"
            school.tell(client, "UPDATE marks SET mark = 1; SELECT 1;")
            client.send_signal(death)
            yield f"A change that waits for the locks after {death.name}", school.ask("UPDATE marks SET mark = mark;" + ROWS), ALL_ROWS
            client.kill()


def memory_limit_is_kept(school):
    """When a class hands in films that would take more, were they all in memory at once."""
    with memory_limit(128) as members:
        school.stop()
        school.start(members)
        school.ask("CREATE TABLE films (film BLOB);")
        films = subprocess.run([HAND_IN, school.address, f"{school.folder}/login.key", "12", "5"],
                               stdout=subprocess.PIPE, timeout=WAIT, check=False).stdout.decode()
        yield "Handing in", films, 12 * "stored\n"
        yield "The films", school.ask("SELECT COUNT(*) FROM films WHERE OCTET_LENGTH(film) = 5242880;"), "12"
        school.stop()
    school.start()


class Forbidden(Exception):
    """What this machine doesn't allow."""


@contextlib.contextmanager
def memory_limit(megabytes):
    """Gives the file that takes the processes of such a control group, as MemoryMax makes one."""
    if SANITIZERS: raise Forbidden("sanitizers take memory of their own")
    root = pathlib.Path("/sys/fs/cgroup")
    group, limit = root / f"nx_test_{os.getpid()}", "memory.max"
    if (root / "memory").exists(): group, limit = root / "memory" / group.name, "memory.limit_in_bytes"
    try:
        group.mkdir()
    except OSError as error:
        raise Forbidden(error) from error
    try:
        (group / limit).write_text(str(megabytes << 20))
        yield group / "cgroup.procs"
    except PermissionError as error:
        raise Forbidden(error) from error
    finally:
        group.rmdir()


@contextlib.contextmanager
def small_disk():
    with tempfile.TemporaryDirectory() as root:
        mounted = subprocess.run(["mount", "-t", "tmpfs", "-o", "size=16m", "none", root], stderr=subprocess.PIPE,
                                 check=False)
        if mounted.returncode: raise Forbidden(mounted.stderr.decode().strip())
        try:
            yield root
        finally:
            subprocess.run(["umount", root], check=True)


# Each with the place for its tables.
SCENARIOS = {
    rows_come_back: tempfile.TemporaryDirectory,
    rows_without_a_key_come_back: tempfile.TemporaryDirectory,
    everything_comes_back: tempfile.TemporaryDirectory,
    table_comes_back: tempfile.TemporaryDirectory,
    lost_pupils_keep_their_numbers: tempfile.TemporaryDirectory,
    dropped_table_comes_back: tempfile.TemporaryDirectory,
    damaged_index_is_mended: tempfile.TemporaryDirectory,
    damaged_rows_are_saved: tempfile.TemporaryDirectory,
    damaged_journal_is_put_aside: tempfile.TemporaryDirectory,
    server_starts_again: tempfile.TemporaryDirectory,
    full_disk_loses_nothing: small_disk,
    memory_limit_is_kept: tempfile.TemporaryDirectory,
    dead_client_leaves_its_locks: tempfile.TemporaryDirectory,
}


def passes(scenario):
    passed = True
    try:
        with SCENARIOS[scenario]() as root, School(root) as school:
            for what, found, expected in scenario(school):
                if found == expected: continue
                passed = False
                print(f"{scenario.__name__}: {what}\n  gives {found!r}\n  in place of {expected!r}")
    except Forbidden as reason:
        print(f"{scenario.__name__} is left out, since this machine forbids it: {reason}")
    return passed


with concurrent.futures.ThreadPoolExecutor(4) as threads: sys.exit(0 if all(list(threads.map(passes, SCENARIOS))) else 1)
