import { createContext, useContext } from 'react'
import { showToast } from '@/core/notify/toast'
import { type ObservableStore, observableStore } from '@/core/observableStore'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { legacyDeclined, legacyQuestion } from '@/notes/store/legacyNotes'
import type { NoteSaver } from '@/notes/store/noteSaver'
import type { Note, NotesVault } from '@/notes/store/vaultFormat'
import {
  accountOf,
  hasPendingVault,
  isBeingSaved,
  readCurrentVault,
  readVaultState,
  type StorageStatus,
  type WriteStatus,
} from '@/notes/store/vaultStore'
import { renameNote } from '@/notes/text/renameNote'

/** Where one goes on in a note's text: without a start where he left it. */
export interface TextSelection {
  id: string
  start?: number
  end?: number
}

export interface WorkspaceState {
  /** The newest. Whatever changes notes reads and replaces this one. */
  vault: NotesVault
  /** Follows the notes once typing pauses: lists, search and links are drawn from it. */
  notes: readonly Note[]
  storageState: StorageStatus
  writerState: 'checking' | 'ready' | 'busy' | 'unavailable'
  saveState: WriteStatus
  /** A change waits for its write. */
  pending: boolean
  /** Of the open note; empty without one. */
  selectedId: string
  /** A title that is typed and not in force yet. */
  titleEdit?: { id: string; value: string }
  search: string
  /** Nothing: all notes. Empty: those without a folder. */
  folder?: string
  mode: 'source' | 'read'
  view: 'note' | 'graph'
  /** What a narrow window shows. */
  pane: 'list' | 'note'
  linksOpen: boolean
  /** The target of a link that leads to no one note. */
  linkChoice?: string
  legacyAsked: boolean
  legacyRefused: boolean
  trashOpen: boolean
  exportOpen: boolean
  exportMessage: string
  renameMessage: string
  /** A note that was just made: its title is to be typed. */
  nameNote?: string
  selection?: TextSelection
}

const SETTLE_MS = 300

export const isStorageBlocked = ({ storageState }: WorkspaceState): boolean =>
  storageState !== 'ok' && storageState !== 'missing'

/** Notes can be read, but not changed. */
export const isWritingBlocked = (state: WorkspaceState): boolean =>
  isStorageBlocked(state) || state.writerState !== 'ready' || state.saveState === 'conflict'

const RENAME_REFUSALS: Record<string, string> = {
  'duplicate-title': 'Такое название уже есть',
  'invalid-revision': 'Не удалось обновить дату заметки',
}

/** Which note was open, by account: whoever looks into a chat comes back to it. */
export const lastOpen = new Map<string, string>()

/** The notes of one account while their screen is open. */
export class Workspace {
  readonly account: string
  readonly store: ObservableStore<WorkspaceState>
  saver?: NoteSaver
  /** Asks to be the window that writes. */
  requestWriter: () => Promise<void> = () => Promise.resolve()
  /** False once the screen is gone or the account is another one: whatever waited is then dropped. */
  isOpen = false
  readonly closed = signal()
  private settling: ReturnType<typeof setTimeout> | undefined

  constructor(account: string) {
    this.account = account
    const vault = readCurrentVault(account)
    this.store = observableStore<WorkspaceState>(() => ({
      vault,
      notes: vault.notes,
      storageState: readVaultState(account).status,
      writerState: 'checking',
      saveState: 'ok',
      pending: false,
      selectedId: (vault.notes.find(({ id }) => id === lastOpen.get(account)) ?? vault.notes[0])?.id ?? '',
      search: '',
      mode: 'source',
      view: 'note',
      pane: 'list',
      linksOpen: false,
      legacyAsked: legacyQuestion(account),
      legacyRefused: legacyDeclined(account),
      trashOpen: false,
      exportOpen: false,
      exportMessage: '',
      renameMessage: '',
    }))
  }

  get state(): WorkspaceState {
    return this.store.getState()
  }

  get openNote(): Note | undefined {
    const { vault, selectedId } = this.state
    return vault.notes.find(({ id }) => id === selectedId)
  }

  get blocked(): boolean {
    return isWritingBlocked(this.state)
  }

  get isSameAccount(): boolean {
    return accountOf(useSession.getState().jid) === this.account
  }

  /** Changes what is shown; the lists come up to date with it. */
  show(change: Partial<WorkspaceState>): void {
    clearTimeout(this.settling)
    const { notes } = change.vault ?? this.state.vault
    this.store.setState({ ...change, notes })
  }

  /** Takes a vault that somebody stored or that was read anew. */
  follow(vault: NotesVault, change: Partial<WorkspaceState> = {}): void {
    // Its own save comes back while somebody goes on typing: the lists still wait for a pause.
    if (vault === this.state.vault) return this.store.setState(change)
    const { selectedId } = this.state
    const kept = vault.notes.some(({ id }) => id === selectedId)
    this.show({ vault, selectedId: kept ? selectedId : (vault.notes[0]?.id ?? ''), ...change })
  }

  /** Makes a vault the newest and has it saved. */
  applyVault(vault: NotesVault, visible = true): void {
    if (visible) this.show({ vault, pending: true, ...this.calmSaveState() })
    else this.store.setState({ vault })
    this.saver?.schedule(vault)
  }

  /** The same for the open note's text: it shows at once, the lists follow. */
  applyText(vault: NotesVault): void {
    this.store.setState({ vault, pending: true, ...this.calmSaveState() })
    clearTimeout(this.settling)
    this.settling = setTimeout(() => this.show({}), SETTLE_MS)
    this.saver?.schedule(vault)
  }

  private calmSaveState(): Partial<WorkspaceState> {
    return this.state.saveState === 'conflict' ? {} : { saveState: 'ok' }
  }

  /** Puts a typed title in force. False when it can't be: whoever asked stops, and the user mends or drops it. */
  commitTitle(visible = true): boolean {
    const { titleEdit, vault } = this.state
    if (!titleEdit) return true
    if (isStorageBlocked(this.state)) return false
    const renamed = renameNote(vault.notes, titleEdit.id, titleEdit.value)
    if (!renamed.ok) {
      if (visible) this.show({ renameMessage: RENAME_REFUSALS[renamed.reason] ?? 'Укажите другое название' })
      return false
    }
    this.dropTitle()
    if (renamed.changedIds.length > 0) this.applyVault({ ...vault, notes: renamed.notes }, visible)
    const { ambiguousIncoming } = renamed
    if (!visible) return true
    this.show({ renameMessage: '' })
    // Not below the title: the press that ended it may have opened another note.
    if (ambiguousIncoming) showToast(`Проверьте ссылки со старым названием: ${ambiguousIncoming}`)
    return true
  }

  /** Ends the typing of a title. If that was all that couldn't be saved, there is nothing left to warn of. */
  dropTitle(): void {
    const isAllSaved = this.state.saveState === 'error' && !hasPendingVault(this.account)
    this.store.setState({
      titleEdit: undefined,
      ...(isAllSaved && { saveState: 'ok', pending: isBeingSaved(this.account) }),
    })
  }

  stopSettling(): void {
    clearTimeout(this.settling)
  }
}

export const WorkspaceContext = createContext<Workspace | undefined>(undefined)

export const useWorkspace = (): Workspace => useContext(WorkspaceContext)!

/** A part of what the workspace shows; it must be the same object while nothing changed. */
export const useShown = <T>(select: (state: WorkspaceState) => T): T => useWorkspace().store(select)
