// The end of the volume manager. After the halt no page is read or written.
#include "log/lvm_private.h"
#include "output/trace.h"

void lvmHalt()
{
    if (!LVMV) return;
    const Locked lock(LVMV->mutex);
    if (LVMV->halting) return;
    LVMV->halting = true;
    TRACE(LVM, "The halt waits for %d transfers.\n", LVMV->transfers);
    while (LVMV->transfers > 0) LVMV->transfersDone.wait(LVMV->mutex);
    for (std::size_t i = 0; i < LVMV->disks.size(); i++) // closing releases the mutex: the table may grow
        if (LvmDisk* const disk = LVMV->disks[i].get()) lvmCloseDisk(*disk);
    lvmShadowHalt();
}

void lvmEnd()
{
    lvmHalt();
    LVMV.reset();
}
