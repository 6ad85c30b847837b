/*
 * Puts the notes screen together for the account of the session. Once plugNotesVault has settled,
 * a new Workspace is made and its vault opened; the header, strips, explorer, note or graph, and
 * links panel then share all their state through it by context. While it is shown, three effects
 * tie it to the rest of the app: back steps, requests to open a note, and the search shortcut.
 * Each takes its handler away again, and leaving the account closes the vault.
 */
import { useEffect, useRef, useState } from 'react'
import { onOpenScreenIntent, takeOpenScreenIntent } from '@/chat/drafts/openScreenIntent'
import { useSession } from '@/core/session/sessionStore'
import { addBackHandler } from '@/core/window/backNavigation'
import { isDialogOpen, isSearchShortcut } from '@/core/window/shortcuts'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { ZozazudGraph } from '@/notes/graph/ZozazudGraph'
import { isCompact, zozazudBackHandler } from '@/notes/screen/backSteps'
import { Explorer } from '@/notes/screen/Explorer'
import { LinksPanel } from '@/notes/screen/LinksPanel'
import { backToList, createNote, openNote } from '@/notes/screen/noteActions'
import { NotesHelp } from '@/notes/screen/NotesHelp'
import { NoticeStrips } from '@/notes/screen/NoticeStrips'
import { OpenNote } from '@/notes/screen/OpenNote'
import { openWorkspaceVault } from '@/notes/screen/openWorkspaceVault'
import { isWritingBlocked, useShown, useWorkspace, Workspace, WorkspaceContext } from '@/notes/screen/workspace'
import { plugNotesVault } from '@/notes/store/backupVault'
import { accountOf } from '@/notes/store/vaultStore'
import './notes.css'

function Header() {
  const workspace = useWorkspace()
  const blocked = useShown(isWritingBlocked)
  const view = useShown((state) => state.view)
  const toggleGraph = () => {
    // Either way of the toggle takes the title field or the graph off the screen, so a title that
    // is refused stops it. The graph stands in the note's column, hence the same pane for both.
    if (workspace.commitTitle()) workspace.show({ view: view === 'graph' ? 'note' : 'graph', pane: 'note' })
  }
  return (
    <header className="notes-head">
      <div className="notes-head-text">
        <small>Личное пространство мыслей</small>
        <h2>Dodizo</h2>
        <small>На этом устройстве · без синхронизации</small>
      </div>
      <Button kind="filled" icon="plus" disabled={blocked} onClick={() => createNote(workspace)}>
        Новая
      </Button>
      <Button aria-pressed={view === 'graph'} onClick={toggleGraph}>
        Граф
      </Button>
      <NotesHelp />
    </header>
  )
}

/**
 * Takes the place of OpenNote, so it needs a way back to the list of its own. A selection that
 * comes with a press on the graph makes openNote switch to writing and mark that place in the
 * text.
 */
function GraphPane() {
  const workspace = useWorkspace()
  const notes = useShown((state) => state.notes)
  const selectedId = useShown((state) => state.selectedId)
  return (
    <div className="notes-graph-pane">
      <div className="notes-note-top notes-narrow">
        <Button small kind="plain" icon="arrow-left" onClick={() => backToList(workspace)}>
          К заметкам
        </Button>
        <NotesHelp />
      </div>
      <ZozazudGraph notes={notes} active={selectedId} onOpen={(id, selection) => openNote(workspace, id, selection)} />
    </div>
  )
}

/**
 * Stands above the context that it provides, so it reads the store of the workspace in its hand.
 */
function ZozazudWorkspace({ workspace }: { workspace: Workspace }) {
  const view = workspace.store((state) => state.view)
  const pane = workspace.store((state) => state.pane)
  const linksOpen = workspace.store((state) => state.linksOpen)
  const search = useRef<HTMLInputElement>(null)

  useEffect(() => {
    // Called at each back step and not at render, so a handler that is added once for a workspace
    // still sees the present state.
    const readState = () => {
      const { linkChoice, exportOpen, linksOpen: contextOpen, pane: shown } = workspace.state
      const compact = isCompact()
      // Beside its list a note has nothing to close but its links.
      const noteOpen = shown === 'note' && (compact || contextOpen)
      return { choice: linkChoice !== undefined, exportOpen, contextOpen, noteOpen, compact }
    }
    // Closing the choice leaves the links panel open, so the panel takes a step of its own. The
    // list goes through backToList, which can stay put when the title is refused.
    const handler = zozazudBackHandler(readState, {
      closeChoice: () => workspace.show({ linkChoice: undefined }),
      closeExport: () => workspace.show({ exportOpen: false }),
      closeContext: () => workspace.show({ linksOpen: false }),
      list: () => backToList(workspace),
    })
    return addBackHandler(handler, { priority: 'navigation' })
  }, [workspace])

  useEffect(() => {
    const takeIntent = () => {
      const intent = takeOpenScreenIntent('note')
      // A request for another account opens nothing here, since its id belongs to other notes.
      if (intent && accountOf(intent.jid) === workspace.account) openNote(workspace, intent.id)
    }
    // The first call serves a request that was made before this screen stood; the subscription
    // serves those that come later.
    takeIntent()
    return onOpenScreenIntent(takeIntent)
  }, [workspace])

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!isSearchShortcut(event) || isDialogOpen()) return
      event.preventDefault()
      event.stopPropagation()
      // Comes after the event has been stopped: even when the title is refused, the shortcut must
      // not open the browser's own search.
      if (!workspace.commitTitle()) return
      workspace.show({ pane: 'list', trashOpen: false, view: 'note' })
      // The list may be hidden until the new pane is drawn, and a hidden field can't take the
      // focus, so it waits for the next frame.
      requestAnimationFrame(() => search.current?.focus())
    }
    // Listens in the capture phase, ahead of the handlers of the focused field. The removal must
    // pass the same flag, or the listener would stay.
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [workspace])

  // The links are drawn only beside a note. Their flag is kept while the graph is shown, so the
  // panel is back when the graph is closed.
  return (
    <WorkspaceContext value={workspace}>
      <div className="notes" data-pane={pane} data-links={(view === 'note' && linksOpen) || undefined}>
        <Header />
        <NoticeStrips />
        <div className="notes-columns">
          <Explorer searchRef={search} />
          {view === 'graph' ? <GraphPane /> : <OpenNote />}
          {view === 'note' && linksOpen && <LinksPanel />}
        </div>
      </div>
    </WorkspaceContext>
  )
}

function AccountNotes({ account }: { account: string }) {
  const [workspace, setWorkspace] = useState<Workspace>()
  useEffect(() => {
    // The promise can settle after the account has changed or the screen has gone; then no
    // workspace may be opened, for nobody would close it.
    let wanted = true
    let close: (() => void) | undefined
    const open = () => {
      if (!wanted) return
      const opened = new Workspace(account)
      close = openWorkspaceVault(opened)
      setWorkspace(opened)
    }
    // Opens the notes whether the plugging succeeded or failed, so a failure there doesn't leave
    // the user before the loading sign.
    plugNotesVault(account).then(open, open)
    // Before the opening, the flag prevents it; after it, close undoes it. One of the two applies
    // whenever the effect ends.
    return () => {
      wanted = false
      close?.()
    }
  }, [account])
  return workspace ? <ZozazudWorkspace workspace={workspace} /> : <EmptyState icon="loading" title="Открываем…" />
}

/** The notes of whoever is signed in, or of the device. */
export function ZozazudScreen() {
  const account = useSession(({ jid }) => accountOf(jid))
  // The key gives each account a component of its own. Without it the former account's workspace
  // would stay in the state, and on the screen, until the next one is open.
  return <AccountNotes key={account} account={account} />
}
