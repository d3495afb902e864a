/*
 * Keeps an automatic counter as four bytes in a header section of a table's file, and reads and
 * changes it through the caller's transaction. The stored number is the last one given out, so the
 * next is one step further. `CreateEngine` has to add the section before `OpenEngine` can find it,
 * and then sets the counter to its start.
 */
#include "engine/storage/table/auto_inc_engine.h"

namespace nx {
namespace {

constexpr uint8_t kSectionSize = sizeof(uint32_t);

}  // namespace

void TnxSimpleAutoIncEngine::CheckValidDescriptor(const TnxBaseAutoIncDescriptor& descriptor) {
  CheckDefaultEngine("autoinc", descriptor.AutoIncEngine());
}

std::unique_ptr<TnxSimpleAutoIncEngine> TnxSimpleAutoIncEngine::CreateEngine(
    const TnxBaseAutoIncDescriptor& descriptor, BlockAccessList files,
    TnxBaseTransaction& transaction) {
  FileAt(files, descriptor.FileNumber())
      .AddHeaderSection(transaction, descriptor.HeaderSection(), kSectionSize);
  auto engine = OpenEngine(descriptor, files, &transaction);
  // With initial value 1 and step 1 this stores 0, and the first number given out is 1.
  engine->SetAutoIncValue(transaction, engine->initial_value_ - engine->step_);
  return engine;
}

std::unique_ptr<TnxSimpleAutoIncEngine> TnxSimpleAutoIncEngine::OpenEngine(
    const TnxBaseAutoIncDescriptor& descriptor, BlockAccessList files,
    const TnxBaseTransaction* transaction) {
  TnxBlockAccess& file = FileAt(files, descriptor.FileNumber());
  return std::make_unique<TnxSimpleAutoIncEngine>(
      descriptor, file,
      file.FindHeaderSection(transaction, descriptor.HeaderSection(), kSectionSize));
}

TnxSimpleAutoIncEngine::TnxSimpleAutoIncEngine(const TnxBaseAutoIncDescriptor& descriptor,
                                               TnxBlockAccess& file, uint16_t section)
    : TnxBaseSubEngine(descriptor.ID(), file.TableVersion()),
      file_(file),
      header_section_(section) {
  // With any other descriptor both members keep the values that the class gives them.
  if (const auto* advanced = dynamic_cast<const TnxAdvAutoIncDescriptor*>(&descriptor)) {
    initial_value_ = advanced->InitialValue();
    step_ = advanced->Step();
  }
}

// A new table's counter stands one step before the initial value, and where that is below 0 it has
// wrapped round to a value without a successor: then counting begins one step behind the initial
// value.
uint32_t TnxSimpleAutoIncEngine::NextAutoIncValue(TnxBaseTransaction& transaction) {
  uint32_t value = ReadAutoIncValue(&transaction);
  // Asked before adding, as the sum would wrap round unnoticed. With step 10, 4294967285 is the
  // last value that still has a successor.
  if (value > UINT32_MAX - step_) {
    if (value != initial_value_ - step_)
      throw EnxServerException(ErrorCode::kMaximumCheckFailed,
                               "Maximum AutoInc value has been reached");
    // Initial value 1 and step 5 have stored 4294967292, which is recognised here, and the first
    // number given out is 6.
    value = initial_value_;
  }
  SetAutoIncValue(transaction, value + step_);
  return value + step_;
}

uint32_t TnxSimpleAutoIncEngine::ReadAutoIncValue(const TnxBaseTransaction* transaction) const {
  return Load<uint32_t>(file_.Header(transaction), header_section_);
}

void TnxSimpleAutoIncEngine::SetAutoIncValue(TnxBaseTransaction& transaction, uint32_t value) {
  Store<uint32_t>(file_.DirtyHeader(transaction), header_section_, value);
}

}  // namespace nx
