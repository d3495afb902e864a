#!/usr/bin/env python3
"""A class hands in films at the same moment, at a server whose control group has a memory limit.

Usage: films_test.py NX_SERVER [MEGABYTES [PUPILS [FILM]]]

The status is 77 where no control group can be made.
"""

import os
import pathlib
import re
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor

from session import Session, expect, faults, tagged
from wire import *

GIVEN = [int(number) for number in sys.argv[2:]]
LIMIT, PUPILS, FILM = GIVEN + [400, 12, 20][len(GIVEN):]
BLOB = 19  # the type


class Pupil(Session):
    def __init__(self, port, key, number):
        super().__init__(port, key)
        self.connection.socket.settimeout(300)
        self.number = number
        self.database = self.get(0x121, short('Name') + short('KTData') + b'\x02\x01' + u32(0), 4)

    def run(self, sql, parameters=integer(0)):
        reply = self.exchange(0x242, tagged(self.database) + integer(600_000) + wide(sql) + parameters + integer(0))
        return reply.error, reply.text

    def hand_in(self):
        film = bytes([self.number]) * (FILM << 20)
        parameter = integer(1) + string('') + integer(BLOB) + integer(len(film)) + block(film)
        return self.run(f'INSERT INTO films VALUES ({self.number}, ?)', parameter)


def make_group():
    """A control group with the limit, and its file for the processes."""
    root = pathlib.Path('/sys/fs/cgroup')
    older = root / 'memory'
    group = (older if older.is_dir() else root) / f'nx_films.{os.getpid()}'
    group.mkdir()
    try:
        (group / ('memory.limit_in_bytes' if older.is_dir() else 'memory.max')).write_text(str(LIMIT << 20))
    except OSError:
        group.rmdir()
        raise
    return group, group / 'cgroup.procs'


def main():
    try:
        group, members = make_group()
    except OSError as error:
        print(error)
        return 77
    with tempfile.TemporaryDirectory() as folder:
        start = f'echo $$ > {members} && exec "$@"'
        server = subprocess.Popen(['sh', '-c', start, 'sh', sys.argv[1], '--port', '0', folder],
                                  stdout=subprocess.PIPE)
        try:
            port = int(re.search(rb':(\d+)\. ', server.stdout.readline())[1])
            key = pathlib.Path(folder, 'login.key').read_bytes().strip()
            pupils = [Pupil(port, key, number) for number in range(PUPILS)]
            expect('A table', pupils[0].run('CREATE TABLE films (pupil INT, film BLOB)'), (0, ''))
            with ThreadPoolExecutor(PUPILS) as crowd:
                expect('Films at the same moment', list(crowd.map(Pupil.hand_in, pupils)), [(0, '')] * PUPILS)
        finally:
            server.terminate()
            expect('The end of the server', server.wait(60), 0)
            group.rmdir()
    return 1 if faults else 0


sys.exit(main())
