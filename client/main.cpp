// korb-backup, the small client.
#include <nss.h>
#include <openssl/crypto.h>

#include "client/backup.h"
#include "kernel/pkthread.h"

int main(int argc, char** argv)
{
    // Modules of the machine, to find hosts or for OpenSSL, may belong to another C library. They would end this static
    // program, so it loads none.
    __nss_configure_lookup("hosts", "files dns");
    OPENSSL_init_crypto(OPENSSL_INIT_NO_LOAD_CONFIG, nullptr);
    pkInitThreads();
    return runCommand(argc, argv);
}
