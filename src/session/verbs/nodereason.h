// Why a transaction was undone, or a question has no answer: what EndTxn and the answers to single requests say to
// clients and other servers. Handlers of verbs return it.
#pragma once

enum NodeReason : int {   // fixed: sent
    nodeSessionLost = -1, // never sent: the session ends at once
    nodeOk = 0,
    nodeInternal = 1,
    nodeNotFound = 2,
    nodeByClient = 3, // the client gave up the transaction, or declined the object
    nodeNoActive = 4,
    nodeNoData = 5,
    nodeClientTooOld = 5,
    nodeBadPassword = 6,
    nodeInUse = 7, // received only
    nodeNoMountPoint = 9,
    nodeTooLarge = 10,
    nodeNoSpace = 11,
    nodeUnavailable = 12,
    nodeDataUnavailable = 14,
    nodeWriteFailed = 15, // also: another transaction holds a lock
    nodeNoLogSpace = 16,
    nodeNoDbSpace = 17,
    nodeNoMemory = 18,      // also: the node has no policy
    nodeStoredAlready = 19, // received only
    nodeNoFs = 20,
    nodeNameTaken = 21, // a node of that name is registered already
    nodeNoPolicy = 22,  // no domain or active policy set for a new node
    nodeBadName = 23,
    nodeNoSetNode = 23,     // the node of the wanted backup set does not exist
    nodeNoDestination = 24, // policy has no class, copy group or pool for the object
    nodeNotDefined = 25,    // received only
    nodeMayNotDelete = 27,  // the session may not delete or update the object, or use the node
    nodeNoContents = 27,    // no such table of contents is loaded
    nodeRuleExists = 28,
    nodeNotWritable = 29,
    nodeExists = 31,
    nodeDuplicate = 32,
    nodeBeyondEnd = 33, // the wanted part begins behind the object's end
    nodePastEnd = 34,   // the wanted part ends behind the object's end
    nodeNotAuthorized = 36,
    nodeRestoreRuns = 38,
    nodeInvalidVerb = 39,
    nodeNoNode = 39,
    nodeReadFailed = 40,
    nodeMountLimit = 41,
    nodeNoSet = 42, // no such backup set
    nodeNoBase = 44,
    nodeNoMerge = 45,
    nodeFsDiffers = 46, // the new name is empty, or only one of the old and the new name is in Unicode
    nodeBadRequest = 47,
    nodeNoKeys = 49, // the object is encrypted, and the client cannot take its key
    nodeFsLocked = 233,
    nodeCrcFailed = 236,
    nodeBadGroup = 237,
    nodeNoCopy = 241, // writing the object's copy to a copy pool has failed
    nodePathNotAllowed = 245,
    nodeArchivesProtected = 247,
    nodeRetained = 248,
    nodeTooMany = 249,
    nodeHeldAlready = 250,
    nodeOldKeys = 251, // the client can take encryption keys, but not in no-query restores
};
