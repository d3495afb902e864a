#pragma once

#include <string_view>

#include "engine/base/stream/stream.h"
#include "engine/interface/engine_types.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/message/enumerations.h"

// SQL statements. What a step writes into its stream is sent as it is, also after a failure.

namespace nx::message {

// The values that a client gives for the parameters of a statement.
struct Parameters {
  // What the client can do with them. The number travels before them.
  enum Version : int32_t {
    kAllInput = 1,  // says nothing about the kinds of parameters, so all are input
    kWithKinds,
    kReadBack,  // also wants their new values in the reply to a direct statement
  };
  TnxSqlParamList list{};
  int32_t version = kAllInput;

  [[nodiscard]] bool ReadBack() const { return !list.empty() && version >= kReadBack; }
  void Walk(Fields& f);
};

struct StatementAlloc {
  static constexpr Form kForms[] = {{0x241, "DatabaseStatementAlloc", kDatabase, kPacked}};
  uint32_t timeout = 0;
  Handle statement = 0;

  void Request(Fields& f) {
    f.Target();
    f.Number("Timeout", timeout);
  }
  void Reply(Fields& f) { f.Id("StmtID", statement); }
};

// All steps of a statement that runs once.
struct StatementExecDirect {
  static constexpr Form kForms[] = {{0x242, "DatabaseStatementExecDirect", kDatabase, kTagged}};
  uint32_t timeout = 0;
  TnxStatementType type = TnxStatementType::stQuery;
  std::string_view text{};
  Parameters parameters{};
  TnxOpenMode open_mode{};
  bool begun = false;  // false where there is no such database
  TnxStatementExecDirectPhase phase{};
  TnxMemoryStream prepared{}, set{}, executed{}, got{};  // what each step has written

  void Request(Fields& f) {
    f.Target();
    f.Number("", timeout);
    if (f.Has(kNumber)) f.Choice("", type, kStatementTypes);
    f.SqlText("QueryText", text);
    parameters.Walk(f);
    f.Choice("", open_mode, kOpenModes);
  }
  void Reply(Fields& f) {
    using enum TnxStatementExecDirectPhase;
    begun = f.Has(kAnything, begun);
    if (!begun) return;
    f.Choice("", phase, kPhases);
    if (phase >= sedPrepare) f.LengthAndBytes(prepared);
    if (phase >= sedSetParams) f.LengthAndBytes(set);
    if (phase >= sedExec) f.LengthAndBytes(executed);
    if (phase >= sedGetParams && parameters.ReadBack()) f.LengthAndBytes(got);
  }
};

struct Prepare {
  static constexpr Form kForms[] = {{0x401, "StatementPrepare", kStatement, kTagged}};
  TnxStatementType type = TnxStatementType::stQuery;
  std::string_view text{};
  TnxMemoryStream output{};

  void Request(Fields& f) {
    f.Target();
    if (f.Has(kNumber)) f.Choice("", type, kStatementTypes);
    f.SqlText("QueryText", text);
  }
  void Reply(Fields& f) { f.Rest(output); }
};

struct SetParams {
  static constexpr Form kForms[] = {{0x403, "StatementSetParams", kStatement, kTagged}};
  Parameters parameters{};
  TnxMemoryStream output{};

  void Request(Fields& f) {
    f.Target();
    parameters.Walk(f);
  }
  void Reply(Fields& f) { f.Rest(output); }
};

struct Exec {
  static constexpr Form kForms[] = {{0x402, "StatementExec", kStatement, kPacked}};
  TnxOpenMode open_mode{};
  TnxMemoryStream output{};

  void Request(Fields& f) {
    f.Target();
    f.Choice("OpenMode", open_mode, kOpenModes);
  }
  void Reply(Fields& f) { f.Rest(output); }
};

struct GetParams {
  static constexpr Form kForms[] = {{0x404, "StatementGetParams", kStatement, kTagged, kTagged}};
  TnxSqlParamList params{};  // the reply gives types and values of these parameters
  TnxMemoryStream output{};  // only after a failure

  void Request(Fields& f);
  void Reply(Fields& f);
};

}  // namespace nx::message
