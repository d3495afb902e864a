#pragma once

namespace nx {

// Whether the calling thread's stack has room for one more level of something that nests as deeply
// as a user likes: routines that call each other, views of views. A level may take 2 MB, or half of
// a stack that is smaller than twice that.
[[nodiscard]] bool HasStackRoom();

}  // namespace nx
