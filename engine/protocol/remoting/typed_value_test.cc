/*
 * Pins down the exact bytes of typed values, variants and error records, written as hex digits.
 * ExpectForm sends a value through Write and compares the digits, then reads the same digits back
 * and compares the value, so both directions are held to one form. Other tests call Write and Read
 * directly, for input that has more than one form, for objects that travel as copies and for
 * values that must be refused.
 */
#include "engine/protocol/remoting/typed_value.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"
#include "engine/base/service/class_factories.h"
#include "engine/base/value/decimal.h"
#include "engine/protocol/remoting/error_info.h"
#include "engine/protocol/remoting/sampler_testing.h"
#include "engine/protocol/remoting/variant_value.h"

namespace nx {
namespace {

template <typename T>
std::string Write(const T& value) {
  TnxMemoryStream stream;
  TnxInterfaceWriter writer(stream);
  RemoteType<T>::Write(writer, value);
  // The writer buffers, so the stream is complete only after this.
  writer.FlushBuffer();
  return hex::Of(stream.Memory());
}

template <typename T>
T Read(const std::string& digits) {
  std::vector<std::byte> bytes = hex::Read(digits);
  TnxStaticMemoryStream stream(bytes);
  TnxInterfaceReader reader(stream);
  T value = RemoteType<T>::Read(reader);
  // Catches a Read that gives the right value but leaves bytes behind, which would upset whatever
  // follows it in a call.
  EXPECT_EQ(reader.BytesLeft(), 0);
  return value;
}

template <typename T>
void ExpectForm(const T& value, const std::string& digits) {
  EXPECT_EQ(Write(value), digits);
  EXPECT_EQ(Read<T>(digits), value) << digits;
}

TEST(TypedValueTest, EachTypeHasItsForm) {
  // Doesn't fit a signed 32-bit integer, so it takes the eight-byte form and stays positive.
  ExpectForm<uint32_t>(0xFFFFFFFF, "13ffffffff00000000");
  ExpectForm<int8_t>(-1, "02ff");
  ExpectForm(true, "0201");
  ExpectForm(Season::kAutumn, "0202");
  // Four bytes suffice because the status is written with a sign; as an unsigned number it would
  // need eight, like the one above.
  ExpectForm(HResult::E_NOINTERFACE, "0402400080");
  ExpectForm('a', "060161");
  ExpectForm(u'a', "12010000006100");
  ExpectForm(1.5F, "0500000000000000c0ff3f");
  ExpectForm(Currency{15000}, "03983a");
  ExpectForm(std::string("a"), "12010000006100");
  ExpectForm(ToAnsi("a"), "060161");
  ExpectForm(ShortString<3>{ToAnsi("a")}, "060161");
  // Bits 1 and 11 are set, giving 02 in the first byte and 08 in the second.
  ExpectForm(std::bitset<12>(0b100000000010), "0a020000000208");
  ExpectForm(std::vector<int32_t>(), "0d");
  ExpectForm(std::vector<int32_t>{1, 2, 3}, "02030a0c000000010000000200000003000000");
  // One element of four bytes: the length, the letter and two zeros that fill it up.
  ExpectForm(std::vector<ShortString<3>>{{ToAnsi("a")}}, "02010a0400000001610000");
  // A count of two, then 01 opens the list and the last 00 closes it.
  ExpectForm(std::vector<std::string>{"a", "b"},
             "0202011201000000610012010000006200"
             "00");
  // A missing object and an empty array look the same on the wire.
  ExpectForm(std::shared_ptr<InxSampler>(), "0d");
}

TEST(TypedValueTest, VariantsKeepTheirKind) {
  const Variant one[] = {Variant(int32_t{1}), Variant(u"a")};
  // The code of the type comes first, then the value. The array of two bytes has 0x2011, the array
  // flag with the code for uint8_t, then one dimension, the bounds 0 and 1, the size and the
  // bytes.
  const std::pair<Variant, std::string> kForms[] = {
      {Variant(), "0200"},
      {Variant::Null(), "0201"},
      {Variant(int16_t{-2}), "02020a02000000feff"},
      {Variant(true), "020b0a02000000ffff"},
      {Variant(Currency{1}), "02060a080000000100000000000000"},
      {Variant(uint64_t{1} << 63), "02150a080000000000000000000080"},
      {Variant(u"a"), "020812010000006100"},
      {Variant(ToAnsi("a")), "030001060161"},
      {Variant(std::as_bytes(std::span("\x01\x02", 2))),
       "031120"
       "0201"
       "0a0400000000000000"
       "0a0400000001000000"
       "0202"
       "0a020000000102"},
      {Variant(std::span(one)),
       "030c20"
       "0201"
       "0a0400000000000000"
       "0a0400000001000000"
       "02030a0400000001000000"
       "020812010000006100"},
  };
  for (const auto& [value, digits] : kForms) ExpectForm(value, digits);

  // A variant that refers to another one arrives as that one.
  EXPECT_EQ(Read<Variant>("030c40"
                          "030240"
                          "0a02000000feff"),
            Variant(int16_t{-2}));
  // Two rows and two columns; the bare numbers stand column by column.
  const std::string matrix =
      "030320"
      "0202"
      "0a080000000100000000000000"
      "0a080000000200000001000000"
      "0210"
      "0a10000000"
      "0a000000"
      "14000000"
      "0b000000"
      "15000000";
  // The bounds are 1 to 2 for rows and 0 to 1 for columns. The bytes hold 10, 20, 11, 21, which
  // become 10, 11, 20, 21 in elements, where the column changes fastest.
  const Variant array = Read<Variant>(matrix);
  const auto& elements = dynamic_cast<VariantArray&>(array.Object()).elements;
  ASSERT_EQ(elements.size(), 4u);
  EXPECT_EQ(elements[1], Variant(int32_t{11}));
  EXPECT_EQ(elements[2], Variant(int32_t{20}));
  EXPECT_EQ(Write(array), matrix);
}

TEST(TypedValueTest, AnErrorKeepsWhatItSays) {
  const ErrorInfo info{{}, u"a", u"b", u"", 5};
  // The block of sixteen bytes is the Guid. An empty text is still written, with a length of zero.
  const std::string digits = "0a10000000" + std::string(32, '0') +
                             "12010000006100"
                             "12010000006200"
                             "1200000000"
                             "0205";
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  WriteErrorInfo(writer, &info);
  WriteErrorInfo(writer, nullptr);
  writer.FlushBuffer();
  EXPECT_EQ(hex::Of(stream.Memory()), digits + "0d");
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  EXPECT_EQ(ReadErrorInfo(reader), info);
  // Also shows that the first read took no more than its own record.
  EXPECT_EQ(ReadErrorInfo(reader), std::nullopt);
}

// Saves its one number.
class Copied final : public InterfacedObject<InxMarshalByValue, InxListener> {
 public:
  static constexpr Guid kClassID = nxGuid("{44444444-4444-4444-4444-444444444444}");
  [[nodiscard]] Guid GetClassID() const override { return kClassID; }
  // Must write what LoadFromReader reads, in the same order.
  void SaveToWriter(TnxInterfaceWriter& writer) override { writer.WriteInteger(number); }
  void LoadFromReader(TnxInterfaceReader& reader) override { number = reader.ReadInteger(); }
  int32_t Hear(const std::string&) override { return number; }
  int32_t number = 0;
};

TEST(TypedValueTest, AnObjectMayTravelAsACopy) {
  struct Factory final : InxClassFactory {
    HResult CreateInstance(const InstanceRequest&, std::shared_ptr<InxInterface>& made) override {
      made = nxQueryInterface<InxInterface>(
          std::static_pointer_cast<InxListener>(std::make_shared<Copied>()));
      return HResult::S_OK;
    }
  };
  // Keeps the factory registered for as long as it is held; letting go of it below makes the same
  // digits unreadable.
  std::shared_ptr<TnxClassFactoryRegistry::Control> control;
  ASSERT_EQ(ClassFactoryRegistry()->RegisterClassFactory(Copied::kClassID,
                                                         std::make_shared<Factory>(), control),
            HResult::S_OK);
  const auto copied = std::make_shared<Copied>();
  copied->number = 5;
  const std::string digits =
      "09"
      "0a10000000"
      "44444444444444444444444444444444"
      "01"
      "0205"
      "00";
  // The type is spelled out because the argument points to a Copied, while the form is chosen by
  // the declared interface.
  EXPECT_EQ(Write<std::shared_ptr<InxListener>>(copied), digits);
  EXPECT_EQ(Read<std::shared_ptr<InxListener>>(digits)->Hear(""), 5);
  control = nullptr;
  EXPECT_EQ(CodeOf([&] { Read<std::shared_ptr<InxListener>>(digits); }),
            static_cast<ErrorCode>(HResult::CO_E_OBJNOTREG));
}

TEST(TypedValueTest, RefusesValuesThatDontFit) {
  const auto status = [](auto read) { return static_cast<HResult>(CodeOf(read)); };
  const auto kRefused = HResult::RPC_E_INVALID_PARAMETER;
  // 128 is one more than int8_t can hold.
  EXPECT_EQ(status([] { Read<int8_t>("038000"); }), kRefused);
  EXPECT_EQ(status([] { Read<ShortString<3>>("060461616161"); }), kRefused);
  EXPECT_EQ(status([] { Write(ShortString<3>{ToAnsi("aaaa")}); }), kRefused);
  EXPECT_EQ(status([] { Write(Variant(Decimal(false, 2, 1))); }), kRefused);
  EXPECT_EQ(status([] {
              // Claims 0x7fffff00 elements with a block of only four bytes.
              Read<std::vector<int32_t>>(
                  "0400ffff7f"
                  "0a0400000001000000");
            }),
            kRefused);
  // Two elements need eight bytes, and the block has four.
  EXPECT_EQ(status([] { Read<std::vector<int32_t>>("02020a0400000001000000"); }), kRefused);
  // Bounds that make more elements than there are bytes, or more than 2^64.
  const std::string huge = "0a0800000000000080000000800a08000000ffffff7fffffff7f";
  // Each dimension runs from -2^31 to 2^31 - 1, so the product is 2^64, which would wrap to zero
  // in 64 bits.
  EXPECT_EQ(status([&] {
              Read<Variant>(
                  "030c20"
                  "0202" +
                  huge);
            }),
            kRefused);
  // The high bound is far below the low one, which makes the length negative.
  EXPECT_EQ(status([] {
              Read<Variant>(
                  "030c20"
                  "0201"
                  "0a0400000001000000"
                  "0a0400000000000080");
            }),
            kRefused);

  std::string nested;
  // Each round adds one reference to a variant. With the empty variant at the end, that makes 66
  // levels.
  for (int i = 0; i < 65; ++i) nested += "030c40";
  EXPECT_THROW(Read<Variant>(nested + "0200"), EnxReadError);
  // A level is six digits, so this drops two of them and leaves 64, which still pass.
  EXPECT_EQ(Read<Variant>(nested.substr(2 * 6) + "0200"), Variant());
}

}  // namespace
}  // namespace nx
