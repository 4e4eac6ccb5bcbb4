// Records that the schema has no class for.
#pragma once

#include <veld/store.h>

// A record of which only the text is known.
class VeldTextRecord : public virtual VeldStructure {
public:
    VeldTextRecord() noexcept = default;
    ~VeldTextRecord() override;
    void* _address() override { return this; }
    VeldTypePtr& classType() override;
    static void* operator new(std::size_t size) { return VeldObject::operator new(size); }
    static void* operator new(std::size_t size, VeldDesignSection* section, VeldDomain* domain) noexcept;
    using veld_self = VeldTextRecord;
    static VeldTypePtr& veld_type();

    const char* record = nullptr;  // "PRODUCT_TYPE('a',#1)"
};
