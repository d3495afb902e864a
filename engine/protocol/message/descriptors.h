#pragma once

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/dictionary/descriptor/mapper_descriptor.h"
#include "engine/dictionary/filter/filter_descriptor.h"
#include "engine/protocol/message/fields.h"

// Descriptors travel in their stored form, written for the peer's version.

namespace nx::message {

void Carry(Fields& fields, Carried<TnxDataDictionary>& dictionary);
void Carry(Fields& fields, Carried<TnxIndexDescriptor>& index);
void Carry(Fields& fields, Carried<TnxTableMapperDescriptor>& mapper);
void Carry(Fields& fields, Carried<TnxBaseFilterDescriptor>& filter);
// The older form of a table mapper, which only clients send: a list of texts "target=source". A
// target field without a source gets no value.
void CarryMappings(Fields& fields, Carried<TnxTableMapperDescriptor>& mapper);

}  // namespace nx::message
