#pragma once

#include <bitset>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/base/service/remotable.h"
#include "engine/protocol/remoting/typed_value.h"

namespace nx {

// What remote objects are tried with.

enum class Season : uint8_t { kSpring, kSummer, kAutumn, kWinter };

class InxListener : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{11111111-1111-1111-1111-111111111111}");
  virtual int32_t Hear(const std::string& text) = 0;
  NX_REMOTABLE(InxInterface, Hear);
};

class InxSampler : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{22222222-2222-2222-2222-222222222222}");

  // These change what they are given, and give it back.
  virtual void Numbers(int8_t& tiny, uint16_t& small, uint32_t& large, int64_t& huge, bool& yes,
                       Season& season, char& letter, char16_t& wide_letter) = 0;
  virtual void Fractions(float& single, double& twofold, long double& extended,
                         Currency& money) = 0;
  virtual void Texts(std::string& text, AnsiText& ansi, ShortString<8>& brief,
                     std::bitset<12>& months) = 0;
  virtual std::vector<std::string> Arrays(std::vector<int16_t>& numbers,
                                          const std::vector<std::vector<char16_t>>& nested) = 0;
  virtual Variant Any(const Variant& value) = 0;

  virtual void Split(const std::string& text, Out<std::string> head, Out<std::string> tail) = 0;
  // Throws an engine error.
  virtual double Fail() = 0;

  // Calls the listener back, and tells whether it lives in the sampler's own process.
  virtual bool Tell(const std::shared_ptr<InxListener>& listener, const std::string& text,
                    Out<int32_t> answer) = 0;
  virtual std::shared_ptr<InxListener> OwnListener() = 0;

  NX_REMOTABLE(InxInterface, Numbers, Fractions, Texts, Arrays, Any, Split, Fail, Tell,
               OwnListener);
};

class InxSafeSampler : public InxSampler {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{33333333-3333-3333-3333-333333333333}");
  static constexpr CallingConvention kConvention = CallingConvention::kSafecall;
  virtual std::string Label(const std::string& text, int64_t number) = 0;
  // Fails with the error of a program that has nothing to do with the engine.
  virtual void Refuse(const std::string& reason) = 0;
  NX_REMOTABLE(InxSampler, Label, Refuse);
};

std::shared_ptr<InxInterface> MakeSampler();

// Adds up the lengths of what it hears.
class TestListener final : public InterfacedObject<InxListener> {
 public:
  int32_t Hear(const std::string& text) override {
    const std::lock_guard lock(mutex_);
    heard += text;
    return static_cast<int32_t>(heard.size());
  }
  std::string heard;

 private:
  std::mutex mutex_;
};

}  // namespace nx
