#include "engine/sql/table/record_copier.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <optional>

#include "engine/server/mapping/field_mapper.h"
#include "engine/sql/table/row_portions.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Records to be copied, and as many to be filled, which stand one behind the other.
struct Rows {
  std::span<const std::byte* const> from;
  std::byte* to;
  size_t stride;

  template <typename Copy>
  void ForEach(Copy copy) const {
    std::byte* target = to;
    const size_t step = stride;
    for (const std::byte* source : from) {
      copy(source, target);
      target += step;
    }
  }
};

// Neighbouring values that are stored alike on both sides.
struct ByteMove {
  uint32_t from;
  uint32_t to;
  uint32_t length;

  // Copies a length between kPiece and twice that as two pieces, which may overlap. A fixed size
  // needs no call of memcpy.
  template <size_t kPiece>
  void MovePieces(const Rows& rows) const {
    rows.ForEach([move = *this](const std::byte* source, std::byte* target) {
      const size_t last = move.length - kPiece;
      std::memcpy(target + move.to, source + move.from, kPiece);
      std::memcpy(target + move.to + last, source + move.from + last, kPiece);
    });
  }

  void Run(const Rows& rows) const {
    switch (std::bit_floor(length)) {
      case 1:
        return MovePieces<1>(rows);
      case 2:
        return MovePieces<2>(rows);
      case 4:
        return MovePieces<4>(rows);
      case 8:
        return MovePieces<8>(rows);
      case 16:
        return MovePieces<16>(rows);
      case 32:
        return MovePieces<32>(rows);
      default:
        rows.ForEach([move = *this](const std::byte* source, std::byte* target) {
          std::memcpy(target + move.to, source + move.from, move.length);
        });
    }
  }
};

// The null flags that go from one byte to another.
struct FlagMove {
  uint32_t from;
  uint32_t to;
  std::array<uint8_t, 256> flags = {};  // in the target, for each value of the source's byte

  void Add(uint8_t from_mask, uint8_t to_mask) {
    uint8_t source = 0;
    for (uint8_t& moved : flags) moved |= (source++ & from_mask) != 0 ? to_mask : uint8_t{0};
  }

  void Run(const Rows& rows) const {
    const auto others = static_cast<uint8_t>(~flags.back());
    rows.ForEach([from = from, to = to, others, this](const std::byte* source, std::byte* target) {
      Store<uint8_t>(target + to,
                     (Load<uint8_t>(target + to) & others) | flags[Load<uint8_t>(source + from)]);
    });
  }
};

struct FieldPairing {
  const TnxSqlFieldProxy* source;
  const TnxSqlFieldProxy* target;
};

// A value that takes more than moving its bytes.
struct Conversion : FieldPairing {
  std::optional<TnxFieldMapper> mapper = std::nullopt;
  bool link = false;

  void Map(const std::byte* from, std::byte* to) const {
    const FieldSlot& slot = target->Slot();
    Mapped mapped = Mapped::kNoValue;
    if (!source->Slot().IsNull(from))
      mapped = mapper->Map(from + source->Slot().offset, to + slot.offset);
    if (mapped == Mapped::kLost) throw EnxBaseException(ErrorCode::kInvalidFieldTransformation);
    slot.SetNull(to, mapped == Mapped::kNoValue);
  }

  void Run(const Rows& rows) const {
    rows.ForEach([this](const std::byte* from, std::byte* to) {
      if (mapper) return Map(from, to);
      if (link) return target->LinkBlobIn(to, *source, from);
      target->CopyValueIn(to, *source, from);
    });
  }
};

// All that is copied from one table.
struct SourceSteps {
  const TnxSqlTableProxy* table;
  std::vector<ByteMove> bytes = {};
  std::vector<FlagMove> flags = {};
  std::vector<Conversion> conversions = {};

  void AddMove(const FieldSlot& from, const FieldSlot& to) {
    ByteMove* last = bytes.empty() ? nullptr : &bytes.back();
    if (last && last->from + last->length == from.offset && last->to + last->length == to.offset) {
      last->length += from.shape.length;
    } else {
      bytes.push_back({from.offset, to.offset, from.shape.length});
    }
    const auto same = std::ranges::find_if(flags, [&](const FlagMove& move) {
      return move.from == from.null_byte && move.to == to.null_byte;
    });
    (same != flags.end() ? *same : flags.emplace_back(FlagMove{from.null_byte, to.null_byte}))
        .Add(from.null_mask, to.null_mask);
  }

  void Add(const FieldPairing& pair, BlobCopy blobs) {
    const TnxSqlFieldProxy& source = *pair.source;
    const TnxSqlFieldProxy& target = *pair.target;
    Conversion conversion{pair};
    if (source.IsBlob() || target.IsBlob()) {
      conversion.link = blobs == BlobCopy::kLink && target.Table().IsResult() &&
                        &table->Database() == &target.Table().Database() &&
                        target.StoresBlobsLike(source);
      return conversions.push_back(conversion);
    }
    if (source.Slot().shape == target.Slot().shape) return AddMove(source.Slot(), target.Slot());
    // A floating number becomes a DECIMAL as by an assignment. So does an exact number in an
    // EXTENDED: the mapper would keep more digits of -1.01 than the doubles of expressions have,
    // and a UNION would take the two for different values.
    const bool is_float = IsFloatFieldType(source.GetType());
    if ((is_float && target.GetType() == TnxFieldType::nxtBCD) ||
        (!is_float && target.GetType() == TnxFieldType::nxtExtended))
      return conversions.push_back(conversion);
    conversion.mapper =
        TnxFieldMapper::CreateMapper(source.Descriptor(), nullptr, target.Descriptor(), nullptr);
    if (conversion.mapper && conversion.mapper->CopiesBytes())
      return AddMove(source.Slot(), target.Slot());
    conversions.push_back(conversion);
  }

  void Run(const Rows& rows) const {
    for (const ByteMove& move : bytes) move.Run(rows);
    for (const FlagMove& move : flags) move.Run(rows);
    for (const Conversion& conversion : conversions) conversion.Run(rows);
  }
};

}  // namespace

struct TnxSqlRecordCopier::Plan {
  BlobCopy blobs;
  std::vector<FieldPairing> pairs = {};
  std::vector<SourceSteps> sources = {};  // empty until the first copy

  [[nodiscard]] TnxSqlTableProxy& Target() const { return pairs.front().target->Table(); }

  void Prepare() {
    for (const FieldPairing& pair : pairs) {
      const TnxSqlTableProxy* table = &pair.source->Table();
      const auto known = std::ranges::find(sources, table, &SourceSteps::table);
      (known != sources.end() ? *known : sources.emplace_back(SourceSteps{table})).Add(pair, blobs);
    }
  }

  // For a single row, a loop over the rows for each column would cost more than the copying.
  void CopyRow(const RowBatch& batch, RowNumber row, std::byte* to) const {
    for (const SourceSteps& steps : sources) {
      const std::byte* const* records = batch.RecordsOf(*steps.table);
      const std::byte* const from = records != nullptr ? records[row] : steps.table->record;
      for (const ByteMove& move : steps.bytes)
        std::memcpy(to + move.to, from + move.from, move.length);
      const Rows only{{&from, 1}, to, 0};
      for (const FlagMove& move : steps.flags) move.Run(only);
      for (const Conversion& conversion : steps.conversions) conversion.Run(only);
    }
  }
};

TnxSqlRecordCopier::TnxSqlRecordCopier(BlobCopy blobs)
    : plan_(std::make_unique<Plan>(Plan{blobs})) {}
TnxSqlRecordCopier::~TnxSqlRecordCopier() = default;
TnxSqlRecordCopier::TnxSqlRecordCopier(TnxSqlRecordCopier&&) noexcept = default;
TnxSqlRecordCopier& TnxSqlRecordCopier::operator=(TnxSqlRecordCopier&&) noexcept = default;

void TnxSqlRecordCopier::AddField(const TnxSqlFieldProxy& source, const TnxSqlFieldProxy& target) {
  // Else a batch would keep the blocks of all its BLOBs in memory until the last one is copied.
  if (plan_->blobs == BlobCopy::kByValue && source.IsBlob()) source.Table().detach_batches = true;
  plan_->pairs.push_back({&source, &target});
  plan_->sources.clear();
}

void TnxSqlRecordCopier::CopyRows(const RowBatch& batch, RowSet rows, std::byte* to) {
  if (plan_->pairs.empty()) return;
  if (plan_->sources.empty()) plan_->Prepare();
  if (rows.size() == 1) return plan_->CopyRow(batch, rows.front(), to);
  std::array<const std::byte*, kMostRows> from;
  for (const SourceSteps& steps : plan_->sources) {
    if (const std::byte* const* records = batch.RecordsOf(*steps.table)) {
      for (size_t i = 0; i < rows.size(); ++i) from[i] = records[rows[i]];
    } else {
      std::fill_n(from.begin(), rows.size(), steps.table->record);
    }
    steps.Run({std::span(from).first(rows.size()), to, plan_->Target().RecordLength()});
  }
}

void TnxSqlRecordCopier::InsertRows(const RowBatch& batch, RowSet rows) {
  TnxSqlTableProxy& target = plan_->Target();
  while (!rows.empty()) {
    const RowSet some = TakePortion(target, rows);
    CopyRows(batch, some, target.NewRows(some.size()));
    target.InsertNewRows(some.size());
  }
}

}  // namespace nx
