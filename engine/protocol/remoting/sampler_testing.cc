/*
 * Implements the object that the remote tests call. Its methods alter what they get in ways that
 * are easy to foretell, so a test can tell a value that went both ways from one that stayed as it
 * was. Two methods only throw, each another type of exception.
 */
#include "engine/protocol/remoting/sampler_testing.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace nx {
namespace {

class Sampler final : public InterfacedObject<InxSafeSampler> {
 public:
  void Numbers(int8_t& tiny, uint16_t& small, uint32_t& large, int64_t& huge, bool& yes,
               Season& season, char& letter, char16_t& wide_letter) override {
    --tiny;
    ++small;
    --large;
    // The caller must not pass the lowest int64_t, as signed overflow is undefined. The unsigned
    // numbers may wrap.
    --huge;
    yes = !yes;
    // Keeps the result within 0 to 3: after 3 comes 4 % 4 = 0.
    season = Season{static_cast<uint8_t>((static_cast<int>(season) + 1) % 4)};
    ++letter;
    ++wide_letter;
  }
  void Fractions(float& single, double& twofold, long double& extended, Currency& money) override {
    single *= 2;
    twofold *= 2;
    extended *= 2;
    money.scaled *= 2;
  }
  void Texts(std::string& text, AnsiText& ansi, ShortString<8>& brief,
             std::bitset<12>& months) override {
    text += text;
    std::swap(ansi, brief.text);
    months.flip();
  }
  std::vector<std::string> Arrays(std::vector<int16_t>& numbers,
                                  const std::vector<std::vector<char16_t>>& nested) override {
    std::ranges::reverse(numbers);
    std::vector<std::string> words;
    // An empty inner array yields an empty string, so the result has as many entries as the
    // argument.
    for (const auto& word : nested)
      words.push_back(ToUtf8(std::u16string(word.begin(), word.end())));
    return words;
  }
  Variant Any(const Variant& value) override { return value; }

  void Split(const std::string& text, Out<std::string> head, Out<std::string> tail) override {
    // For "two words" the place is 3, and the tail starts at 4. Without a space it is npos, and
    // npos + 1 is 0, so both get the whole text.
    const size_t place = text.find(' ');
    *head = text.substr(0, place);
    *tail = text.substr(place + 1);
  }
  double Fail() override { throw EnxBaseException(ErrorCode::kTableDoesNotExist, "No table"); }

  bool Tell(const std::shared_ptr<InxListener>& listener, const std::string& text,
            Out<int32_t> answer) override {
    *answer = listener->Hear(text);
    // Compares addresses, so it is true only if a reference that comes back has been resolved to
    // the object itself and not to a proxy.
    return listener == own_;
  }
  std::shared_ptr<InxListener> OwnListener() override { return own_; }

  std::string Label(const std::string& text, int64_t number) override {
    return text + std::to_string(number);
  }
  // Deliberately a standard exception, unlike the one in Fail.
  void Refuse(const std::string& reason) override { throw std::runtime_error(reason); }

 private:
  // One listener for the sampler's whole life, so OwnListener gives the same object each time.
  const std::shared_ptr<InxListener> own_ = std::make_shared<TestListener>();
};

}  // namespace

std::shared_ptr<InxInterface> MakeSampler() { return std::make_shared<Sampler>(); }

}  // namespace nx
