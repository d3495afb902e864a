#!/usr/bin/env python3
"""Speaks with nx_server as clients do that know nothing of the engine's code.

Usage: wire_test.py NX_SERVER
"""

import os
import re
import subprocess
import sys
import tempfile

from dictionary import pupil_table
from messages import *
from session import Session, expect, faults, tagged
from wire import *


def discovery(port):
    """Whoever looks for servers gets their name, identity and version twice, and nobody else does."""
    answers = discover(port, b'Vovev/nxWinsock/Client!', b'VOVEV/nxWinsock/client\0more')
    identity = rb'\{[0-9A-F]{8}-([0-9A-F]{4}-){3}[0-9A-F]{12}\}'
    form = rb'Vovev/nxWinsock/Server:nx_server\0' + identity + rb'\x0031100\0'
    expect('Discovery', [answer for answer in answers if re.fullmatch(form, answer)], answers[:1] * 2)


def connections(port, key):
    def answer(connection, *message, **fields):
        reply = connection.exchange(*message, **fields)
        return reply.kind, reply.error, reply.transport, reply.body

    first = Connection(port)
    kind, error, client, marker = answer(first, CONNECT, 0, u32(0))
    expect('A first connection', (kind, error, client != 0, len(marker)), (CONNECT_REPLY, 0, True, 4))
    expect('A connection that registers twice', answer(first, CONNECT, 0, u32(0), client)[:2],
           (CONNECT_REPLY, INVALID_HANDLE))

    second = Connection(port)
    expect('A second connection', answer(second, ATTACH, 0, marker, client),
           (CONNECT_REPLY, 0, client, b''))
    for what, proof in ('a wrong marker', bytes(4)), ('no marker', b''):
        stranger = Connection(port)
        expect(f'An attachment with {what}', answer(stranger, ATTACH, 0, proof, client),
               (CONNECT_REPLY, INVALID_HANDLE, 0, b''))
        expect(f'A connection with {what} is closed', stranger.is_closed(), True)

    stranger = Connection(port)
    _, _, other, _ = answer(stranger, CONNECT, 0, u32(0))
    stranger.send(LOGIN, 1, bytes(65536), other)
    expect('A connection with a long message before its login is closed', stranger.is_closed(), True)
    stranger = Connection(port)
    _, _, other, _ = answer(stranger, CONNECT, 0, u32(0))

    block = login_block(key)
    damaged = block[:-1] + bytes([block[-1] ^ 1])
    for what, connection, number, body, error in [
            ('another key', first, 1, login_block(bytes(64)), 10036),
            ('a damaged code', first, 1, damaged, 10036),
            ('a short block', first, 1, block[1:], INVALID_PARAMETER),
            ('another number', first, 2, block, INVALID_PARAMETER),
            ("another client's handle", stranger, 1, block, INVALID_PARAMETER)]:
        expect(f'A login with {what}', answer(connection, LOGIN, number, body, client),
               (LOGIN_REPLY, error, client, b''))
    session = first.exchange(LOGIN, 1, block, client).session

    third = Connection(port)
    for error in INVALID_PARAMETER, 0:
        expect('A connection for calls to the client', answer(third, CALLBACK, 0, b'', client),
               (CALLBACK_REPLY, error, client, b''))
        if error: third.exchange(ATTACH, 0, marker, client)

    # Any connection of the client may ask for its sessions, and no other client.
    def ask(connection, client): return answer(connection, REQUEST, 0x112, b'', client, session)[:2]
    expect('A request on the second connection', ask(second, client), (REPLY, 0))
    expect("A request for another client's session", ask(stranger, other), (REPLY, INVALID_HANDLE))
    expect("A request with another client's handle", ask(stranger, client), (REPLY, INVALID_HANDLE))

    # What wants no answer gets none, also if it's wrong: the next answer is that to the request.
    first.send(POST, 0x1F4, string('Colour') + string('red'), client, session)
    for kind, target in (POST, session), (POST, 1), (HEARTBEAT, 0), (LOGOUT, 1):
        first.send(kind, 7, b'', client, target)
    expect('A request after messages without an answer',
           answer(first, REQUEST, 0x1F5, string('Colour'), client, session),
           (REPLY, 0, client, string('red')))
    first.send(LOGOUT, 0, b'', client, session)
    expect('A request after the end of the session', ask(first, client), (REPLY, INVALID_HANDLE))

    for what, kind, version, error in [
            ('a later version', REQUEST, 3, 12039), ('an unknown kind', 99, 2, 12289)]:
        expect(f'A message of {what}', first.exchange(kind, 5, b'', client, 6, version, 7),
               Message(client, 6, 2, 7, 5, error, REFUSAL, '', b''))


def older_clients(port, key):
    """Each gets what it understands: of names, headers, the texts of errors, and tables."""
    user = 'Jiří'
    refusal = 'nxnmDatabaseTableRecover is not supported, use nxnmDatabaseTableRecover2 instead'
    for version, header, text, table in [
            (31100, 2, refusal, pupil_table()), (30899, 1, refusal, pupil_table(version=3)),
            (19999, 0, '', pupil_table(version=2))]:
        session = Session(port, key, user, version, header)
        database = session.get(0x121, short('Name') + short('KTData') + OPEN, 4)
        session.ask(0x211, tagged(database) + boolean(True) + string('Pupil') + table)
        def run(sql):
            return session.get(0x242, tagged(database) + integer(10000) + wide(sql) + ZERO + ZERO)
        run('INSERT INTO Pupil (Name) VALUES (CURRENT_USER)')
        # A result is followed by whether it's live, its index, the records read, and the log.
        expect(f'The end of a result for version {version}',
               run('SELECT Name FROM Pupil').split(identifier('VuzovIZ'))[2],
               u8(0) + (i32(-1) if version >= 20000 else b'') + u32(1) + u32(0))
        cursor = open_pupil(session, database, table)
        record = session.get(0x322, cursor + u8(0) + u16(RECORD) + u16(0), RECORD)
        expect(f'The name of a user with version {version}', record[:24], pupil(1, user)[:24])
        session.ask(0x3FF, cursor)
        reply = session.exchange(0x21A, database + short('Pupil'))
        expect(f'The text of an error for version {version}', reply.text, text)
        session.ask(0x218, database + short('Pupil'))


def main(server):
    with tempfile.TemporaryDirectory() as folder:
        process = subprocess.Popen([server, '--port', '0', folder], stdout=subprocess.PIPE, text=True)
        try:
            port = int(process.stdout.readline().split(':')[1].split('.')[0])
            with open(os.path.join(folder, 'login.key'), 'rb') as file: key = file.read(64)
            discovery(port)
            connections(port, key)
            older_clients(port, key)
            ask_for_everything(Session(port, key), folder)
        finally:
            process.terminate()
            process.wait(20)
    expect('What no session asked for', sorted(set(NUMBERS) - Session.asked), [])
    return 1 if faults else 0


if __name__ == '__main__':
    sys.exit(main(sys.argv[1]))
