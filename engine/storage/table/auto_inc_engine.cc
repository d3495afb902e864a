#include "engine/storage/table/auto_inc_engine.h"

namespace nx {

void TnxSimpleAutoIncEngine::CheckValidDescriptor(const TnxBaseAutoIncDescriptor& descriptor) {
  CheckDefaultEngine("autoinc", descriptor.AutoIncEngine());
}

TnxSimpleAutoIncEngine::TnxSimpleAutoIncEngine(const TnxBaseAutoIncDescriptor& descriptor,
                                               BlockAccessList files,
                                               TnxBaseTransaction* transaction)
    : TnxBaseSubEngine(descriptor.ID(), FileAt(files, descriptor.FileNumber()).TableVersion()),
      file_(FileAt(files, descriptor.FileNumber())) {
  constexpr uint8_t kSectionSize = 4;
  if (const auto* advanced = dynamic_cast<const TnxAdvAutoIncDescriptor*>(&descriptor)) {
    initial_value_ = advanced->InitialValue();
    step_ = advanced->Step();
  }
  header_section_ = OpenHeaderSection(file_, transaction, descriptor.HeaderSection(), kSectionSize);
  if (transaction != nullptr) SetAutoIncValue(*transaction, initial_value_ - step_);
}

// A new table's counter stands one step before the initial value, and where that is below 0 it has
// wrapped round to a value without a successor: then counting begins one step behind the initial
// value.
uint32_t TnxSimpleAutoIncEngine::NextAutoIncValue(TnxBaseTransaction& transaction) {
  uint32_t value = ReadAutoIncValue(&transaction);
  if (value > UINT32_MAX - step_) {
    if (value != initial_value_ - step_)
      throw EnxServerException(ErrorCode::kMaximumCheckFailed,
                               "Maximum AutoInc value has been reached");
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
