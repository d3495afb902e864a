"""Asks for everything that a server can do, each time in all the forms that clients use.

The headers in engine/protocol/message/ have the name of each number.
"""

import os
import struct
import time

from dictionary import ENGINE, index_by_name, pupil_table
from session import expect, tagged, take_id
from wire import *

NUMBERS = [number for first, last in [
    # sessions and databases
    (0x101, 0x109), (0x111, 0x112), (0x121, 0x122), (0x131, 0x131), (0x141, 0x143), (0x151, 0x151),
    (0x161, 0x161), (0x1F0, 0x1F8), (0x201, 0x206), (0x211, 0x21D), (0x221, 0x224), (0x226, 0x226),
    (0x231, 0x232), (0x241, 0x242), (0x251, 0x253), (0x261, 0x261), (0x2F0, 0x2F0), (0x2F3, 0x2F8),
    (0x2FF, 0x2FF), (0x712, 0x714), (0x716, 0x71A), (0x721, 0x722), (0x21FF, 0x21FF),
    # cursors
    (0x301, 0x304), (0x311, 0x313), (0x316, 0x317), (0x321, 0x323), (0x331, 0x333), (0x341, 0x342),
    (0x351, 0x352), (0x361, 0x365), (0x36A, 0x36D), (0x371, 0x378), (0x381, 0x386), (0x391, 0x398),
    (0x39A, 0x39A), (0x3A1, 0x3A7), (0x3B1, 0x3B3), (0x3C1, 0x3C2), (0x3D1, 0x3D4), (0x3E1, 0x3E1),
    (0x3F0, 0x3F0), (0x3F3, 0x3F8), (0x3FF, 0x3FF), (0x891, 0x897), (0x89A, 0x89A),
    # statements, tasks, transaction contexts
    (0x401, 0x404), (0x4E1, 0x4E1), (0x4F0, 0x4F0), (0x4F3, 0x4F8), (0x4FF, 0x4FF), (0x501, 0x503),
    (0x5E1, 0x5E1), (0x5F3, 0x5F8), (0x5FF, 0x5FF), (0x901, 0x906), (0x961, 0x961), (0x9F0, 0x9F0),
    (0x9F3, 0x9F8), (0x9FF, 0x9FF),
] for number in range(first, last + 1)]

INVALID_PARAMETER, INVALID_HANDLE, INVALID_PASSWORD = 9986, 9990, 10015
NOT_FOUND, UNKNOWN_DATABASE, UNSUPPORTED = 8712, 10014, 12289
NO_RIGHTS = 10498  # to folders that no alias leads to
RECORD = 28  # bytes of a record of the table Pupil
BOOKMARK = 24 + 12  # bytes of a bookmark, which ends with the name
ZERO, ONE, TWO = integer(0), integer(1), integer(2)
YES, NO = boolean(True), boolean(False)
READ_WRITE, SHARED = 2, 1
OPEN = u8(READ_WRITE) + u8(SHARED) + u32(10000)
OPEN2 = integer(READ_WRITE) + integer(SHARED) + integer(10000)


def pupil(number, name, note=0):
    name = name.encode(CODE_PAGE)
    return (u32(number) + u8(len(name)) + name.ljust(10, b'\0') + i64(note) + b'\0'
            + u32((number == 0) | (note == 0) << 2))  # which fields are null


def ask_for_everything(session, folder):
    aliases(session, folder)
    database = session.get(0x121, short('Name') + short('KTData') + OPEN, 4)
    tables(session, database, folder)
    cursor = navigate(session, database)
    filters(session, cursor)
    batches(session, database, cursor)
    blobs(session, database, cursor, folder)
    streams_and_locks(session, cursor)
    statement = statements(session, database)
    context = transactions(session, database, cursor)
    task = session.get(0x3D2, cursor, 4)
    common(session, [(0x100, 0x161, b''), (0x300, 0x3E1, cursor), (0x400, 0x4E1, statement),
                     (0x500, 0x5E1, task), (0x900, 0x961, context), (0x200, 0x261, database)])
    database = session.get(0x121, short('Name') + short('KTData') + OPEN, 4)
    session.ask(0x21FF, database)
    failures(session)


def aliases(session, folder):
    deep = folder + '/škola/'
    session.ask(0x106, string('New') + string(deep) + YES)
    session.ask(0x101, short('Old') + short(deep))
    session.ask(0x109, string('New'), string(deep))
    session.ask(0x105, short('Old'), short(deep))
    session.ask(0x108, string('New') + string('Newer') + string('') + NO)
    session.ask(0x103, short('Old') + short('Older') + short(deep))
    session.ask(0x104, b'', items(string('KTData'), string(folder), string('Newer'), string(deep),
                                  string('Older'), string(deep)))
    session.ask(0x101, short('Outside') + short(folder + '/..'), b'', NO_RIGHTS)
    session.ask(0x108, string('Newer') + string('') + string('/') + NO, b'', NO_RIGHTS)
    session.ask(0x122, string('Path') + string('/') + ZERO + OPEN2, b'', NO_RIGHTS)
    session.ask(0x107, string('Newer'))
    session.ask(0x102, short('Older'))
    session.ask(0x111)
    session.ask(0x112)
    session.ask(0x131, u8(0), items(ENGINE))


def finish(session, number, body):
    """Starts a task and asks how it gets on, until it has ended well."""
    task = session.get(number, body, 4)
    while not (status := session.get(0x501, task, 26))[-1]: time.sleep(0.01)
    *numbers, percent, finished = struct.unpack('<6IBB', status)
    expect(f'The error of {number:#x}', numbers[-1], 0)
    session.ask(0x503, tagged(task), b''.join(map(integer, numbers + [percent])) + YES + string(''))
    session.ask(0x502, task)
    session.ask(0x5FF, task)


def open_with_context(session, folder):
    """A database with a transaction context of its own, and one that shares this."""
    path = string('Path') + string(folder)
    reply = session.get(0x122, path + ZERO + OPEN2)
    expect('0x122 without a context', reply[:1], YES)
    context, rest = take_id(reply[1:])
    database, rest = take_id(rest)
    expect('0x122 without a context', rest, b'')
    reply = session.get(0x122, path + tagged(context) + OPEN2)
    expect('0x122 with a context', (reply[:1], take_id(reply[1:])[1]), (NO, b''))
    return database


def tables(session, database, folder):
    tag = tagged(database)
    secret, secret_table = tag + string('Secret') + wide('one'), pupil_table(encryption='nx1xDefault')
    session.ask(0x211, tag + NO + string('Pupil') + pupil_table())
    session.ask(0x211, tag + NO + ZERO + wide('one') + string('Secret') + secret_table)
    session.ask(0x221, database + short('Pupil'), u8(1))
    session.ask(0x721, tag + string('Nobody') + wide(''), u8(0))
    session.ask(0x222, database + short('Pupil'), pupil_table())
    session.ask(0x722, secret, secret_table)
    session.ask(0x722, tag + string('Secret') + wide('two'), b'', INVALID_PASSWORD)
    session.ask(0x223, database, items(string('Pupil'), string('Secret')))

    finish(session, 0x212, database + short('Pupil'))
    finish(session, 0x712, secret)
    finish(session, 0x213, database + short('Pupil') + short('ByName') + i32(1))
    finish(session, 0x713, secret + string('ByName') + ONE)
    finish(session, 0x214, tag + string('Pupil') + pupil_table() + items(string('Name=Name')))
    mapper = (identifier('TnxTableMapperDescriptor') + ONE + string('.') + string('.') + YES
              + identifier('TnxRecordMapperDescriptor') + ONE
              + items(identifier('TnxFieldMapperDescriptor') + string('Name') + string('Name')
                      + string('dlaFail') + ONE + NO) + YES + ZERO + ONE)
    finish(session, 0x714, secret + secret_table + mapper)
    finish(session, 0x71A, tag + string('Pupil') + wide(''))
    session.ask(0x21D, secret + NO + YES, u32(0), UNSUPPORTED)  # no cipher of tables has checksums
    finish(session, 0x21C, secret + tagged(open_with_context(session, folder + '/škola')))

    session.ask(0x216, database + short('Pupil') + short('ByName') + i32(1))
    session.ask(0x215, tag + string('Pupil') + index_by_name(number=ONE))
    session.ask(0x716, secret + string('ByName') + ONE)
    session.ask(0x215, wide('one') + YES + tag + string('Secret') + index_by_name(number=ONE))
    session.ask(0x219, database + short('Pupil'))
    session.ask(0x719, secret)
    session.ask(0x224, tag + string('Pupil'), u32(0))
    session.ask(0x224, wide('one') + tag + string('Secret'), u32(0))
    session.ask(0x21B, secret + wide('two'))
    session.ask(0x717, tag + string('Secret') + string('Copy') + wide('two'))
    session.ask(0x217, database + short('Pupil') + short('Pupils'))
    session.ask(0x226, database, items())
    session.ask(0x718, tag + string('Copy') + wide('two'))
    session.ask(0x218, database + short('Pupils'))
    session.ask(0x21A, database + short('Pupils'), b'', UNSUPPORTED)

    path = folder + '/'
    session.ask(0x252, database, path.encode())
    session.ask(0x253, database, path.encode('utf-16-le'))
    free = struct.unpack('<q', session.get(0x251, database, 8))[0]
    disk = os.statvfs(folder)
    expect('0x251 in kilobytes', 0 < free < disk.f_blocks * disk.f_frsize // 1024, True)


def open_pupil(session, database, table):
    cursor, rest = take_id(session.get(0x231, database + short('Pupil') + OPEN))
    expect('0x231', rest, ONE + table)
    return cursor


def navigate(session, database):
    session.ask(0x211, tagged(database) + NO + string('Pupil') + pupil_table())
    cursor = open_pupil(session, database, pupil_table())
    tag = tagged(cursor)
    ada, bea, cid = pupil(2, 'Ada'), pupil(1, 'Bea'), pupil(3, 'Cid')
    for number, name in enumerate(['Bea', 'Ada', 'Cid'], 1):
        session.ask_parts(0x331, tag + ZERO + integer(RECORD) + block(pupil(0, name)) + ZERO,
                          (0x331, 0, b''), (0x321, 0, pupil(number, name)),
                          (0x311, INVALID_PARAMETER, b''))

    # Records alone, and with their bookmarks.
    alone, marked = u8(0) + u16(RECORD) + u16(0), u8(0) + u16(RECORD) + u16(BOOKMARK)
    session.ask(0x301, cursor)
    session.ask(0x322, cursor + alone, ada)
    at_ada = session.get(0x311, cursor + u32(BOOKMARK), BOOKMARK)
    session.ask(0x322, cursor + alone, bea)
    at_bea = session.get(0x311, cursor + u32(BOOKMARK), BOOKMARK)
    session.ask_parts(0x321, cursor + marked, (0x321, 0, bea), (0x311, 0, at_bea))
    session.ask_parts(0x323, cursor + marked, (0x323, 0, ada), (0x311, 0, at_ada))
    session.ask_parts(0x322, cursor + marked, (0x322, 0, bea), (0x311, 0, at_bea))
    session.ask(0x312, tag + integer(BOOKMARK) + block(at_ada) + block(at_bea), b'\xff')
    session.ask(0x313, tag + integer(BOOKMARK) + block(at_ada))
    session.ask(0x321, cursor + u8(0) + u16(0) + u16(0))
    session.ask(0x316, cursor + u8(0), u32(1))
    session.ask(0x316, cursor + u8(255), u32(3))
    session.ask(0x317, cursor + u32(3) + u8(0))
    session.ask(0x321, cursor + alone, cid)
    session.ask(0x303, cursor)
    session.ask(0x322, cursor + marked, b'', 8706)

    # Keys are made from records. Flags are true as soon as they aren't zero.
    name = i32(1) + i32(0)  # of one whole field
    session.ask(0x373, cursor + name + u8(0) + u8(0) + bea)
    session.ask(0x322, cursor + alone, bea)
    session.ask(0x374, cursor + name + u8(255) + u8(255) + u16(RECORD) + u16(0) + u8(0) + ada, ada)
    session.ask_parts(0x374, cursor + name + u8(1) + u8(1) + u16(RECORD) + u16(BOOKMARK) + u8(0) + bea,
                      (0x374, 0, bea), (0x311, 0, at_bea))
    session.ask(0x374, cursor + name + u8(1) + u8(0) + u16(RECORD) + u16(0) + u8(0) + bea, b'', 8710)
    session.ask(0x377, cursor + name + i32(RECORD) + u8(0) + i32(RECORD) + u8(0) + cid + ada, u8(1))
    session.ask(0x373, cursor + name + u8(0) + u8(255) + at_ada[24:])  # the key itself
    from_bea, open_end = name + i32(RECORD) + u8(1) + u8(0), name + i32(0) + u8(0) + u8(0)
    session.ask_parts(0x376, cursor + from_bea + open_end + bea, (0x376, 0, b''), (0x301, 0, b''))
    session.ask(0x322, cursor + alone, bea)
    session.ask(0x3D3, cursor + u8(2), u32(2))
    session.ask(0x3D3, cursor + u8(0x81), u32(3))
    session.ask(0x375, cursor)
    session.ask(0x3D1, cursor, u32(3))
    session.ask(0x372, cursor, i32(1))
    session.ask(0x371, cursor + short('Order') + i32(0) + u8(1), i32(0))
    session.ask(0x378, tag + string('ByName') + ONE + YES, ONE)

    # Changes.
    session.ask(0x321, cursor + u8(2) + u16(RECORD) + u16(0), bea)
    session.ask(0x341, cursor + u8(2), u8(1))
    session.ask(0x342, cursor + u8(1))
    session.ask(0x341, cursor + u8(2), u8(0))
    session.ask_parts(0x332, tag + YES + integer(RECORD) + block(pupil(1, 'Bob')) + ZERO,
                      (0x332, 0, b''), (0x321, 0, pupil(1, 'Bob')), (0x311, INVALID_PARAMETER, b''))
    session.ask(0x333, cursor + u16(RECORD), pupil(1, 'Bob'))
    session.ask(0x351, cursor, u32(3))
    session.ask(0x352, cursor + u32(8))
    return cursor


def filters(session, cursor):
    def condition(text):
        return b'\x16TnxSqlFilterDescriptor' + u8(2) + i32(len(text)) + text.encode('utf-16-le')

    record = u8(0) + u16(RECORD) + u16(0)
    session.ask(0x301, cursor)
    session.ask(0x304, cursor + condition("Name = 'Cid'"))
    session.ask(0x304, cursor + condition("Name = 'Ada'") + u8(0))
    session.ask(0x321, cursor + record, pupil(2, 'Ada'))
    for add, activate, deactivate, remove in (0x361, 0x363, 0x364, 0x365), (0x36A, 0x36B, 0x36C, 0x36D):
        added = session.get(add, cursor + condition("Name = 'Cid'"), 4)
        session.ask(activate, cursor + added)
        session.ask(0x301, cursor)
        session.ask(0x322, cursor + record, pupil(3, 'Cid'))
        session.ask(deactivate, cursor + added)
        session.ask(0x323, cursor + record, pupil(2, 'Ada'))
        session.ask(remove, cursor + added)
    session.ask(0x362, cursor + u32(1000))
    session.ask(0x361, cursor + b'\x16Tnx', u32(0), INVALID_PARAMETER)


def batches(session, database, cursor):
    ada, cid = u32(RECORD) + pupil(2, 'Ada'), u32(RECORD) + pupil(3, 'Cid')
    session.ask(0x301, cursor)
    session.ask(0x381, cursor + u32(0xFFFFFFFF) + u8(0), u32(8706) + u32(2) + ada + cid + u32(RECORD))
    session.ask(0x385, cursor + u32(100000) + u32(1) + u8(4), u32(0) + u32(1) + cid)
    session.ask(0x382, cursor + u32(2) + u32(RECORD) + pupil(0, 'Dan') + u32(RECORD) + pupil(0, 'Eva'))

    # In place of a BLOB's number, the record has the place of its length and content in the batch.
    note = u32(5) + b'Hello'
    session.ask(0x382, cursor + u32(1) + u32(RECORD + len(note)) + pupil(0, 'Fay', 12 + RECORD) + note)
    session.ask(0x303, cursor)
    reply = session.get(0x385, cursor + u32(100000) + u32(1) + u8(7))
    bookmark = session.get(0x311, cursor + u32(BOOKMARK), BOOKMARK)
    expect('0x385 with a BLOB', reply, u32(0) + u32(1) + u32(RECORD + BOOKMARK + len(note))
           + pupil(11, 'Fay', 12 + RECORD + BOOKMARK) + bookmark + note)

    session.ask(0x211, tagged(database) + NO + string('Copy') + pupil_table())
    copy, rest = take_id(session.get(0x232, tagged(database) + string('Copy') + wide('') + OPEN2))
    expect('0x232', rest, ONE + pupil_table())
    for number, more in (0x383, b''), (0x386, u8(1)):
        session.ask(0x301, cursor)
        session.ask(number, cursor + copy + u8(1) + i32(0) + more)
        session.ask(0x3D1, copy, u32(5))
        session.ask(0x384, copy)
    session.ask(0x3FF, copy)

    reply = session.get(0x3C1, cursor + u8(0), 8)
    expect('The index of 0x3C1', reply[4:], i32(1))
    session.ask(0x302, cursor + reply[:4])
    session.ask(0x3FF, reply[:4])


def blobs(session, database, cursor, folder):
    tag = tagged(cursor)
    session.ask(0x201, database + u8(0) + u8(0))
    old = cursor + session.get(0x391, cursor, 8)
    session.ask(0x396, old + u32(0) + u32(5) + b'Hello')
    session.ask(0x398, old, u32(5))
    session.ask(0x395, old + u32(1) + u32(1000), u32(4) + b'ello')
    session.ask(0x397, old + u32(2))
    session.ask(0x39A, old + u8(0), u32(2))
    session.ask(0x394, old)
    session.ask(0x393, old)
    new = tag + TWO + integer(int.from_bytes(session.get(0x891, tag + TWO, 8), 'little'))
    session.ask(0x896, new + ZERO + integer(5) + b'Hello')
    session.ask(0x895, new + ONE + integer(1000) + NO, b'ello')
    session.ask(0x897, new + TWO)
    session.ask(0x89A, new + NO, u32(2))
    session.ask(0x894, new)
    session.ask(0x893, new)
    path = folder + '/note.txt'
    with open(path, 'w', encoding='ascii') as file: file.write('A note')
    session.ask(0x398, cursor + session.get(0x392, cursor + short(path), 8), u32(6))
    session.ask(0x398, cursor + session.get(0x892, tag + TWO + string(path), 8), u32(6))
    session.ask(0x892, tag + TWO + string('/etc/passwd'), bytes(8), NO_RIGHTS)
    session.ask(0x204, database)


def streams_and_locks(session, cursor):
    tag = tagged(cursor)
    plan = tag + string('Plan')
    session.ask(0x3A2, plan + integer(4) + b'Text')
    session.ask(0x3A1, cursor, b'Plan\r\nDICT\r\n')
    session.ask(0x3A7, cursor, items(string('Plan'), string('DICT')))
    session.ask(0x3A3, cursor + short('Plan'), b'Text')
    session.ask(0x3A6, plan, b'Text')
    session.ask(0x3A4, cursor + short('Plan'))
    session.ask(0x3A5, plan, b'', NOT_FOUND)
    session.ask(0x3B2, cursor + u8(2))
    session.ask(0x3B1, cursor + u8(2), u8(1))
    session.ask(0x3B3, cursor + u8(2) + u8(0))
    session.ask(0x3C2, tag + wide('one'), b'', UNSUPPORTED)
    finish(session, 0x3D4, cursor + u8(1))


def statements(session, database):
    tag = tagged(database)
    insert = wide('INSERT INTO Pupil (Name) VALUES (?)')
    name = integer(23) + integer(4) + block(b'\x03Guy')
    done = u32(0) + u32(1) + u32(0) + u32(0)  # no cursor, one record changed, none read, no log

    statement = session.get(0x241, database + u32(10000), 4)
    own = tagged(statement)
    session.ask(0x401, own + insert)
    session.ask(0x403, own + ONE + string('') + name)
    session.ask(0x402, statement + u8(0), done)
    session.ask(0x401, own + ZERO + insert)
    session.ask(0x403, own + ONE + TWO + string('') + ONE + name)
    session.ask(0x402, statement + u8(0), done)
    session.ask(0x404, own + ONE + string('') + ONE + integer(23), ONE + integer(23) + ZERO)
    session.ask(0x404, own + ONE + string('') + TWO + integer(23), ONE + name)

    reply = session.exchange(0x401, own + wide('SELECT Name FRM Pupil'))
    message = reply.text.split('<[--')[0].encode(CODE_PAGE)  # without what the engine adds to it
    expect('0x401 with an error', (reply.error, reply.body), (15520, u32(len(message)) + message))
    session.ask(0x401, own + wide('SELECT Name FROM Pupil'))
    reply = session.get(0x402, statement + u8(0))
    mark = identifier('VuzovIZ')  # of the dictionary's begin and end
    read_only = u8(0) + i32(-1) + u32(7) + u32(0)  # without an index, seven records read, no log
    expect('0x402 with a cursor', (reply[4:13], reply[-22:]), (mark, mark + read_only))
    session.ask(0x3D1, reply[:4], u32(7))
    session.ask(0x3FF, reply[:4])

    def streams(phase, *contents): return u8(phase) + b''.join(u32(len(c)) + c for c in contents)
    session.ask(0x242, tag + integer(10000) + insert + ONE + string('') + name + ZERO,
                streams(5, b'', b'', done))
    session.ask(0x242, tag + integer(10000) + ZERO + insert + ONE + integer(3) + string('') + ONE + name
                + ZERO, streams(5, b'', b'', done, ONE + integer(23) + ZERO))
    return statement


def transactions(session, database, cursor):
    context = session.get(0x151, u32(10000), 4)
    for base, owner in (0x200, database), (0x900, context):
        session.ask(base + 1, owner + u8(0) + u8(0))
        session.ask(base + 1, owner + u8(1) + u8(0))
        session.ask(base + 6, owner, i32(1))
        session.ask(base + 3, owner)
        session.ask(base + 4, owner)
        cursors = ONE + tagged(cursor) if base == 0x200 else ZERO
        session.ask(base + 2, tagged(owner) + NO + NO + cursors)
        session.ask(base + 5, owner)
        session.ask(base + 3, owner, b'', 15443)
        session.ask(base + 4, owner)
    return context


NIL = b'\x0d'
CALL_CONTEXT = binary(bytes.fromhex('b603d44b9ec7a347baaf7df5577e773c'))  # its version follows
UNKNOWN_CLASS = ONE + binary(bytes(16)) + string('<Self>') + binary(bytes(16)) * 3


def common(session, objects):
    """What every kind of object has: options, a time limit, an end, and objects made for clients."""
    for base, create, owner in objects:
        tag = tagged(owner) if owner else b''
        colour = tag + string('Colour')
        session.ask(base + 0xF4, colour + string('red'))
        session.ask(base + 0xF5, colour, string('red'))
        session.ask(base + 0xF6, colour, string('red'))
        session.ask(base + 0xF7, tag, items(string('Colour=red')))
        session.ask(base + 0xF8, tag, items(string('Colour=red')))
        session.ask(base + 0xF3, colour)
        session.ask(base + 0xF5, colour, b'', NOT_FOUND)
        if base != 0x500: session.ask(base + 0xF0, owner + u32(5000))
        session.ask(create, CALL_CONTEXT + ONE + NIL + tag + UNKNOWN_CLASS, b'\x04' + u32(0x80004002))
        if not owner: continue
        session.ask(base + 0xFF, owner)
        session.ask(base + 0xFF, owner, b'', INVALID_HANDLE)


def failures(session):
    nobody, tag = u32(12345), integer(12345)
    for number, body, zeros in [
            (0x105, short('None'), 256), (0x201, nobody + bytes(2), 0), (0x212, nobody + short('T'), 4),
            (0x221, nobody + short('T'), 1), (0x224, tag + string('T'), 4),
            (0x242, tag + ZERO + wide('') + ZERO + ZERO, 0), (0x251, nobody, 8),
            (0x311, nobody + u32(40), 0), (0x321, nobody + u8(0) + u16(40) + u16(40), 0),
            (0x333, nobody + u16(40), 0), (0x351, nobody, 4), (0x391, nobody, 8),
            (0x3C1, nobody + u8(0), 8), (0x501, nobody, 26), (0x503, tag, 0), (0x906, nobody, 4)]:
        session.ask(number, body, bytes(zeros), UNKNOWN_DATABASE if number == 0x105 else INVALID_HANDLE)
    session.ask(0x223, nobody, items(), INVALID_HANDLE)
    session.ask_parts(0x376, nobody + bytes(28),
                      (0x376, INVALID_HANDLE, b''), (0x301, INVALID_HANDLE, b''))
    session.ask(0x121, short('Name'), bytes(4), INVALID_PARAMETER)  # too short
    session.ask(0x261, CALL_CONTEXT + ONE + NIL + tag + UNKNOWN_CLASS, b'\x04' + u32(0x80070006))
    session.ask(0x161, CALL_CONTEXT + TWO + NIL + UNKNOWN_CLASS, b'', 0x0110)
    session.ask(0x10104, b'', session.get(0x104))  # only the lower half counts
    session.ask(7, b'', b'', 15522)

    session.ask(0x1F1)  # whatever the session does is cancelled: here what it does next
    session.ask(0x141, wide('one'), b'', 15461)
    session.ask(0x141, wide('one'))
    session.ask(0x142, wide('one'))
    session.ask(0x143)
    session.ask(0x1F2)
    session.ask(0x143, b'', b'', INVALID_HANDLE)
