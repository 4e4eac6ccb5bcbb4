/*
 * Registers the names of the SI prefixes, in the order of the enumerators in the header.
 */
#include <meklib/representation/mek_si_prefix.h>
#include <veld/schema_class.h>

VELD_REGISTER_ENUMERATION(mek_si_prefix, "si_prefix", "step_merged_ap_schema", "exa", "peta", "tera", "giga", "mega",
        "kilo", "hecto", "deca", "deci", "centi", "milli", "micro", "nano", "pico", "femto", "atto")
