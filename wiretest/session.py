"""A client's session, whose every answer is compared with what it should be."""

from wire import *

faults = []


def expect(what, actual, expected):
    if actual != expected:
        faults.append(what)
        print(f'{what}\n  answers {actual}\n  in place of {expected}')


def tagged(object_id):
    """The ID of an object, which has 4 bytes in bodies of a fixed form, as a value with a tag."""
    return integer(int.from_bytes(object_id, 'little', signed=True))


def take_id(data):
    """The reverse of tagged, and what follows the ID."""
    size = {2: 2, 3: 3, 4: 5}[data[0]]
    return i32(int.from_bytes(data[1:size], 'little', signed=True)), data[size:]


class Session:
    asked = set()  # the numbers of all messages, of all sessions

    def __init__(self, port, key, user='', client_version=31100, header=2):
        self.connection, self.header = Connection(port), header
        self.transport = self.connection.exchange(CONNECT, 0, u32(0), version=header).transport
        reply = self.connection.exchange(LOGIN, 1, login_block(key, user, client_version),
                                         self.transport, version=header)
        self.id = reply.session
        expect('A login', reply, Message(self.transport, self.id, header, 0, 1, 0, LOGIN_REPLY, '',
                                         u32(self.id) + u32(31100)))

    def exchange(self, number, body=b''):
        self.asked.add(number)
        reply = self.connection.exchange(REQUEST, number, body, self.transport, self.id, self.header, 1)
        expect(f'The header of {number:#x}', reply[:4] + (reply.kind,),
               (self.transport, self.id, self.header, 1, REPLY))
        return reply

    def ask(self, number, body=b'', expected=b'', error=0):
        reply = self.exchange(number, body)
        expect(f'{number:#x}', (reply.number, reply.error, reply.body), (number, error, expected))

    def ask_parts(self, number, body, *expected):
        reply = self.exchange(number, body)
        expect(f'{number:#x}', (reply.number, reply.error, reply.body), (MULTIPART, 0, parts(*expected)))

    def get(self, number, body=b'', length=None):
        """For answers that nobody knows before, such as the ID of what was opened."""
        reply = self.exchange(number, body)
        if (reply.number, reply.error) != (number, 0) or length not in (None, len(reply.body)):
            raise RuntimeError(f'Nothing can follow, as {number:#x} answers {reply}')
        return reply.body
