"""What travels between a client and a server: values, messages, discovery, the login."""

import os
import socket
import struct
from collections import namedtuple

from login_cipher import LoginCipher

CODE_PAGE = 'cp1250'  # of all 8-bit text

# Numbers and texts in bodies of a fixed form.


def u8(n): return struct.pack('<B', n)
def u16(n): return struct.pack('<H', n)
def i32(n): return struct.pack('<i', n)
def u32(n): return struct.pack('<I', n)
def i64(n): return struct.pack('<q', n)


def short(text):
    text = text.encode(CODE_PAGE)
    return u8(len(text)) + text.ljust(255, b'\0')


# Values with a tag.


def integer(n):
    """The shortest form. IDs are sent as signed numbers, whatever their highest bit."""
    if -128 <= n < 128: return struct.pack('<Bb', 2, n)
    if -32768 <= n < 32768: return struct.pack('<Bh', 3, n)
    if -1 << 31 <= n < 1 << 31: return struct.pack('<Bi', 4, n)
    return struct.pack('<Bq', 19, n)


def boolean(flag): return b'\x09' if flag else b'\x08'
def wide(text): return b'\x12' + u32(len(text)) + text.encode('utf-16-le')
def identifier(text): return b'\x07' + u8(len(text)) + text.encode('ascii')
def binary(data): return b'\x0a' + u32(len(data)) + data
def items(*values): return b'\x01' + b''.join(values) + b'\x00'


def block(data): return items(data)  # plain bytes between the marks of a list


def string(text):
    """The shorter of UTF-8 and UTF-16."""
    data = text.encode()
    if len(data) >= 2 * len(text): return wide(text)
    if not text.isascii(): return b'\x14' + u32(len(data)) + data
    return b'\x06' + u8(len(data)) + data if len(data) < 256 else b'\x0c' + u32(len(data)) + data


def parts(*messages):
    """A reply of several messages: (number, error, body) each."""
    return b''.join(u32(number) + u32(12 + len(body)) + u32(error) + body
                    for number, error, body in messages)


# Messages.

REQUEST, REPLY, POST = 1, 2, 3
CONNECT, CONNECT_REPLY, ATTACH = 10, 11, 12
LOGIN, LOGIN_REPLY, LOGOUT = 20, 21, 22
CALLBACK, CALLBACK_REPLY = 30, 31
HEARTBEAT, REFUSAL = 254, 255
MULTIPART = 255  # the number of a reply of several parts

Message = namedtuple('Message', 'transport session version priority number error kind text body')


class Connection:
    def __init__(self, port):
        self.socket = socket.create_connection(('127.0.0.1', port), timeout=20)

    def is_closed(self):
        try:
            return not self.socket.recv(1)
        except ConnectionResetError:
            return True

    def send(self, kind, number=0, body=b'', transport=0, session=0, version=2, priority=0):
        self.socket.sendall(struct.pack('<IIBBBBIIIHBBI', transport, session, version, priority, 0, 0,
                                        number, 32 + len(body), 0, 0, kind, 0, 0) + body)

    def receive(self):
        (transport, session, version, priority, flags, reserved, number, length, parts_sent, error, kind,
         packing, unpacked) = struct.unpack('<IIBBBBIIIHBBI', self.read(32))
        assert (reserved, parts_sent, packing, unpacked) == (0, 0, 0, 0)
        body = self.read(length - 32)
        text = ''
        if flags:
            count, width = int.from_bytes(body[:4], 'little'), {1: 1, 3: 2}[flags]
            text = body[4:4 + count * width].decode({1: CODE_PAGE, 2: 'utf-16-le'}[width])
            body = body[4 + count * width:]
        return Message(transport, session, version, priority, number, error, kind, text, body)

    def read(self, size):
        data = b''
        while len(data) < size:
            piece = self.socket.recv(size - len(data))
            if not piece: raise EOFError('The server closed the connection.')
            data += piece
        return data

    def exchange(self, kind, *arguments, **fields):
        self.send(kind, *arguments, **fields)
        return self.receive()


def login_block(key, user='', client_version=31100):
    iv = struct.unpack('<II', os.urandom(8))
    user = user.encode('utf-8' if client_version >= 30900 else CODE_PAGE)
    names = (u8(len(user)) + user).ljust(512, b'\0')  # and an empty password
    sealed, code = LoginCipher(key).seal(names + u32(10000) + u32(client_version), iv)
    return sealed + u32(iv[0]) + u32(iv[1]) + code


def discover(port, *texts):
    """The first two answers to these texts, and what else there is."""
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as listener:
        listener.bind(('127.0.0.1', port + 1))
        for text in texts: listener.sendto(text, ('127.0.0.1', port))
        listener.settimeout(20)
        answers = [listener.recv(420), listener.recv(420)]
        listener.settimeout(0.2)
        try:
            return answers + [listener.recv(420)]
        except TimeoutError:
            return answers
