/*
 * Defines the single product record, with version numbers from KORB_VERSION.
 */
#include "kernel/product.h"

#include "version.h"

const Product product{"KORB", "Linux", KORB_VERSION};
