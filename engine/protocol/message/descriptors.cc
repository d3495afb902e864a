#include "engine/protocol/message/descriptors.h"

#include "engine/interface/names.h"

namespace nx::message {

void Carry(Fields& fields, Carried<TnxDataDictionary>& dictionary) {
  fields.Nested([&](TnxStream& to) { dictionary.sent->WriteToStream(to, fields.PeerVersion()); },
                [&](TnxStream& from) {
                  TnxReader reader(from);
                  dictionary.received = std::make_unique<TnxDataDictionary>();
                  dictionary.received->ReadFromReader(reader);
                });
}

void Carry(Fields& fields, Carried<TnxIndexDescriptor>& index) {
  fields.Nested(
      [&](TnxStream& to) {
        TnxWriter writer(to);
        index.sent->SaveStandalone(writer, fields.PeerVersion());
        writer.FlushBuffer();
      },
      [&](TnxStream& from) {
        TnxReader reader(from);
        index.received = TnxIndexDescriptor::CreateStandaloneFromReader(reader);
      });
}

void Carry(Fields& fields, Carried<TnxTableMapperDescriptor>& mapper) {
  fields.Nested(
      [&](TnxStream& to) {
        TnxWriter writer(to);
        mapper.sent->WriteToWriter(writer);
        writer.FlushBuffer();
      },
      [&](TnxStream& from) {
        TnxReader reader(from);
        mapper.received = std::make_unique<TnxTableMapperDescriptor>(
            TnxTableMapperDescriptor::CreateFromReader(reader));
      });
}

void Carry(Fields& fields, Carried<TnxBaseFilterDescriptor>& filter) {
  fields.Nested(
      [&](TnxStream& to) { filter.sent->WriteToStream(to, fields.PeerVersion()); },
      [&](TnxStream& from) { filter.received = TnxBaseFilterDescriptor::CreateFromStream(from); });
}

void CarryMappings(Fields& fields, Carried<TnxTableMapperDescriptor>& mapper) {
  std::vector<std::string> lines;
  fields.Strings(lines);
  if (!fields.Reading()) return;
  mapper.received = std::make_unique<TnxTableMapperDescriptor>();
  TnxRecordMapperDescriptor& fields_mapper = mapper.received->AddRecordMapper();
  for (const std::string& line : lines) {
    const auto [target, source] = SplitAtFirst(line, '=');
    fields_mapper.AddMapping(source, target, TnxDataLossAction::dlaFail);
  }
}

}  // namespace nx::message
