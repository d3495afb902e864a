/*
 * Checks which clients a descriptor lets in, and that malformed or unsupported descriptors are
 * refused. The table gives each descriptor the expected result for three clients that differ in
 * user and groups.
 */
#include "engine/protocol/pipe/pipe_access.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

TEST(PipeAccess, TheFirstEntryThatConcernsAClientDecides) {
  const PipeClient root{0, {0}};
  const PipeClient teacher{1001, {100, 50}};
  // Shares group 100 with the teacher but isn't in group 50, so rows naming that group tell the
  // two apart.
  const PipeClient pupil{1002, {100}};
  // Reading alone lets nobody in. The last two rows show that order matters: denying group 50
  // works before the entry for everybody and does nothing after it.
  struct {
    std::string descriptor;
    bool root, teacher, pupil;
  } const kRows[] = {
      {"", true, true, true},
      {"D:", false, false, false},
      {"D:(A;;GA;;;WD)", true, true, true},
      {"D:(A;;GR;;;AU)", false, false, false},
      {"D:(A;;GR;;;AU)(A;;FW;;;S-1-22-2-50)", false, true, false},
      {"D:(A;;GRGW;;;SY)(A;;FA;;;S-1-22-1-1002)", true, false, true},
      {"D:(D;;GW;;;S-1-22-2-50)(A;;GA;;;WD)", true, false, true},
      {"D:(A;;GA;;;WD)(D;;GA;;;S-1-22-2-50)", true, true, true},
  };
  for (const auto& row : kRows) {
    const PipeAccess access(row.descriptor);
    EXPECT_EQ(access.Allows(root), row.root) << row.descriptor;
    EXPECT_EQ(access.Allows(teacher), row.teacher) << row.descriptor;
    EXPECT_EQ(access.Allows(pupil), row.pupil) << row.descriptor;
  }
  EXPECT_TRUE(PipeAccess("D:(A;;GA;;;CO)").Allows({geteuid()}));
  // Another user without any groups, so no entry concerns him.
  EXPECT_FALSE(PipeAccess("D:(A;;GA;;;CO)").Allows({geteuid() + 1}));
}

TEST(PipeAccess, RefusesWhatItCannotCheck) {
  // Each text has one flaw, such as flags, a missing field, half a right, an unknown account or
  // something left over after an entry.
  for (const char* descriptor :
       {"x", "D", "O:SYD:(A;;GA;;;WD)", "D:P(A;;GA;;;WD)", "D:(A;;GA;;;WD", "D:(A;;GA;;WD)",
        "D:(A;;GA;;;WD)x", "D:(X;;GA;;;WD)", "D:(A;CI;GA;;;WD)", "D:(A;;;;;WD)", "D:(A;;GAG;;;WD)",
        "D:(A;;GA;;;BU)", "D:(A;;GA;;;)", "D:(A;;GA;;;S-1-22-1-)", "D:(A;;GA;;;S-1-22-1-1x)",
        "D:(A;;GA;;;S-1-22-3-1)", "D:(A;;GA;;;WD;)"})
    EXPECT_EQ(CodeOf([&] { PipeAccess access(descriptor); }), ErrorCode::kOsError) << descriptor;
}

}  // namespace
}  // namespace nx
