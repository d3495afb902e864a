/*
 * Lays out the requests that start, end and query transactions. Each message has two forms, one
 * for a database and one for a transaction context, and a single list of fields serves both, with
 * the target first. The same functions write and read, so a change to their calls changes both
 * directions at once.
 */
#pragma once

#include <vector>

#include "engine/protocol/message/common_messages.h"

// The transactions of a database, and of a transaction context.

namespace nx::message {

struct TransactionStart {
  static constexpr Form kForms[] = {
      {0x201, "DatabaseTransactionStart", kDatabase, kPacked},
      {0x901, "TransContextTransactionStart", kTransContext, kPacked}};
  bool fail_safe = false, snapshot = false;

  void Request(Fields& f) {
    f.Target();
    f.Flag("FailSafe", fail_safe);
    f.Flag("Snapshot", snapshot);
  }
};

struct TransactionStartWith {
  static constexpr Form kForms[] = {
      {0x202, "DatabaseTransactionStartWith", kDatabase, kTagged},
      {0x902, "TransContextTransactionStartWith", kTransContext, kTagged}};
  bool fail_safe = false, snapshot = false;
  std::vector<Handle> cursors{};

  void Request(Fields& f) {
    f.Target();
    f.Flag("FailSafe", fail_safe);
    f.Flag("Snapshot", snapshot);
    // Length is given the size for writing; the count it returns drives the loop in both
    // directions.
    const size_t count = f.Length("", cursors.size());
    // Reading appends one handle for each id and fills it through the returned reference before
    // the next append can move the elements. The vector must be empty before reading, or the ids
    // land behind the old ones while count covers just the new ones.
    for (size_t i = 0; i < count; ++i) f.Id("", f.Reading() ? cursors.emplace_back() : cursors[i]);
  }
};

struct TransactionCommit {
  static constexpr Form kForms[] = {
      {0x203, "DatabaseTransactionCommit", kDatabase, kPacked},
      {0x903, "TransContextTransactionCommit", kTransContext, kPacked}};
  void Request(Fields& f) { f.Target(); }
};

struct TransactionRollback {
  static constexpr Form kForms[] = {
      {0x204, "DatabaseTransactionRollback", kDatabase, kPacked},
      {0x904, "TransContextTransactionRollback", kTransContext, kPacked}};
  void Request(Fields& f) { f.Target(); }
};

struct TransactionCorrupted {
  static constexpr Form kForms[] = {
      {0x205, "DatabaseTransactionCorrupted", kDatabase, kPacked},
      {0x905, "TransContextTransactionCorrupted", kTransContext, kPacked}};
  void Request(Fields& f) { f.Target(); }
};

struct TransactionGetLevel {
  static constexpr Form kForms[] = {
      {0x206, "DatabaseTransactionGetLevel", kDatabase, kPacked},
      {0x906, "TransContextTransactionGetLevel", kTransContext, kPacked}};
  int32_t level = 0;

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) { f.Number("TransLvl", level); }
};

}  // namespace nx::message
