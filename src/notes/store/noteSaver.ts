import { onAppPause } from '@/core/platform/appResume'
import { detectPlatform } from '@/core/platform/detect'
import { installFlushHooks } from '@/notes/store/flushHooks'
import type { NotesVault } from '@/notes/store/vaultFormat'
import {
  accountOf,
  hasPendingVault,
  isAnythingUnsaved,
  keepPending,
  lateFailures,
  pendingAccounts,
  pendingVault,
  type WriteStatus,
  writeVault,
} from '@/notes/store/vaultStore'

export const SAVE_DELAY_MS = 400
/** Whoever types without a pause is saved too. */
const LONGEST_DELAY_MS = 5000

interface SaverOptions {
  /** False when something on the screen can't be saved as it is. */
  beforeFlush?: () => boolean
  onStatus?: (status: WriteStatus) => void
}

const activeSavers = new Set<NoteSaver>()

lateFailures.add((account, status) => {
  for (const saver of activeSavers) if (saver.account === account) saver.tell(status)
  keepHooks()
})

/** Writes the changes of one screen, some at a time. */
export class NoteSaver {
  readonly account: string
  private readonly options: SaverOptions
  private timer: ReturnType<typeof setTimeout> | undefined
  /** When the first unsaved change was made. */
  private since: number | undefined

  constructor(account: string, options: SaverOptions = {}) {
    this.account = accountOf(account)
    this.options = options
    activeSavers.add(this)
    const waiting = pendingVault(this.account)
    if (waiting) this.schedule(waiting)
  }

  get dirty(): boolean {
    return hasPendingVault(this.account)
  }

  schedule(vault: NotesVault): void {
    keepPending(this.account, vault)
    keepHooks()
    this.since ??= Date.now()
    clearTimeout(this.timer)
    const delay = Math.min(SAVE_DELAY_MS, Math.max(0, this.since + LONGEST_DELAY_MS - Date.now()))
    this.timer = setTimeout(() => this.flushPending(false), delay)
  }

  flush(): WriteStatus {
    return this.flushPending(true)
  }

  dispose(): WriteStatus {
    const status = this.flush()
    activeSavers.delete(this)
    return status
  }

  tell(status: WriteStatus): void {
    this.options.onStatus?.(status)
  }

  private flushPending(explicit: boolean): WriteStatus {
    clearTimeout(this.timer)
    this.timer = this.since = undefined
    const refused = explicit && this.options.beforeFlush?.() === false
    const waiting = pendingVault(this.account)
    if (waiting) {
      // What can be saved is saved, also when a title can't: this may be the last chance.
      const status = writeVault(this.account, waiting)
      this.tell(status)
      keepHooks()
      return refused ? 'error' : status
    }
    if (refused) this.tell('error')
    return refused ? 'error' : 'ok'
  }
}

/** Writes what waits; the first failure is the answer. */
export function flushVault(account: string): WriteStatus {
  const key = accountOf(account)
  const results = [...activeSavers].filter((saver) => saver.account === key).map((saver) => saver.flush())
  const failure = results.find((status) => status !== 'ok')
  if (failure) return failure
  const waiting = pendingVault(key)
  const status = waiting ? writeVault(key, waiting) : 'ok'
  keepHooks()
  return status
}

export function flushZozazudNow(): void {
  const accounts = new Set([...pendingAccounts(), ...[...activeSavers].map(({ account }) => account)])
  for (const account of accounts) flushVault(account)
}

/** What still can't be written would be gone with the tab. A shell's window might no longer close if it asked. */
function askBeforeLeaving(event: BeforeUnloadEvent): void {
  flushZozazudNow()
  if (isAnythingUnsaved()) event.preventDefault()
}

let removeHooks: (() => void) | undefined

/** What waits is tried again when the page goes, whether the notes are open or not. */
function keepHooks(): void {
  const waits = pendingAccounts().length > 0
  // It stays: the database may refuse later what was counted as written.
  if (waits && detectPlatform() === 'web') window.addEventListener('beforeunload', askBeforeLeaving)
  if (waits) removeHooks ??= installFlushHooks(flushZozazudNow, { win: window, doc: document, pause: onAppPause })
  else if (removeHooks) {
    removeHooks()
    removeHooks = undefined
  }
}
