#include "engine/server/folder/table_files.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <optional>
#include <tuple>

#include "engine/base/guid.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/interface/names.h"
#include "engine/storage/disk/file_system.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/journal/journal_format.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

constexpr std::string_view kPassing = " Building_";
constexpr std::string_view kPlan = "n$r";
constexpr size_t kLongestPlan = 64 << 10;
constexpr size_t kLongestFileName = 255;

FileSystem& Disk() { return FileSystem::Instance(); }

// Empty when the file has another extension.
std::string_view StemOf(std::string_view file, std::string_view extension) {
  if (file.size() <= extension.size() + 1) return {};
  const size_t dot = file.size() - extension.size() - 1;
  const bool fits = file[dot] == '.' && EqualIgnoringAsciiCase(file.substr(dot + 1), extension);
  return fits ? file.substr(0, dot) : std::string_view();
}

bool Contains(const TableFiles::Extensions& extensions, std::string_view extension) {
  return std::ranges::any_of(
      extensions, [&](std::string_view other) { return EqualIgnoringAsciiCase(other, extension); });
}

// True for an extension that marks table files, plans or journals.
bool IsReserved(std::string_view extension, std::string_view of_tables) {
  const std::string file = fmt::format("table.{}", extension);
  return std::ranges::any_of(
      std::array{of_tables, kPlan, journal_format::kExtension.substr(1)},
      [&](std::string_view reserved) { return !StemOf(file, reserved).empty(); });
}

bool IsTableFile(const std::string& path) {
  std::array<std::byte, sizeof(uint32_t)> start{};
  Disk().Open(path, {})->ReadAt(0, start);
  const auto signature = Load<uint32_t>(start.data());
  return signature == table_header::kFormat1 || signature == table_header::kFormat2;
}

[[noreturn]] void RaiseAbout(const std::string& path, ErrorCode code) {
  throw EnxServerException(code, fmt::format("{} [{}]", kStandardMessageMark, path));
}

// A file of a table may have several dots.
bool IsValidExtension(std::string_view extension) {
  std::string letters(extension);
  std::erase(letters, '.');
  return nxIsValidNamePart(letters);
}

}  // namespace

struct TableFiles::Plan {
  std::string built;
  std::vector<std::string> steps{};  // "+" or "-", and the extension

  [[nodiscard]] std::string Text() const {
    std::string text = built + '\n';
    for (const std::string& step : steps) text += step + '\n';
    return text;
  }
  // Reads a plan. Returns nothing for a damaged text, and for names that lead out of the folder.
  static std::optional<Plan> From(std::string_view text) {
    Plan plan;
    std::string_view line;
    std::tie(line, text) = SplitAtFirst(text, '\n');
    plan.built = line;
    if (!nxIsValidNamePart(line)) return std::nullopt;
    while (!text.empty()) {
      std::tie(line, text) = SplitAtFirst(text, '\n');
      if (!IsValidExtension(line.substr(std::min<size_t>(line.size(), 1)))) return std::nullopt;
      plan.steps.emplace_back(line);
    }
    return plan;
  }
};

auto TableFiles::ExtensionsOf(const TnxDataDictionary* dictionary) const -> Extensions {
  Extensions extensions = {extension_};
  for (int32_t i = 1; dictionary != nullptr && i < dictionary->FilesDescriptor().FileCount(); ++i) {
    extensions.emplace_back(dictionary->FilesDescriptor().FileDescriptor(i).Name());
    if (IsReserved(extensions.back(), extension_))
      throw EnxServerException(ErrorCode::kInvalidFileExtension);
  }
  return extensions;
}

std::string TableFiles::Path(std::string_view table, std::string_view extension) const {
  return JoinPath(folder_.Folder(), fmt::format("{}.{}", table, extension));
}

std::string TableFiles::Settled(std::string_view table, std::string_view extension) {
  std::string path = Path(table, extension);
  folder_.Settle(path);
  return path;
}

std::string TableFiles::MainPath(std::string_view table) const { return Path(table, extension_); }

std::string_view TableFiles::WithoutExtension(std::string_view table) const {
  const std::string_view stem = StemOf(table, extension_);
  return stem.empty() ? table : stem;
}

bool TableFiles::Exists(std::string_view table) const {
  return nxIsValidNamePart(table) && table.size() + 1 + extension_.size() <= kLongestFileName &&
         Disk().FindName(MainPath(table)).has_value();
}

TnxStrings TableFiles::List() const {
  TnxStrings tables;
  for (const std::string& file : Disk().ListFiles(folder_.Folder()))
    if (const std::string_view stem = StemOf(file, extension_); nxIsValidNamePart(stem))
      tables.emplace_back(stem);
  return tables;
}

void TableFiles::Delete(std::string_view table, const Extensions& extensions) {
  const std::string none = PassingName();
  try {
    if (extensions.size() == 1 || table.starts_with(kPassing)) {
      for (const std::string& extension : extensions)
        Disk().DeleteFileOrRaise(Settled(table, extension));
      return Disk().SyncFolder(folder_.Folder());
    }
    WritePlan(table, extensions, none, {});
    FollowPlan(table);
  } catch (...) {
    LeaveUnfinished(table, none);
    ++failed_syncs_;
    if (!HasPlan(table) && Disk().FindName(MainPath(table))) throw;
    Finish(table);
  }
}

void TableFiles::Rename(std::string_view from, std::string_view to, const Extensions& extensions) {
  if (extensions.size() == 1) return MoveFiles(from, to, extensions);
  for (const std::string& extension : extensions)
    if (Disk().FindName(Path(to, extension)))
      RaiseAbout(Path(to, extension), ErrorCode::kFileRenameFailed);
  try {
    WritePlan(from, {}, to, extensions);
    Disk().SyncFolder(folder_.Folder());
    MoveFiles(from, to, extensions);
    Disk().DeleteFileOrRaise(Path(from, kPlan));
  } catch (...) {
    LeaveUnfinished(from, to);
    IgnoreFailure([&] { Finish(from); });
    throw;
  }
  try {
    Disk().SyncFolder(folder_.Folder());
  } catch (...) {
    ++failed_syncs_;
    FinishOrExplain(to);
  }
}

void TableFiles::MoveFiles(std::string_view from, std::string_view to,
                           const Extensions& extensions) {
  size_t done = 0;
  try {
    for (; done < extensions.size(); ++done)
      Disk().RenameFileOrRaise(Settled(from, extensions[done]), Settled(to, extensions[done]));
    Disk().SyncFolder(folder_.Folder());
  } catch (...) {
    while (done-- > 0) {
      IgnoreFailure([&] {
        Disk().RenameFileOrRaise(Path(to, extensions[done]), Path(from, extensions[done]));
      });
    }
    throw;
  }
}

std::string TableFiles::PassingName() { return std::string(kPassing) + nxGuidToStr(nxNewGuid()); }

void TableFiles::Replace(std::string_view table, const Extensions& old_extensions,
                         std::string_view built, const Extensions& extensions) {
  for (const std::string& extension : extensions) {
    const std::string path = Settled(table, extension);
    if (!Contains(old_extensions, extension) && Disk().FindName(path) && !IsTableFile(path))
      RaiseAbout(path, ErrorCode::kCannotAccessFile);
  }
  const bool in_one_step = extensions.size() == 1 && old_extensions.size() <= 1;
  if (in_one_step) {
    Disk().ReplaceFileOrRaise(Settled(built, extension_), Settled(table, extension_));
  } else {
    // The plan needs the files of the new table until it is done. Under a passing name, no client
    // can delete them.
    const std::string passing = PassingName();
    MoveFiles(built, passing, extensions);
    try {
      WritePlan(table, old_extensions, passing, extensions);
    } catch (...) {
      LeaveUnfinished(table, passing);
      IgnoreFailure([&] {
        if (!HasPlan(table)) Delete(passing, extensions);
      });
      throw;
    }
  }
  try {
    if (in_one_step) return Disk().SyncFolder(folder_.Folder());
    FollowPlan(table);
  } catch (...) {
    if (!in_one_step) LeaveUnfinished(table, built);
    ++failed_syncs_;
    FinishOrExplain(table);
  }
}

// The plan is written, so the change will happen. A failure is thrown only if a second attempt
// fails too.
void TableFiles::FinishOrExplain(std::string_view table) {
  try {
    Finish(table);
  } catch (const EnxBaseException& error) {
    throw EnxServerException(
        error.Code(), fmt::format("{} Table {} has been replaced, but a power cut may undo that.",
                                  error.ProcessedErrorString(), table));
  }
}

bool TableFiles::HasPlan(std::string_view table) const {
  return Disk().FindName(Path(table, kPlan)).has_value();
}

void TableFiles::WritePlan(std::string_view table, const Extensions& old_extensions,
                           std::string_view built, const Extensions& extensions) {
  Plan plan{std::string(built)};
  for (const std::string& extension : extensions) plan.steps.push_back('+' + extension);
  for (const std::string& extension : old_extensions)
    if (!Contains(extensions, extension)) plan.steps.push_back('-' + extension);
  const std::string text = plan.Text();
  const std::optional<Plan> read = Plan::From(text);
  if (!read || read->steps != plan.steps || text.size() > kLongestPlan)
    throw EnxServerException(ErrorCode::kInvalidFileExtension);
  const std::string draft = Path(PassingName(), "n$t");
  const auto file = Disk().Open(draft, {.create = true});
  file->WriteAt(0, std::as_bytes(std::span(text)));
  file->Sync();
  file->Close();
  Disk().RenameFileOrRaise(draft, Path(table, kPlan));
}

auto TableFiles::ReadPlan(std::string_view table) const -> Plan {
  const std::string path = Path(table, kPlan);
  std::string text(kLongestPlan, '\0');
  text.resize(Disk().Open(path, {})->ReadAt(0, std::as_writable_bytes(std::span(text))));
  std::optional<Plan> plan = Plan::From(text);
  if (!plan) RaiseAbout(path, ErrorCode::kCorruptFile);
  return *std::move(plan);
}

// Can be repeated after an interruption: steps that were already made are left out.
void TableFiles::FollowPlan(std::string_view table) {
  const Plan plan = ReadPlan(table);
  Disk().SyncFolder(folder_.Folder());
  // Where a renaming is taken back, a file that hasn't moved is the table's own.
  const bool replaces = plan.built.starts_with(kPassing);
  for (const std::string_view step : plan.steps) {
    const std::string from = Path(plan.built, step.substr(1));
    const std::string to = Settled(table, step.substr(1));
    if (step.starts_with('+') && Disk().FindName(from) && (replaces || !Disk().FindName(to)))
      Disk().ReplaceFileOrRaise(from, to);
    if (step.starts_with('-') && Disk().FindName(to)) Disk().DeleteFileOrRaise(to);
  }
  Disk().SyncFolder(folder_.Folder());
  Disk().DeleteFileOrRaise(Path(table, kPlan));
  Disk().SyncFolder(folder_.Folder());
}

void TableFiles::LeaveUnfinished(std::string_view table, std::string_view built) {
  const std::lock_guard lock(mutex_);
  unfinished_.emplace(table, built);
  had_failure_ = true;
}

void TableFiles::Finish(std::string_view table) {
  if (had_failure_) {
    const std::lock_guard lock(mutex_);
    std::erase_if(unfinished_, [&](const auto& move) {
      const auto& [moved, built] = move;
      if (!EqualIgnoringAsciiCase(moved, table) && !EqualIgnoringAsciiCase(built, table))
        return false;
      if (HasPlan(moved)) FollowPlan(moved);
      return true;
    });
  }
  // A replacement that wasn't synced could be undone by a power cut, and with it all later commits.
  // So it is made durable before the table is used.
  if (const uint32_t failures = failed_syncs_; failures != mended_syncs_) {
    Disk().SyncFolder(folder_.Folder());
    mended_syncs_ = failures;
  }
}

void TableFiles::CheckNothingToRecover() const {
  for (const std::string& file : Disk().ListFiles(folder_.Folder())) {
    if (StemOf(file, kPlan).empty()) continue;
    throw EnxServerException(
        ErrorCode::kCannotAccessFile,
        fmt::format("The change of a table has to be finished [{}], but its folder can't be "
                    "written. Open the folder once with the right to write",
                    JoinPath(folder_.Folder(), file)));
  }
}

void TableFiles::Recover() {
  bool knows_rubbish = true;
  for (const std::string& file : Disk().ListFiles(folder_.Folder())) {
    const std::string_view table = StemOf(file, kPlan);
    if (table.empty()) continue;
    std::string built;
    try {
      built = ReadPlan(table).built;
      FollowPlan(table);
    } catch (const EnxBaseException& failure) {
      // A plan that can't be read may concern any table, so the folder can't be opened. A damaged
      // plan concerns only its own table.
      if (built.empty() && failure.Code() != ErrorCode::kCorruptFile) throw;
      LeaveUnfinished(table, built);
      knows_rubbish = false;
    }
  }
  if (!knows_rubbish) return;
  // All plans were followed, so no file with a passing name is needed any more.
  for (const std::string& file : Disk().ListFiles(folder_.Folder())) {
    if (file.starts_with(kPassing))
      IgnoreFailure([&] { Disk().DeleteFileOrRaise(JoinPath(folder_.Folder(), file)); });
  }
}

}  // namespace nx
