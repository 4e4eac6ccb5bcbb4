/*
 * Prints the names of the products in the file given first, or returns 1 without a design.
 */
#include <meklib/meklib.h>
#include <meklib/product.h>

#include <cstdio>

int main(int, char** argv) {
    meklib_init();
    VeldDesign* design = VeldP21Parser::read(argv[1]);
    if (!design) return 1;
    for (mek_product* product : veld_instances<mek_product>(design)) std::puts(product->name());
    VELD.closeDesign(design);
}
