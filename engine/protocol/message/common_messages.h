#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/protocol/message/fields.h"

// The messages that every kind of object has.

namespace nx::message {

using enum ObjectKind;
using enum Fields::Next;

struct OptionClear {
  static constexpr Form kForms[] = {{0x1F3, "SessionOptionClear", kSession, kTagged},
                                    {0x2F3, "DatabaseOptionClear", kDatabase, kTagged},
                                    {0x3F3, "CursorOptionClear", kCursor, kTagged},
                                    {0x4F3, "StatementOptionClear", kStatement, kTagged},
                                    {0x5F3, "TaskOptionClear", kTaskInfo, kTagged},
                                    {0x9F3, "TransContextOptionClear", kTransContext, kTagged}};
  std::string_view name{};

  void Request(Fields& f) {
    f.Target();
    f.Text("Name", name);
  }
};

struct OptionSet {
  static constexpr Form kForms[] = {{0x1F4, "SessionOptionSet", kSession, kTagged},
                                    {0x2F4, "DatabaseOptionSet", kDatabase, kTagged},
                                    {0x3F4, "CursorOptionSet", kCursor, kTagged},
                                    {0x4F4, "StatementOptionSet", kStatement, kTagged},
                                    {0x5F4, "TaskOptionSet", kTaskInfo, kTagged},
                                    {0x9F4, "TransContextOptionSet", kTransContext, kTagged}};
  std::string_view name{}, value{};

  void Request(Fields& f) {
    f.Target();
    f.Text("Name", name);
    f.Text("Value", value);
  }
};

// What the two messages that ask for an option share.
struct OptionRead {
  std::string_view name{};
  std::string value{};

  void Request(Fields& f) {
    f.Target();
    f.Text("Name", name);
  }
  void Reply(Fields& f) {
    if (!f.Failed()) f.Text("", value);
  }
};
struct OptionGet : OptionRead {
  static constexpr Form kForms[] = {
      {0x1F5, "SessionOptionGet", kSession, kTagged, kTagged},
      {0x2F5, "DatabaseOptionGet", kDatabase, kTagged, kTagged},
      {0x3F5, "CursorOptionGet", kCursor, kTagged, kTagged},
      {0x4F5, "StatementOptionGet", kStatement, kTagged, kTagged},
      {0x5F5, "TaskOptionGet", kTaskInfo, kTagged, kTagged},
      {0x9F5, "TransContextOptionGet", kTransContext, kTagged, kTagged}};
};
struct OptionGetEffective : OptionRead {
  static constexpr Form kForms[] = {
      {0x1F6, "SessionOptionGetEffective", kSession, kTagged, kTagged},
      {0x2F6, "DatabaseOptionGetEffective", kDatabase, kTagged, kTagged},
      {0x3F6, "CursorOptionGetEffective", kCursor, kTagged, kTagged},
      {0x4F6, "StatementOptionGetEffective", kStatement, kTagged, kTagged},
      {0x5F6, "TaskOptionGetEffective", kTaskInfo, kTagged, kTagged},
      {0x9F6, "TransContextOptionGetEffective", kTransContext, kTagged, kTagged}};
};

struct OptionsRead {
  std::vector<std::string> list{};

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) {
    if (!f.Failed()) f.AnsiStrings(list);
  }
};
struct OptionList : OptionsRead {
  static constexpr Form kForms[] = {
      {0x1F7, "SessionOptionList", kSession, kTagged, kTagged},
      {0x2F7, "DatabaseOptionList", kDatabase, kTagged, kTagged},
      {0x3F7, "CursorOptionList", kCursor, kTagged, kTagged},
      {0x4F7, "StatementOptionList", kStatement, kTagged, kTagged},
      {0x5F7, "TaskOptionList", kTaskInfo, kTagged, kTagged},
      {0x9F7, "TransContextOptionList", kTransContext, kTagged, kTagged}};
};
struct OptionListEffective : OptionsRead {
  static constexpr Form kForms[] = {
      {0x1F8, "SessionOptionListEffective", kSession, kTagged, kTagged},
      {0x2F8, "DatabaseOptionListEffective", kDatabase, kTagged, kTagged},
      {0x3F8, "CursorOptionListEffective", kCursor, kTagged, kTagged},
      {0x4F8, "StatementOptionListEffective", kStatement, kTagged, kTagged},
      {0x5F8, "TaskOptionListEffective", kTaskInfo, kTagged, kTagged},
      {0x9F8, "TransContextOptionListEffective", kTransContext, kTagged, kTagged}};
};

struct SetTimeout {
  static constexpr Form kForms[] = {{0x1F0, "SessionSetTimeout", kSession, kPacked},
                                    {0x2F0, "DatabaseSetTimeout", kDatabase, kPacked},
                                    {0x3F0, "CursorSetTimeout", kCursor, kPacked},
                                    {0x4F0, "StatementSetTimeout", kStatement, kPacked},
                                    {0x9F0, "TransContextSetTimeout", kTransContext, kPacked}};
  uint32_t timeout = 0;

  void Request(Fields& f) {
    f.Target();
    f.Number("Timeout", timeout);
  }
};

// A session is closed by its transport.
struct Close {
  static constexpr Form kForms[] = {{0x2FF, "DatabaseClose", kDatabase, kPacked},
                                    {0x21FF, "DatabaseCloseV1", kDatabase, kPacked},
                                    {0x3FF, "CursorClose", kCursor, kPacked},
                                    {0x4FF, "StatementClose", kStatement, kPacked},
                                    {0x5FF, "TaskClose", kTaskInfo, kPacked},
                                    {0x9FF, "TransContextClose", kTransContext, kPacked}};
  void Request(Fields& f) { f.Target(); }
};

}  // namespace nx::message
