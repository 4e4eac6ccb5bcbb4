/*
 * Gives VeldTextRecord its type object, which classType, veld_type and operator new all share.
 */
#include <veld/part21/text_record.h>

#include <veld/schema_class.h>

VeldTextRecord::~VeldTextRecord() = default;

static void describe(VeldTypePtr& type) {
    // The base is a virtual one, so where it lies is worked out from a real object, the prototype.
    auto* prototype = static_cast<VeldTextRecord*>(type->prototype_start());
    veld_declare_parts<VeldStructure>(type, prototype, reinterpret_cast<char*>(prototype));
    type->superOffset(type, type, 0)->virtual_super(veldtype_VeldStructure);
}

// Stands before the type because statics of one file are constructed in the order they are
// written.
static VeldTextRecord prototype;
static VeldTypePtr veldtype_VeldTextRecord("VeldTextRecord", sizeof(VeldTextRecord), &prototype, nullptr, describe,
                                           veld_object_part<VeldTextRecord>);

VeldTypePtr& VeldTextRecord::veld_type() { return veldtype_VeldTextRecord; }
VeldTypePtr& VeldTextRecord::classType() { return veldtype_VeldTextRecord; }

void* VeldTextRecord::operator new(std::size_t size, VeldDesignSection* section, VeldDomain* domain) noexcept {
    return veld_new(size, section, domain, veldtype_VeldTextRecord);
}
