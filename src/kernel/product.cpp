#include "kernel/product.h"

const Product product{"KORB", "Linux", 1, 0, 0, 0, __DATE__, __TIME__};
