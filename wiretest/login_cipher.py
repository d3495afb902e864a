"""The cipher of the login, in its plainest form: Blowfish, chained, under a key stream of RC4."""

WORD = 0xFFFFFFFF


def digits_of_pi(words):
    """The fraction of pi in words of 32 bits: what Blowfish's tables hold before they have a key."""
    bits = 32 * words + 64  # the last ones are lost to rounding

    def arctan_of_inverse(x):
        power = (1 << bits) // x
        total, divisor, sign = 0, 1, 1
        while power:
            total += sign * (power // divisor)
            power //= x * x
            divisor, sign = divisor + 2, -sign
        return total

    pi = 16 * arctan_of_inverse(5) - 4 * arctan_of_inverse(239)
    return [pi >> (bits - 32 * (i + 1)) & WORD for i in range(words)]


class KeyStream:
    """RC4, which can be started anew under the same key."""

    def __init__(self, key):
        self.keyed = self.mix(list(range(256)), key)

    @staticmethod
    def mix(state, key):
        j = 0
        for i in range(256):
            j = (j + state[i] + key[i % len(key)]) & 255
            state[i], state[j] = state[j], state[i]
        return state

    def restart(self, code):
        self.state, self.i, self.j = self.mix(list(self.keyed), code), 0, 0

    def word(self):
        word = 0
        for shift in (0, 8, 16, 24):
            state = self.state
            self.i = (self.i + 1) & 255
            self.j = (self.j + state[self.i]) & 255
            state[self.i], state[self.j] = state[self.j], state[self.i]
            word |= state[(state[self.i] + state[self.j]) & 255] << shift
        return word


class LoginCipher:
    def __init__(self, key):
        self.stream = KeyStream(key)
        table = digits_of_pi(18 + 4 * 256)
        self.p = [word ^ int.from_bytes(bytes(key[(4 * i + k) % len(key)] for k in range(4)), 'little')
                  for i, word in enumerate(table[:18])]
        self.s = [table[18 + 256 * i:18 + 256 * (i + 1)] for i in range(4)]
        block = 0, 0
        for words in [self.p] + self.s:
            for i in range(0, len(words), 2):
                block = words[i], words[i + 1] = self.encrypt(*block)

    def encrypt(self, left, right):
        a, b, c, d = self.s
        for i in range(16):
            left ^= self.p[i]
            right ^= ((a[left & 255] + b[left >> 8 & 255] ^ c[left >> 16 & 255]) + d[left >> 24]) & WORD
            left, right = right, left
        return right ^ self.p[17], left ^ self.p[16]

    def seal(self, data, iv):
        """The encrypted data, and the code that proves who encrypted it."""
        code = b''
        for i in range(32):
            left, right = self.encrypt(iv[0], i)
            code += pair(left, right ^ iv[1])
        self.stream.restart(code)
        mask = self.stream.word()
        self.stream.word()

        last, check, sealed = iv, (0, 0), b''
        for i in range(0, len(data), 8):
            block = [int.from_bytes(data[k:k + 4], 'little') for k in (i, i + 4)]
            check = check[0] ^ block[0], check[1] ^ block[1]
            left, right = self.encrypt(block[0] ^ last[0], block[1] ^ last[1])
            last = left ^ self.stream.word(), right ^ self.stream.word()
            sealed += pair(*last)
        left, right = self.encrypt(check[0] ^ self.stream.word(), check[1] ^ self.stream.word())
        return sealed, pair(left ^ mask, right ^ mask)


def pair(left, right):
    return left.to_bytes(4, 'little') + right.to_bytes(4, 'little')
