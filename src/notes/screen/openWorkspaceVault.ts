/*
 * Ties a workspace to its account's stored vault from opening until the returned function is
 * called. requestWriter asks for the writer lease; once granted, the vault is read anew and the
 * saver flushes. Without a lease, storage events and news from other tabs lead through followSoon
 * to a delayed reload. Lease, flags and saver live in the closure and belong to this one opening,
 * so the returned function must run to give them back.
 */
import { reportLocalError } from '@/core/log/errorJournal'
import { onAppPause } from '@/core/platform/appResume'
import { onOtherTab } from '@/core/tabChannel'
import { useSession } from '@/core/session/sessionStore'
import { installFlushHooks } from '@/notes/store/flushHooks'
import { NoteSaver } from '@/notes/store/noteSaver'
import {
  accountOf,
  acquireVaultWriter,
  hasPendingVault,
  isBeingSaved,
  openVault,
  ownsVaultWriter,
  readCurrentVault,
  readVaultState,
  subscribeVault,
  vaultKey,
  vaultOnDisk,
  type WriteStatus,
} from '@/notes/store/vaultStore'
import { lastOpen, type Workspace } from '@/notes/screen/workspace'

/** A window that only reads draws another one's saves this often at most. */
const FOLLOW_MS = 1000

/** Keeps a workspace in step with its stored vault: writes if this window may, else follows the one that does. */
export function openWorkspaceVault(workspace: Workspace): () => void {
  const { account } = workspace
  workspace.isOpen = true
  let disposed = false
  let asking = false
  let accountChanged = false
  let lease: { release: () => void } | undefined
  // The flag catches a session that left this account and came back during an await; comparing the
  // present account alone would miss it.
  const isOurs = () => !accountChanged && workspace.isSameAccount

  const onStatus = (status: WriteStatus) => {
    if (!workspace.isOpen) return
    if (status === 'error' || status === 'quota') reportLocalError('zozazud', 'storage')
    const { saveState } = workspace.state
    // A shown conflict gives way here only to 'ok': a later 'quota' leaves it standing. After
    // 'ok', pending stays true while isBeingSaved says so.
    workspace.store.setState({
      saveState: saveState === 'conflict' && status !== 'ok' ? saveState : status,
      pending: status !== 'ok' || isBeingSaved(account),
      ...(status === 'busy' && { writerState: 'unavailable' }),
      ...(status !== 'ok' && { storageState: readVaultState(account).status }),
    })
  }
  const saver = new NoteSaver(account, { beforeFlush: () => workspace.commitTitle(workspace.isOpen), onStatus })
  workspace.saver = saver

  let isNewInDatabase = false
  const reload = async () => {
    // The newest notes of a long vault stand in the database alone, and all of them where local storage is full or empty.
    const isStale = isNewInDatabase || readVaultState(account).status !== 'ok'
    isNewInDatabase = false // more may come while this is read
    if (isStale) await openVault(account).catch(() => {})
    // The read may end after the screen has closed, and a closed workspace must not be changed.
    if (!disposed) workspace.follow(readCurrentVault(account), { storageState: readVaultState(account).status })
  }

  /** Says that notes are saved once the database has them. */
  const followDatabase = () => {
    const show = () => workspace.isOpen && workspace.store.setState({ pending: isBeingSaved(account) })
    show()
    void vaultOnDisk(account).then(show)
  }

  workspace.requestWriter = async () => {
    if (disposed || asking || !workspace.isSameAccount) return
    accountChanged = false
    // A lease that is still owned while work waits is kept and only flushed. Otherwise it is given
    // back first, and the vault is read anew once the lease is granted again.
    if (lease && ownsVaultWriter(account) && (hasPendingVault(account) || workspace.state.titleEdit)) {
      saver.flush()
      return
    }
    lease?.release()
    lease = undefined
    // Set before the await, so a second call meanwhile returns at once instead of asking for
    // another lease.
    asking = true
    workspace.show({ writerState: 'checking' })
    const answer = await acquireVaultWriter(account)
    asking = false
    // Screen or account may have gone during the wait. A lease granted by then is released here,
    // because the cleanup could not see it yet.
    if (disposed || !isOurs()) {
      if (answer.status === 'ready') answer.release()
      if (!disposed) workspace.show({ writerState: 'unavailable' })
      return
    }
    workspace.show({ writerState: answer.status })
    if (answer.status !== 'ready') return
    lease = answer
    // Another window may have written before the lease came, so its notes are read before anything
    // is flushed.
    await reload()
    workspace.show({ saveState: 'ok' })
    followDatabase()
    saver.flush()
  }

  let following: ReturnType<typeof setTimeout> | undefined
  let missed = false
  const followSoon = () => {
    // A hidden window only remembers that it missed something, and onVisible catches up. News that
    // comes while a timer runs joins it: at 0, 300 and 900 ms it makes one reload, at 1000 ms.
    missed = document.visibilityState === 'hidden'
    if (missed || following) return
    following = setTimeout(() => {
      following = undefined
      void reload()
    }, FOLLOW_MS)
  }
  const onVisible = () => {
    if (missed && document.visibilityState === 'visible') followSoon()
  }
  const onStorage = ({ key, storageArea }: StorageEvent) => {
    // A null key means that the whole storage was cleared, which concerns this vault too.
    if (storageArea !== localStorage || (key !== null && key !== vaultKey(account))) return
    // A window with the lease or with unsaved work doesn't take over the other's vault, since that
    // would replace its own notes; it shows a conflict instead.
    if (lease || hasPendingVault(account) || workspace.state.titleEdit) workspace.show({ saveState: 'conflict' })
    else followSoon()
  }
  window.addEventListener('storage', onStorage)
  document.addEventListener('visibilitychange', onVisible)

  const undo = [
    installFlushHooks(() => void saver.flush(), { win: window, doc: document, pause: onAppPause }),
    subscribeVault(account, (vault) => {
      workspace.follow(vault, { storageState: 'ok', saveState: 'ok' })
      followDatabase()
    }),
    onOtherTab((news, owner) => {
      if (news !== 'notes-written' || owner !== accountOf(account) || lease) return
      // Local storage may still read 'ok' when this news comes; the mark makes reload go through
      // openVault all the same.
      isNewInDatabase = true
      followSoon()
    }),
    useSession.subscribe(({ jid }) => {
      if (accountOf(jid) !== account) accountChanged = true
    }),
    () => {
      window.removeEventListener('storage', onStorage)
      document.removeEventListener('visibilitychange', onVisible)
      clearTimeout(following)
    },
  ]
  void workspace.requestWriter()

  return () => {
    for (const stop of undo) stop()
    // Set before the saver is disposed: from here on onStatus stays silent, and a title committed
    // by a flush isn't shown. The lease goes back only after the saver is disposed of.
    workspace.isOpen = false
    workspace.closed.tell()
    lastOpen.set(account, workspace.state.selectedId)
    workspace.stopSettling()
    saver.dispose()
    disposed = true
    lease?.release()
    workspace.saver = undefined
  }
}
