/*
 * Makes filter engines from descriptors and lets them judge buffers. CreateFor finds the engine
 * class by name and calls its creator; the new engine lets everything pass until ActivateFilter
 * runs Prepare, where a filter gets ready for the fields of its source. A hub holds several
 * engines, hands calls on to them and combines their answers. Removal works through the pointer
 * that owns the engine, since it destroys or replaces what stands there.
 */
#include "engine/dictionary/filter/filter_engine.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/locale/code_page.h"

namespace nx {

ClassRegistry<TnxBaseFilterEngine::Class>& TnxBaseFilterEngine::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

std::unique_ptr<TnxBaseFilterEngine> TnxBaseFilterEngine::CreateFor(
    const TnxBaseFilterDescriptor& descriptor, const InxFieldsSource& source) {
  // TnxSqlFilterDescriptor has to lead to TnxSqlFilterEngine, so the names of the two classes must
  // be kept in step.
  const std::string name = nxEngineClassName(descriptor.ClassName());
  if (const Class* found = Classes().Find(name)) return found->create(descriptor, source);
  throw EnxBaseException(ErrorCode::kSubEngineNotSupported,
                         fmt::format("Unknown Filter engine: \"{}\"", name));
}

TnxBaseFilterEngine::~TnxBaseFilterEngine() {
  if (id_ != 0) HandleTable::Instance().Remove(id_, this);
}

std::unique_ptr<TnxBaseFilterEngine> TnxBaseFilterEngine::Duplicate(
    const InxFieldsSource& source) const {
  // The way through a descriptor leaves behind what was looked up at the old source. The copy has
  // no ID yet and is inactive, so an active filter is activated again, this time for the new
  // source.
  std::unique_ptr<TnxBaseFilterEngine> copy = CreateFor(*CreateDescriptor(), source);
  if (GetActive()) nxCheckErrorCode(copy->ActivateFilter(0));
  return copy;
}

TnxFilterID TnxBaseFilterEngine::ID() {
  if (id_ == 0) {
    // The handle table only makes sure that the ID is unique. It can't find the filter by the ID.
    const std::shared_ptr<TnxBaseFilterEngine> not_owned(std::shared_ptr<void>(), this);
    // The pointer has an empty owner, so the table doesn't keep the engine alive. The destructor
    // takes the entry out again.
    id_ = HandleTable::Instance().Add(not_owned, this);
  }
  return id_;
}

ErrorCode TnxBaseFilterEngine::ChangeActive(TnxFilterID id, bool active) {
  if (id != 0 && !Owns(id)) return ErrorCode::kInvalidFilterHandle;
  // Prepare comes before the flag is set: if it throws, the filter stays inactive. A filter that
  // is active already isn't prepared again.
  if (active && !active_) Prepare(/*active=*/true);
  active_ = active;
  // A filter that was never active also forgets its fields, since the source may get others.
  if (!active) Prepare(/*active=*/false);
  return ErrorCode::kSuccess;
}

ErrorCode TnxBaseFilterEngine::RemoveFilter(TnxFilterID id,
                                            std::unique_ptr<TnxBaseFilterEngine>& slot) {
  if (!Owns(id)) return ErrorCode::kInvalidFilterHandle;
  // This destroys the engine whose method is running, so no member may be touched afterwards.
  slot.reset();
  return ErrorCode::kSuccess;
}

void TnxBaseFilterEngine::FillExceptionData(InxExceptionDataContainer& container) const {
  container.AddBoolean("Active", GetActive());
}

constexpr TnxBaseFilterEngine::Class TnxCallbackFilterEngine::kClass = {
    "TnxCallbackFilterEngine",
    [](const TnxBaseFilterDescriptor& descriptor,
       const InxFieldsSource& source) -> std::unique_ptr<TnxBaseFilterEngine> {
      // A descriptor of another class makes the cast throw std::bad_cast.
      const auto& filter = dynamic_cast<const TnxCallbackFilterDescriptor&>(descriptor);
      return std::make_unique<TnxCallbackFilterEngine>(filter.Callback(), source);
    }};

bool TnxCallbackFilterEngine::MatchesBuffer(const std::byte* buffer) const {
  // An inactive filter doesn't call the host at all. An empty callback lets everything pass, as
  // calling it would throw.
  return !GetActive() || !callback_ || callback_(buffer);
}

std::unique_ptr<TnxBaseFilterDescriptor> TnxCallbackFilterEngine::CreateDescriptor() const {
  return std::make_unique<TnxCallbackFilterDescriptor>(callback_);
}

constexpr TnxBaseFilterEngine::Class TnxSimpleExpressionFilterEngine::kClass = {
    "TnxSimpleExpressionFilterEngine",
    [](const TnxBaseFilterDescriptor& descriptor,
       const InxFieldsSource& source) -> std::unique_ptr<TnxBaseFilterEngine> {
      return std::make_unique<TnxSimpleExpressionFilterEngine>(
          dynamic_cast<const TnxSimpleExpressionFilterDescriptor&>(descriptor), source);
    }};

// The expression is built from image_ and code_page_, so both must stay declared before
// expression_. A code page of -1 becomes 0 for the lookup, but is kept as -1 for CreateDescriptor.
// A damaged image is refused here, before any activation.
TnxSimpleExpressionFilterEngine::TnxSimpleExpressionFilterEngine(
    const TnxSimpleExpressionFilterDescriptor& descriptor, const InxFieldsSource& source)
    : TnxBaseFilterEngine(source),
      image_(descriptor.Expression().begin(), descriptor.Expression().end()),
      code_page_(descriptor.CodePage()),
      filter_text_(descriptor.FilterText()),
      expression_(image_, CodePage::For(static_cast<uint16_t>(std::max(code_page_, 0)))) {}

void TnxSimpleExpressionFilterEngine::Prepare(bool active) {
  // Nothing is undone on deactivation, because the next activation binds all fields anew.
  if (active) expression_.Bind(FieldsSource());
}

bool TnxSimpleExpressionFilterEngine::MatchesBuffer(const std::byte* buffer) const {
  return !GetActive() || expression_.Passes(buffer);
}

std::unique_ptr<TnxBaseFilterDescriptor> TnxSimpleExpressionFilterEngine::CreateDescriptor() const {
  return std::make_unique<TnxSimpleExpressionFilterDescriptor>(image_, code_page_, filter_text_);
}

void TnxSimpleExpressionFilterEngine::FillExceptionData(
    InxExceptionDataContainer& container) const {
  TnxBaseFilterEngine::FillExceptionData(container);
  if (!filter_text_.empty()) container.AddString("FilterText", filter_text_);
  if (code_page_ >= 0) container.AddInteger("CodePage", code_page_);
}

constexpr TnxBaseFilterEngine::Class TnxFilterEngineHub::kClass = {
    "TnxFilterEngineHub",
    [](const TnxBaseFilterDescriptor& descriptor,
       const InxFieldsSource& source) -> std::unique_ptr<TnxBaseFilterEngine> {
      auto hub = std::make_unique<TnxFilterEngineHub>(source);
      // A hub inside a hub works too, since CreateFor comes back here for it.
      for (const auto& filter : dynamic_cast<const TnxFilterDescriptorHub&>(descriptor).filters)
        hub->AddFilter(CreateFor(*filter, source));
      return hub;
    }};

bool TnxFilterEngineHub::MatchesBuffer(const std::byte* buffer) const {
  // Stops at the first refusal, so later filters aren't asked. An empty hub lets everything pass.
  return std::ranges::all_of(filters_,
                             [&](const auto& filter) { return filter->MatchesBuffer(buffer); });
}

// Each filter is duplicated by itself to keep its own state. The base method would activate the
// whole copy with ID 0, even if just one of two filters was active.
std::unique_ptr<TnxBaseFilterEngine> TnxFilterEngineHub::Duplicate(
    const InxFieldsSource& source) const {
  auto copy = std::make_unique<TnxFilterEngineHub>(source);
  for (const auto& filter : filters_) copy->AddFilter(filter->Duplicate(source));
  return copy;
}

std::unique_ptr<TnxBaseFilterDescriptor> TnxFilterEngineHub::CreateDescriptor() const {
  auto descriptor = std::make_unique<TnxFilterDescriptorHub>();
  for (const auto& filter : filters_) descriptor->filters.push_back(filter->CreateDescriptor());
  return descriptor;
}

// The hub's state is that of its filters; the flag in the base class plays no part.
bool TnxFilterEngineHub::GetActive() const {
  return std::ranges::any_of(filters_, [](const auto& filter) { return filter->GetActive(); });
}
bool TnxFilterEngineHub::IsEvalLocal() const {
  return std::ranges::any_of(filters_, [](const auto& filter) { return filter->IsEvalLocal(); });
}
// Not the negation of IsEvalLocal: with one active and one inactive callback filter both are true,
// and in an empty hub both are false.
bool TnxFilterEngineHub::IsEvalRemote() const {
  return std::ranges::any_of(filters_, [](const auto& filter) { return filter->IsEvalRemote(); });
}

void TnxFilterEngineHub::Disconnect() {
  for (const auto& filter : filters_) filter->Disconnect();
}

void TnxFilterEngineHub::FillExceptionData(InxExceptionDataContainer& container) const {
  for (size_t i = 0; i < filters_.size(); ++i)
    container.AddObject(fmt::format("Filters[{}]", i), *filters_[i]);
}

// ID 0 goes to every filter and succeeds if at least one accepts it, so an empty hub returns
// kInvalidFilterHandle. Another ID ends the search at its owner.
ErrorCode TnxFilterEngineHub::ChangeActive(TnxFilterID id, bool active) {
  ErrorCode result = ErrorCode::kInvalidFilterHandle;
  for (const auto& filter : filters_) {
    const ErrorCode error = active ? filter->ActivateFilter(id) : filter->DeactivateFilter(id);
    if (error != ErrorCode::kSuccess) continue;
    result = ErrorCode::kSuccess;
    if (id != 0) break;
  }
  return result;
}

ErrorCode TnxFilterEngineHub::RemoveFilter(TnxFilterID id,
                                           std::unique_ptr<TnxBaseFilterEngine>& slot) {
  if (Owns(id)) return TnxBaseFilterEngine::RemoveFilter(id, slot);
  // Each filter gets its own place in the vector as the slot. A plain filter leaves null there,
  // which is erased below; an inner hub may leave its last filter, which stays.
  const auto found = std::ranges::find_if(filters_, [&](auto& filter) {
    return filter->RemoveFilter(id, filter) == ErrorCode::kSuccess;
  });
  if (found == filters_.end()) return ErrorCode::kInvalidFilterHandle;
  if (*found == nullptr) filters_.erase(found);
  if (filters_.size() <= 1) {
    std::unique_ptr<TnxBaseFilterEngine> last;
    if (!filters_.empty()) last = std::move(filters_.front());
    // The assignment destroys this hub and its vector, so the remaining filter was moved to a
    // local first. With two filters, removing one puts the other in the hub's place.
    slot = std::move(last);  // the end of this hub
  }
  return ErrorCode::kSuccess;
}

SqlFilterStatementFactory SqlFilterStatementClass = nullptr;

int32_t TnxBaseSqlFilterStatement::FindColumn(std::string_view name) const {
  const int32_t column = source_.GetFieldFromName(name);
  if (column < 0) return -1;
  const bool readable =
      source_.CanReadBlobs() || !IsBlobType(source_.FieldDescriptorAt(column).FieldType());
  return readable ? column : -1;
}

Variant TnxBaseSqlFilterStatement::ColumnValue(const std::byte* buffer, int32_t column) const {
  return buffer == nullptr ? Variant::Null() : source_.FieldByIndexAsVariant(buffer, column);
}

constexpr TnxBaseFilterEngine::Class TnxSqlFilterEngine::kClass = {
    "TnxSqlFilterEngine",
    [](const TnxBaseFilterDescriptor& descriptor,
       const InxFieldsSource& source) -> std::unique_ptr<TnxBaseFilterEngine> {
      const auto& filter = dynamic_cast<const TnxSqlFilterDescriptor&>(descriptor);
      return std::make_unique<TnxSqlFilterEngine>(filter.Expression(), source);
    }};

TnxSqlFilterEngine::TnxSqlFilterEngine(const std::string& expression, const InxFieldsSource& source)
    : TnxBaseFilterEngine(source), expression_(expression) {
  // Parsing here refuses a bad text at creation. The first activation then finds the statement and
  // keeps it.
  Prepare(/*active=*/true);
}

void TnxSqlFilterEngine::Prepare(bool active) {
  if (!active) {
    // The next activation parses the text again, for the fields that the source has by then.
    statement_.reset();
  } else if (statement_ == nullptr) {
    if (SqlFilterStatementClass == nullptr)
      throw EnxBaseException(ErrorCode::kNotSupported,
                             "SQL Filters require SqlFilterStatementClass to be assigned");
    statement_ = SqlFilterStatementClass(FieldsSource(), expression_);
  }
}

bool TnxSqlFilterEngine::MatchesBuffer(const std::byte* buffer) const {
  // Without a buffer there are no values to test, so even an active filter lets it pass.
  if (!GetActive() || buffer == nullptr) return true;
  try {
    return statement_->Evaluate(buffer);
  } catch (const EnxBaseException& e) {
    // Swallowing these errors would turn an unfinished evaluation into a refusal.
    if (StopsOperation(e)) throw;
    return false;
  }
}

std::unique_ptr<TnxBaseFilterDescriptor> TnxSqlFilterEngine::CreateDescriptor() const {
  return std::make_unique<TnxSqlFilterDescriptor>(expression_);
}

void TnxSqlFilterEngine::FillExceptionData(InxExceptionDataContainer& container) const {
  TnxBaseFilterEngine::FillExceptionData(container);
  container.AddString("Expression", expression_);
}

}  // namespace nx
