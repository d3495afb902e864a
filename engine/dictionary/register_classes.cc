/*
 * Enters the classes of filters, default values, validations, keys, records and full text in the
 * registries of their families. RegisterDictionaryClasses runs the whole list under a once_flag
 * and calls RegisterFulltextClasses as its last step. The Register template serves C++ classes
 * with a single kClass; where several Class objects belong to one C++ class, they are entered one
 * by one.
 */
#include "engine/dictionary/register_classes.h"

#include <mutex>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/filter/filter_descriptor.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/dictionary/fulltext/fulltext_descriptor.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/dictionary/key/comp_key_engine.h"
#include "engine/dictionary/key/ref_key_engine.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"

namespace nx {
namespace {

// The family is named first and its members follow. The fold expression registers them from left
// to right, and each must have a static kClass.
template <typename Family, typename... Members>
void Register() {
  (Family::Classes().Register(Members::kClass), ...);
}

void RegisterFulltextClasses() {
  Register<TnxBaseCustomDescriptor, TnxFulltextDescriptor>();
  Register<TnxBaseTokenExtractorDescriptor, TnxTokenExtractorHubDescriptor,
           TnxFieldTokenExtractorDescriptor>();
  Register<TnxBaseTokenFilterDescriptor, TnxTokenFilterHubDescriptor,
           TnxWideCharSeparatorTokenFilterDescriptor, TnxCategorySeparatorTokenFilterDescriptor>();
  using Spelling = SpellingTokenFilterDescriptor;
  // These six spellings share one C++ class and differ in their Class object, so the template,
  // which knows only kClass, can't tell them apart.
  for (const Spelling::Class* type :
       {&Spelling::kLowercase, &Spelling::kUppercase, &Spelling::kCustomMapping,
        &Spelling::kPreCompose, &Spelling::kDecompose, &Spelling::kCustomFold})
    Spelling::Classes().Register(*type);
  Register<TnxBaseTokenIndexDescriptor, TnxTokenIndexHubDescriptor, TnxBitArrayTokenIndexDescriptor,
           TnxMainIndexTokenIndexDescriptor>();
  // Keys for full text join the same two families as the ordinary keys. A new kind of key needs an
  // entry for its descriptor and one for its engine.
  Register<TnxBaseKeyDescriptor, TnxBitArrayTokenKeyDescriptor, TnxMainIndexTokenKeyDescriptor>();
  Register<TnxBaseKeyEngine, TnxBitArrayTokenKeyEngine, TnxMainIndexTokenKeyEngine>();
}

}  // namespace

void RegisterDictionaryClasses() {
  static std::once_flag once;
  // A second thread that calls meanwhile waits until the list is complete. If a registration
  // throws, the flag stays unset and the next call starts again from the top.
  std::call_once(once, [] {
    Register<TnxBaseFilterDescriptor, TnxCallbackFilterDescriptor,
             TnxSimpleExpressionFilterDescriptor, TnxSqlFilterDescriptor, TnxFilterDescriptorHub>();
    Register<TnxBaseFilterEngine, TnxCallbackFilterEngine, TnxSimpleExpressionFilterEngine,
             TnxSqlFilterEngine, TnxFilterEngineHub>();

    using Default = TnxBaseDefaultValueDescriptor;
    Register<Default, TnxConstDefaultValueDescriptor>();
    for (const Default::Class* type : {&Default::kCurrentDateTime, &Default::kCurrentUser,
                                       &Default::kAutoGuid, &Default::kEmpty})
      Default::Classes().Register(*type);
    Register<TnxBaseFieldValidationDescriptor, TnxMinMaxValidationDescriptor,
             TnxNoChangeValidationDescriptor, TnxSqlCheckValidationDescriptor>();
    Register<TnxBaseKeyDescriptor, TnxRefKeyDescriptor, TnxCompKeyDescriptor,
             TnxNoNullCompKeyDescriptor>();
    // The family's own class is listed as a member too, because the base is usable by itself;
    // without the repetition it would not be registered.
    Register<TnxKeyFieldDescriptor, TnxKeyFieldDescriptor, TnxTextKeyFieldDescriptor,
             TnxExtTextKeyFieldDescriptor>();
    Register<TnxBaseKeyEngine, TnxRefKeyEngine, TnxCompKeyEngine>();
    // TnxCompKeyEngine has a second Class object besides its kClass, which the line above has
    // already entered.
    TnxBaseKeyEngine::Classes().Register(TnxCompKeyEngine::kNoNullClass);
    Register<TnxBaseRecordDescriptor, TnxBaseRecordDescriptor, TnxHeapRecordDescriptor>();
    Register<TnxBaseBlobDescriptor, TnxBaseBlobDescriptor, TnxHeapBlobDescriptor>();
    Register<TnxBaseAutoIncDescriptor, TnxBaseAutoIncDescriptor, TnxAdvAutoIncDescriptor>();
    Register<TnxBaseCustomDescriptor, TnxBaseCustomDescriptor, TnxRefIntegrityDescriptor>();
    RegisterFulltextClasses();
  });
}

}  // namespace nx
