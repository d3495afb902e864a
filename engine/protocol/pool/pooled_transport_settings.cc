// The settings and figures of pooled transports.

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/value/value_text.h"
#include "engine/protocol/pool/pooled_transport.h"

namespace nx {
namespace {

using enum TnxSettingType;

constexpr int32_t kPoolSettingsVersion = 2;

// How many bytes of content were sent with one byte on the line.
std::string Ratio(uint64_t uncompressed, uint64_t actual) {
  const uint64_t line = std::max<uint64_t>(actual, 1);
  const uint64_t hundredths = (std::max<uint64_t>(uncompressed, 1) * 100 + line / 2) / line;
  return fmt::format("{}.{:02}", nxFormatThousands(static_cast<int64_t>(hundredths / 100)),
                     hundredths % 100);
}

}  // namespace

void TnxBasePooledTransport::GetStatsValues(Statistics& statistics) const {
  TnxBaseTransport::GetStatsValues(statistics);
  const auto add = [&](std::string_view caption, uint64_t figure) {
    statistics.emplace_back(caption, nxFormatThousands(static_cast<int64_t>(figure)));
  };
  const auto add_direction = [&](std::string_view name, const TransportStatistics::Figures& sum) {
    add(fmt::format("Messages {}", name), sum.messages);
    add(fmt::format("Actual bytes {}", name), sum.bytes);
    add(fmt::format("Uncompressed bytes {}", name), sum.uncompressed_bytes);
    statistics.emplace_back(fmt::format("Ratio {}", name),
                            Ratio(sum.uncompressed_bytes, sum.bytes));
  };
  statistics.emplace_back("Local Address", fmt::format("{}", fmt::join(GetLocalAddresses(), ", ")));
  add(fmt::format("Total {}", GetConnectionsCaption()), registrations_.ConnectionCount());
  add("Connected Transports", registrations_.ClientCount());
  add("Open Sessions", registrations_.SessionCount());
  add_direction("sent", Traffic().Sent());
  add_direction("received", Traffic().Received());
}

// The watchdog's interval is listed under another spelling than the one under which it is stored.
void TnxBasePooledTransport::GetConfigSettings(TnxBaseSettings& settings) const {
  TnxBaseTransport::GetConfigSettings(settings);
  settings.insert(settings.end(), {{.name = "CompressLimit",
                                    .type = nxstInteger,
                                    .default_value = Variant(512),
                                    .property_name = "CompressLimit"},
                                   {.name = "WatchDogInterval",
                                    .type = nxstInteger,
                                    .default_value = Variant(10000),
                                    .property_name = "WatchdogInterval"},
                                   {.name = "Port",
                                    .type = nxstInteger,
                                    .default_value = Variant(16000),
                                    .property_name = "Port",
                                    .max = Variant(65535)},
                                   {.name = "ConcurrentIOCPThreads",
                                    .type = nxstInteger,
                                    .default_value = Variant(0),
                                    .property_name = "ConcurrentIOCPThreads",
                                    .max = Variant(1024)},
                                   {.name = "ServerThreadPriority",
                                    .type = nxstThreadPriority,
                                    .default_value = Variant(3),
                                    .property_name = "ServerThreadPriority"}});
}

void TnxBasePooledTransport::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxBaseTransport::LoadConfig(config);
  SetCompressLimit(LoadNumber(config, "CompressLimit", CompressLimit()));
  SetPort(LoadNumber(config, "Port", port_));
  SetConcurrentIOCPThreads(LoadNumber(config, "ConcurrentIOCPThreads", concurrent_iocp_threads_));
  SetServerThreadPriority(LoadPriority(config, "ServerThreadPriority", server_priority_));
  SetWatchdogInterval(LoadNumber(config, "WatchdogInterval", watchdog_interval_));
}

void TnxBasePooledTransport::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxBaseTransport::SaveConfig(config);
  config.SetValue("CompressLimit", Variant(int64_t{compress_limit_}));
  config.SetValue("Port", Variant(int32_t{port_}));
  config.SetValue("ConcurrentIOCPThreads", Variant(int32_t{concurrent_iocp_threads_}));
  SavePriority(config, "ServerThreadPriority", server_priority_);
  config.SetValue("WatchdogInterval", Variant(int64_t{watchdog_interval_}));
}

void TnxBasePooledTransport::SaveSettingsToStream(TnxWriter& writer) const {
  TnxBaseTransport::SaveSettingsToStream(writer);
  writer.WriteInteger(kPoolSettingsVersion);
  writer.WriteInteger(compress_limit_);
  writer.WriteInteger(port_);
  writer.WriteInteger(concurrent_iocp_threads_);
  WritePriority(writer, server_priority_);
}

void TnxBasePooledTransport::LoadSettingsFromStream(TnxReader& reader) {
  TnxBaseTransport::LoadSettingsFromStream(reader);
  const int32_t version = reader.ReadInteger();
  if (version < 1 || version > kPoolSettingsVersion)
    throw EnxTransportException(*this, ErrorCode::kIncompatibleStream);
  SetCompressLimit(ReadNumber<uint32_t>(reader));
  if (version == 1) return;
  SetPort(ReadNumber<uint16_t>(reader));
  SetConcurrentIOCPThreads(ReadNumber<uint16_t>(reader));
  SetServerThreadPriority(ReadPriority(reader));
}

}  // namespace nx
