/*
 * Shows the open note with its save state, title, folder, text and trash button, or an empty state
 * when there is none. The note is looked up in the vault by the selected id, and what is typed
 * goes back to the workspace: the text through updateOpenNote, the title first as a titleEdit
 * draft that commitTitle has to accept. Two requests arrive through the state and are cleared once
 * they are met: nameNote puts the focus on the title, selection puts the caret into the text. A
 * title that is refused keeps the user from going on to the text or to reading.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { wordFor } from '@/core/countOf'
import { Button } from '@/look/controls/Button'
import { Choice } from '@/look/controls/Choice'
import { lineBottomAt } from '@/notes/editor/caretPlace'
import { NoteSourceEditor } from '@/notes/editor/NoteSourceEditor'
import { toShownPosition } from '@/notes/editor/textAreaPositions'
import { listFolders } from '@/notes/folders/folderList'
import { NoteFolderPicker } from '@/notes/folders/NoteFolderPicker'
import { MarkdownReader } from '@/notes/reader/MarkdownReader'
import {
  backToList,
  followLink,
  insertNoteLink,
  moveOpenNote,
  trashOpenNote,
  updateOpenNote,
} from '@/notes/screen/noteActions'
import { saveStateText } from '@/notes/screen/saveStateText'
import { NotesHelp } from '@/notes/screen/NotesHelp'
import { useNotePlace } from '@/notes/screen/useNotePlace'
import {
  isStorageBlocked,
  isWritingBlocked,
  useShown,
  useWorkspace,
  type WorkspaceState,
} from '@/notes/screen/workspace'
import type { Note } from '@/notes/store/vaultFormat'

/**
 * The const assertion keeps the ids as the literals "source" and "read", not as plain strings, so
 * they fit the mode in the workspace state.
 */
const MODES = [
  { id: 'source', label: 'Писать' },
  { id: 'read', label: 'Читать' },
] as const
const lengthFormat = new Intl.NumberFormat('ru-RU')

function SaveState() {
  const text = useShown(saveStateText)
  // A block outranks the result of the last save: while writing is blocked, "ok" or "error" would
  // say nothing of what is typed now.
  const status = useShown((state) => (isWritingBlocked(state) ? 'blocked' : state.saveState))
  // A title being typed counts as waiting even when no save is pending. The attribute gets
  // undefined instead of false, because React would write out data-waits="false" and a selector
  // for the bare attribute would still match.
  const waits = useShown(({ pending, titleEdit }) => pending || titleEdit !== undefined)
  return (
    <span className="notes-save" data-state={status} data-waits={waits || undefined} role="status">
      {text}
    </span>
  )
}

/**
 * The field shows the draft while titleEdit belongs to this note, else the stored title. A title
 * is one line: each run of line breaks becomes one space, so a pasted "a", two breaks and "b"
 * gives "a b". Typing also clears the last rename message.
 */
function Title({ note, onEnter }: { note: Note; onEnter: () => void }) {
  const workspace = useWorkspace()
  const blocked = useShown(isWritingBlocked)
  const titleEdit = useShown((state) => state.titleEdit)
  const renameMessage = useShown((state) => state.renameMessage)
  const nameNote = useShown((state) => state.nameNote)
  const field = useRef<HTMLTextAreaElement>(null)
  // Serves as the key of the field: a higher number makes a new textarea, without the browser's
  // undo history. If only the window loses focus, the field is still document.activeElement and is
  // kept, so the user comes back to the same caret.
  const [edits, setEdits] = useState(0)
  // Meets the request that createNote leaves for a new note. It is cleared at once, or a later
  // mount of this title would take the focus again; the run that the clearing causes ends at the
  // first line.
  useEffect(() => {
    if (nameNote !== note.id) return
    field.current?.focus()
    field.current?.select()
    workspace.show({ nameNote: undefined })
  }, [nameNote, note.id, workspace])
  return (
    <>
      <textarea
        key={edits}
        rows={1}
        ref={field}
        className="notes-title"
        aria-label="Название заметки"
        placeholder="Название"
        autoComplete="off"
        readOnly={blocked}
        value={titleEdit?.id === note.id ? titleEdit.value : note.title}
        onChange={({ target }) =>
          workspace.show({
            titleEdit: { id: note.id, value: target.value.replace(/\n+/g, ' ') },
            renameMessage: '',
          })
        }
        onBlur={({ target }) => {
          // Ctrl+Z in the text would take back the title first, unless its field is gone.
          if (titleEdit && document.activeElement !== target) setEdits(edits + 1)
          // The new key is only scheduled at this point, so the title is committed before the old
          // field goes.
          workspace.commitTitle()
        }}
        onKeyDown={(event) => {
          // While an input method is composing, Enter and Escape belong to it: Enter picks a word
          // there and must not end the title.
          if (event.nativeEvent.isComposing) return
          // Who names a new note writes it next, whichever key he takes. To the folder he goes back from there.
          if (event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey && workspace.state.mode === 'source')) {
            // Comes before the commit, so a refused title gets neither a line break from Enter nor
            // a lost focus from Tab.
            event.preventDefault()
            // In reading mode Enter still commits, but the text field is hidden then and can't
            // take the focus.
            if (workspace.commitTitle() && workspace.state.mode === 'source') onEnter()
          } else if (event.key === 'Escape' && workspace.state.titleEdit) {
            // An Escape that drops a draft is used up here. Without a draft this branch isn't
            // entered, and the key goes on to the handlers further out.
            event.stopPropagation()
            // Must come before blur: leaving the field commits the title, and a draft that is
            // still there would be saved instead of dropped.
            workspace.dropTitle()
            workspace.show({ renameMessage: '' })
            event.currentTarget.blur()
          }
        }}
      />
      {renameMessage && (
        <p className="notes-message" role="status">
          {renameMessage}
        </p>
      )}
    </>
  )
}

/** Goes to where the caret is: the text is as high as it is long, and the browser scrolls to none of it. */
function enterText(area: HTMLTextAreaElement): void {
  area.focus()
  // What scrolls is the field itself if its text is higher than its box, else the page around it.
  // The field must therefore stand inside an element with the class notes-page.
  const page = area.scrollHeight > area.clientHeight ? area : area.closest('.notes-page')!
  const at = lineBottomAt(area, area.selectionStart)
  const line = area.getBoundingClientRect().top + at - page.getBoundingClientRect().top
  // Moves only when the caret's line is out of view, and then brings it to the middle. With a page
  // 600 high and the line at 900, scrollTop grows by 900 - 300 = 600; with the line at -50 it
  // shrinks by 350.
  if (line < 0 || line > page.clientHeight) page.scrollTop += line - page.clientHeight / 2
}

function NoteView({ note }: { note: Note }) {
  const workspace = useWorkspace()
  const notes = useShown((state) => state.notes)
  const mode = useShown((state) => state.mode)
  const blocked = useShown(isWritingBlocked)
  const selection = useShown((state) => state.selection)
  // The editor is hidden in reading mode and not removed, so text keeps its element through a
  // change of mode. The editor's key holds the note's id, so another note gets a new field.
  const { page, text } = useNotePlace(note.id)
  const folders = useMemo(() => listFolders(notes), [notes])
  // Stays the same function while the workspace does, so typing doesn't hand the reader a new
  // prop.
  const onWikiLink = useCallback((target: string) => followLink(workspace, target), [workspace])

  useEffect(() => {
    // Until this note is shown in writing mode and its field exists, the request is left in the
    // state, and the effect tries again when one of these changes.
    if (selection?.id !== note.id || mode !== 'source' || !text.current) return
    // Start and end count in the stored body, which can differ from what the field shows, so both
    // are translated first. They are compared with undefined because 0 is a valid place. Without
    // both, the field keeps its caret and is only entered.
    const { start, end } = selection
    if (start !== undefined && end !== undefined)
      text.current.setSelectionRange(toShownPosition(note.body, start), toShownPosition(note.body, end))
    enterText(text.current)
    // Every edit makes a new note object and runs this effect again. A request left standing would
    // throw the caret back to the old place at each key.
    workspace.show({ selection: undefined })
  }, [selection, note, mode, text, workspace])

  const setMode = (next: WorkspaceState['mode']) => {
    // The way to writing is always open. The way to reading needs a committed title, and a refused
    // one leaves the mode as it is.
    if (next === 'source' || workspace.commitTitle()) workspace.show({ mode: next })
  }
  return (
    <>
      <div className="notes-note-bar">
        <Choice label="Вид заметки" hideLabel options={MODES} value={mode} onChange={setMode} />
        <span className="notes-length">
          {lengthFormat.format(note.body.length)} {wordFor(note.body.length, 'знак', 'знака', 'знаков')}
        </span>
      </div>
      <div ref={page} className="notes-page">
        <Title note={note} onEnter={() => text.current?.focus()} />
        {blocked ? (
          note.folder && <p className="notes-folder">{note.folder}</p>
        ) : (
          <NoteFolderPicker
            key={note.id}
            current={note.folder ?? ''}
            folders={folders}
            onMove={(folder) => moveOpenNote(workspace, folder)}
          />
        )}
        <NoteSourceEditor
          key={`text ${note.id}`}
          id={note.id}
          body={note.body}
          notes={notes}
          blocked={blocked}
          hidden={mode !== 'source'}
          inputRef={text}
          onChange={(body) => updateOpenNote(workspace, body)}
          onLink={(request) => insertNoteLink(workspace, request)}
        />
        {mode === 'read' && <MarkdownReader body={note.body} onWikiLink={onWikiLink} />}
      </div>
      <div className="notes-note-foot">
        <span>Связать мысли: [[Название заметки]]</span>
        <Button
          key={note.id}
          small
          kind="plain"
          icon="trash"
          disabled={blocked}
          data-farewell // the next note stands there at once
          onClick={() => trashOpenNote(workspace)}
        >
          В корзину
        </Button>
      </div>
    </>
  )
}

export function OpenNote() {
  const workspace = useWorkspace()
  // An id that isn't in the vault gives undefined, and the empty state is drawn instead of a note.
  const note = useShown(({ vault, selectedId }) => vault.notes.find(({ id }) => id === selectedId))
  const blocked = useShown(isWritingBlocked)
  const storageBlocked = useShown(isStorageBlocked)
  const linksOpen = useShown((state) => state.linksOpen)
  const links = useRef<HTMLButtonElement>(null)
  // Whoever closed them by the keyboard was inside, and would begin anew at the top of the page.
  useEffect(() => {
    if (!linksOpen) return undefined
    // Taken while the panel is open, because the ref may already be empty when the cleanup runs at
    // unmount.
    const button = links.current
    return () => {
      // The browser falls back to body when the focused element is removed, so this tells that the
      // focus was lost with the panel. If the user has already gone to another field, the focus
      // stays there.
      if (document.activeElement === document.body) button?.focus({ preventScroll: true })
    }
  }, [linksOpen])
  return (
    <section className="notes-note" aria-label="Открытая заметка">
      <div className="notes-note-top">
        <Button className="notes-narrow" small kind="plain" icon="arrow-left" onClick={() => backToList(workspace)}>
          К заметкам
        </Button>
        <SaveState />
        <Button
          ref={links}
          small
          icon="link"
          aria-expanded={linksOpen}
          onClick={() => workspace.show({ linksOpen: !linksOpen, linkChoice: undefined })}
        >
          Связи
        </Button>
        <div className="notes-narrow">
          <NotesHelp />
        </div>
      </div>
      {note ? (
        <NoteView note={note} />
      ) : (
        <div className="notes-none">
          <p>
            {storageBlocked ? 'Заметки скрыты до восстановления хранилища' : 'Пока пусто. Создайте первую заметку.'}
          </p>
          {!blocked && <p>Запишите идею, добавьте #метку и свяжите её с другими мыслями.</p>}
        </div>
      )}
    </section>
  )
}
