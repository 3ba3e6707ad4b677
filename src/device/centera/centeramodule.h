/* The interface between the server and the module for a Centera. The module is centera.so in the server's folder. It
 * includes this file unchanged and exports all routines that are listed at the end. See docs/centera.md. */
#ifndef KORB_CENTERAMODULE_H
#define KORB_CENTERAMODULE_H

#include <stdint.h>

enum { centeraStaleReference = -10019, centeraNeededCapabilities = 7, centeraAvoidsCollisions = 1 };

struct CenteraInfo { /* the arguments and results of a call */
    char mark[8];    /* CENTERA1 */
    void* session;   /* for the routines of CenteraServices */
    uint32_t deviceClass;
    uint16_t retentionDays; /* of new clips */
    uint16_t option;        /* of CENTERA_PoolSetIntOption */
    char addresses[1040];
    char wantedTagName[32], tagName[32];
    uint64_t offset, length; /* of CENTERA_BlobReadPartial; a length of 0: to the end */
    int32_t capabilities;
    uint64_t pool;
    char cluster[64], version[64];
    char clipName[128];
    uint64_t clip, topTag, tag, siblingTag, foundTag, stream;
    uint64_t capacity, freeSpace; /* bytes */
    uint64_t bytes;               /* of the clip that was written */
    int32_t errorCode;
    char errorText[256];
    int32_t result;      /* 0: success */
    int32_t isCancelled; /* the server needed no more data */
};

struct CenteraServices {
    void (*trace)(const char* text);
    /* For blobs. The server provides one buffer after the other, each with its length; a length of 0 ends the transfer.
     * When reading, the module fills each buffer as long as there are data. If a routine returns another value than 0,
     * the module ends the call. */
    int (*waitForEmpty)(void* session);             /* reading */
    int (*tellEmpty)(void* session);                /* writing: the buffer is not needed any more */
    int (*waitForFull)(void* session);              /* writing */
    int (*tellFull)(void* session, uint32_t count); /* reading */
    int (*nextBuffer)(void* session, char** buffer, uint32_t* length);
    int (*switchBuffers)(void* session); /* reading, after tellFull */
};

typedef void (*CenteraInit)(const struct CenteraServices* services);
typedef int (*CenteraCall)(struct CenteraInfo* info);

/* CENTERA_Init                    called before all others
 * CENTERA_PoolOpen                addresses -> pool
 * CENTERA_PoolClose               pool
 * CENTERA_PoolGetInfo             pool -> cluster, version, capacity, freeSpace
 * CENTERA_PoolGetCapabilities     pool -> capabilities
 * CENTERA_ClipCreateW             pool, retentionDays -> clip
 * CENTERA_ClipOpen                pool, clipName -> clip
 * CENTERA_ClipGetTopTag           clip -> topTag
 * CENTERA_ClipWrite               clip -> clipName, bytes
 * CENTERA_ClipClose               clip
 * CENTERA_TagCreateW              topTag, wantedTagName -> foundTag
 * CENTERA_TagGetTagName           tag -> tagName
 * CENTERA_TagGetFirstChild        topTag -> tag; 0: it has none
 * CENTERA_TagGetSibling           tag -> siblingTag; 0: it has none
 * CENTERA_TagClose                tag
 * CENTERA_StreamCreateGenericStream -> stream
 * CENTERA_StreamClose             stream
 * CENTERA_BlobWrite               foundTag, stream
 * CENTERA_BlobRead                foundTag, stream
 * CENTERA_BlobReadPartial         foundTag, stream, offset, length
 * CENTERA_DeleteClip              pool, clipName
 * CENTERA_ClipGetName, CENTERA_StreamGetInfo, CENTERA_GetNumTags, CENTERA_GetTotalSize    not called
 * CENTERA_PoolSetIntOption        pool, option */

#endif
