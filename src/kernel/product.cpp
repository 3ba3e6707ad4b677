#include "kernel/product.h"

#include "messages/kernel.h"
#include "output/outmsg.h"

const Product product{"KORB", "Linux", 1, 0, 0, 0, __DATE__, __TIME__};

void outVersionText(outStreamDesc* out)
{
    outTextf(out, SERVER_PLATFORM_AND_VERSION, product.platform, product.version, product.release, product.level,
             product.sublevel);
}
