#pragma once

#include "engine/storage/file/encryption_engine.h"

namespace nx {

// The encryption engine "nx1xDefault". Each file has a random key of its own, which its header
// holds enciphered under the password, or under a built-in key where there is none. So a new
// password changes no other block. The two differ in their built-in keys, which are settings of the
// process. Files of format 1 have no area, and no other key than the built-in one.
//
//   area in the header    0  16  salt; with the password behind it, the key of the next three
//                        16   8  vector
//                        24  16  the file's key, enciphered
//                        40   8  check value
//   a block of N bytes    0      N - 16 bytes, enciphered
//                    N - 16   8  vector, new with each write
//                    N -  8   8  check value
extern const TnxBaseEncryptionEngine::Class kUserBlowfishRC4Engine;
extern const TnxBaseEncryptionEngine::Class kServerBlowfishRC4Engine;

}  // namespace nx
