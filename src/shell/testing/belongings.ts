/** What a program needs beside chats and calls to keep what people make for themselves. */
export async function loadBelongings() {
  const parts = {
    drafts: { ...(await import('@/chat/drafts/chatDrafts')), ...(await import('@/chat/drafts/composerDraft')) },
    notes: {
      ...(await import('@/notes/store/backupVault')),
      ...(await import('@/notes/store/vaultStore')),
      ...(await import('@/notes/screen/noteActions')),
      ...(await import('@/notes/screen/openWorkspaceVault')),
      ...(await import('@/notes/screen/saveStateText')),
      ...(await import('@/notes/screen/vaultActions')),
      ...(await import('@/notes/screen/workspace')),
    },
    timers: {
      ...(await import('@/assistant/timers/dueWatcher')),
      ...(await import('@/assistant/timers/namedTimers')),
    },
    dictated: await import('@/assistant/notes/createNote'),
    memory: await import('@/assistant/memory/memoryRecords'),
    catalog: await import('@/cabins/catalog/roomCatalog'),
    stickers: {
      ...(await import('@/media/stickers/stickerBlobs')),
      ...(await import('@/media/stickers/stickerPacks')),
      ...(await import('@/media/stickers/stickerStore')),
    },
  }
  const { wireNotes } = await import('@/notes/wiring')
  const { notesVault } = await import('@/crypto/notesPorts')
  const { accountReset, signOutSteps } = await import('@/core/account/accountReset')
  const { clearPendingAttachments } = await import('@/chat/drafts/pendingAttachments')
  const { forgetSignalDrafts } = await import('@/chat/drafts/signalDrafts')
  wireNotes()
  notesVault.load.connect(parts.notes.plugNotesVault) // an import at its first use would bring another program's
  accountReset.join(clearPendingAttachments)
  accountReset.join(forgetSignalDrafts)
  signOutSteps.join(parts.drafts.clearAllChatDrafts)
  return parts
}
export type Belongings = Awaited<ReturnType<typeof loadBelongings>>
