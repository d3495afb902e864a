/*
 * Goes through a table description depth first and hands its parts to the checks of their engines.
 * A check that throws ends the walk.
 */
#include "engine/storage/table_check.h"

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"
#include "engine/storage/index/indices_engine.h"
#include "engine/storage/table/auto_inc_engine.h"
#include "engine/storage/table/blob_engine.h"
#include "engine/storage/table/record_engine.h"
#include "engine/storage/table/stream_engine.h"

namespace nx {

void CheckValidAll(TnxBaseTableDescriptor& table) {
  // Streams are described only in a data dictionary. For another kind of table the cast gives null
  // and this check is left out.
  const auto* dictionary = dynamic_cast<const TnxDataDictionary*>(&table);
  if (dictionary != nullptr && dictionary->StreamDescriptor() != nullptr)
    TnxSimpleStreamEngine::CheckValidDescriptor(*dictionary->StreamDescriptor());
  if (table.AutoIncDescriptor() != nullptr)
    TnxSimpleAutoIncEngine::CheckValidDescriptor(*table.AutoIncDescriptor());

  TnxBaseRecordEngine::CheckValidDictionary(table);
  if (table.BlobDescriptor() != nullptr)
    TnxBaseBlobEngine::CheckValidDescriptor(*table.BlobDescriptor());
  if (table.IndicesDescriptor() != nullptr)
    TnxSimpleIndicesEngine::CheckValidDescriptor(*table.IndicesDescriptor());
  TnxFulltextTableEngine::CheckValidDictionary(table);

  // Nested tables come after their parent and may have nested tables themselves; a table without
  // any ends the recursion.
  TnxTablesDescriptor& nested = table.TablesDescriptor();
  for (int32_t i = 0; i < nested.TableCount(); ++i) CheckValidAll(nested.TableDescriptor(i));
}

}  // namespace nx
