/*
 * Holds the inventory pointer; bfSetInventory() must run before the first bfInventory().
 */
#include "bitfile/bfinventory.h"

static BfInventory* inventory;
void bfSetInventory(BfInventory& services) { inventory = &services; }
BfInventory& bfInventory() { return *inventory; }
