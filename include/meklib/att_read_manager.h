// What a domain remembers of records that stand in files under another name and with fewer values.
#pragma once

#include <meklib/api.h>
#include <veld/dictionary.h>

class MEKLIB_API MeklibP21AttReadManager : public VeldManager {
public:
    MeklibP21AttReadManager();
    ~MeklibP21AttReadManager() override;

    // The attributes that such a record holds.
    ListOfVeldAttribute* fancy_read() { return &m_attributes; }

    static MeklibP21AttReadManager* find(VeldObject* object);
    static unsigned type();
    unsigned manager_type() override;

private:
    ListOfVeldAttribute m_attributes;
};
