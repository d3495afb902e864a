#include "engine/dictionary/descriptor/item_list.h"

namespace nx {

ItemReference::ItemReference(ItemReferences* list, Refuse refuse, int32_t number)
    : list_(list), refuse_(refuse), number_(number) {
  if (list_ != nullptr) list_->references_.push_back(this);
}

ItemReference::~ItemReference() {
  if (list_ != nullptr) EraseLast(list_->references_, this);
}

ItemReferences::~ItemReferences() {
  for (ItemReference* reference : references_) reference->list_ = nullptr;
}

void ItemReferences::AskToRemove(int32_t number, std::string_view name) const {
  for (const ItemReference* reference : references_) {
    if (reference->number_ == number && reference->refuse_ != nullptr)
      reference->refuse_(number, name);
  }
}

int32_t ItemReferences::LastNeeded(int32_t count) const {
  int32_t last = -1;
  for (const ItemReference* reference : references_) {
    if (reference->refuse_ != nullptr && reference->number_ < count)
      last = std::max(last, reference->number_);
  }
  return last;
}

void ItemReferences::TellCleared() {
  for (ItemReference* reference : references_)
    reference->number_ = std::min(reference->number_, -1);
}

void ItemReferences::TellMoved(int32_t from, int32_t to) {
  for (ItemReference* reference : references_) {
    int32_t& number = reference->number_;
    if (number < 0) continue;
    if (number == from) {
      number = to;
    } else if (from >= 0 && from < number && (to < 0 || to >= number)) {
      --number;
    } else if ((from < 0 || from > number) && to >= 0 && to <= number) {
      ++number;
    }
  }
}

}  // namespace nx
