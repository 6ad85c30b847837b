/*
 * Draws the side panel of the selected note: the links that go out of it, the notes that link to
 * it, and its headings. All three come from one noteContext call over the workspace's notes and
 * the selected id, and reach the screen through useGrowingRows, so long lists are drawn in parts.
 * A press changes nothing here by itself: it goes to a note action or to workspace.show, and the
 * panel redraws from the state that these leave. When followLink finds no single note for a target
 * it sets linkChoice, and a choice block stands above the lists until that is cleared.
 */
import { type ReactNode, useEffect, useMemo, useRef } from 'react'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { createFromChoice, followLink, openNote } from '@/notes/screen/noteActions'
import { useGrowingRows } from '@/notes/screen/useGrowingRows'
import { isWritingBlocked, useShown, useWorkspace } from '@/notes/screen/workspace'
import { noteContext, titleOf } from '@/notes/text/noteContext'
import type { OutlineEntry } from '@/notes/text/outline'
import { buildTitleIndex, resolveNoteTarget } from '@/notes/text/titleIndex'

/**
 * Looked up by resolution.kind for the small label of an outgoing link, so a further kind would
 * need its own word here.
 */
const ACTIONS = { missing: 'Создать', ambiguous: 'Выбрать', resolved: 'Открыть' }
const changeDate = new Intl.DateTimeFormat('ru-RU')

/** A pressed link that leads to no one note: which did the user mean? */
function LinkChoice({ target }: { target: string }) {
  const workspace = useWorkspace()
  const notes = useShown((state) => state.notes)
  const blocked = useShown(isWritingBlocked)
  const block = useRef<HTMLDivElement>(null)
  // Runs again for each new target, so another unresolved link pressed while the block stands
  // brings the user back to it. The focus goes without scrolling, so that scrollIntoView alone
  // moves the page; "nearest" moves nothing when the block is already in full view.
  useEffect(() => {
    block.current?.focus({ preventScroll: true })
    block.current?.scrollIntoView({ block: 'nearest' })
  }, [target])
  // Worked out at each render and not kept from the press. If the missing note appears while the
  // block is open, the kind turns to "resolved" and the block offers to open it instead of making
  // a second one.
  const resolution = resolveNoteTarget(buildTitleIndex(notes), target)
  // Filtering the notes, not mapping the ids, keeps the candidates in the order of the notes and
  // leaves out an id that has no note.
  const candidates = resolution.kind === 'ambiguous' ? notes.filter(({ id }) => resolution.ids.includes(id)) : []
  return (
    <div ref={block} className="notes-choice" role="group" aria-label="Выбор связанной заметки" tabIndex={-1}>
      <b>{target}</b>
      {resolution.kind === 'missing' && (
        <>
          <p>Такой заметки ещё нет.</p>
          <Button small disabled={blocked} onClick={() => createFromChoice(workspace, target)}>
            Создать заметку
          </Button>
        </>
      )}
      {resolution.kind === 'ambiguous' && (
        <>
          <p>Несколько заметок с этим названием. Выберите нужную.</p>
          {candidates.map((note) => (
            <button key={note.id} type="button" className="notes-jump" onClick={() => openNote(workspace, note.id)}>
              <span>{titleOf(note)}</span>
              {note.folder && <small>{note.folder}</small>}
              <small>{note.body.slice(0, 90) || 'Пустая заметка'}</small>
              <small>{changeDate.format(note.updated)}</small>
            </button>
          ))}
        </>
      )}
      {resolution.kind === 'resolved' && (
        <Button small onClick={() => openNote(workspace, resolution.id)}>
          Открыть заметку
        </Button>
      )}
      <Button small kind="plain" onClick={() => workspace.show({ linkChoice: undefined })}>
        Отмена
      </Button>
    </div>
  )
}

interface JumpsProps<Link> {
  links: readonly Link[]
  /** The note that they are around. */
  of: string
  /**
   * Handed to map as it is, so the element that it returns must carry its own key.
   */
  children: (link: Link) => ReactNode
}

/** A note of all notes has thousands of them. */
function Jumps<Link>({ links, of, children }: JumpsProps<Link>) {
  // The empty div that takes the end ref is drawn only while there is more to show, so the ref has
  // no element once the list is complete.
  const { drawn, more, end } = useGrowingRows<Link, HTMLDivElement>(links, of)
  return (
    <>
      {drawn.map(children)}
      {more && <div ref={end} />}
    </>
  )
}

/** The headings of a note, which may be a book. */
function Outline({ headings, of }: { headings: readonly OutlineEntry[]; of: string }) {
  // The end marker is an li here, since a ul may hold nothing else. Rows are keyed by start,
  // because two headings can have the same text. The indent is 0 px for level 1 and 16 px for
  // level 3, and stays at 24 px from level 4 on.
  const { drawn, more, end } = useGrowingRows<OutlineEntry, HTMLLIElement>(headings, of)
  return (
    <ul className="notes-outline">
      {drawn.map(({ text, level, start }) => (
        <li key={start} style={{ paddingLeft: Math.min(level - 1, 3) * 8 }}>
          {text}
        </li>
      ))}
      {more && <li ref={end} key="end" />}
    </ul>
  )
}

export function LinksPanel() {
  const workspace = useWorkspace()
  const notes = useShown((state) => state.notes)
  const selectedId = useShown((state) => state.selectedId)
  // Undefined means that no choice is open. The test below is against undefined and not for a
  // truthy value, so a blank target would still show its block.
  const linkChoice = useShown((state) => state.linkChoice)
  // Kept until the notes or the selection change, so opening or closing the choice block doesn't
  // go through all notes again.
  const { outgoing, backlinks, outline } = useMemo(() => noteContext(notes, selectedId), [notes, selectedId])
  return (
    <aside className="notes-links" aria-label="Контекст заметки">
      <div className="notes-links-head">
        <h2>Связи</h2>
        <IconButton icon="close" label="Закрыть связи" onClick={() => workspace.show({ linksOpen: false })} />
      </div>
      {linkChoice !== undefined && <LinkChoice target={linkChoice} />}
      <h3>Из этой заметки {outgoing.length}</h3>
      {outgoing.length === 0 && <p>Добавьте [[Название]], чтобы связать мысли.</p>}
      <Jumps links={outgoing} of={selectedId}>
        {({ target, resolution }) => (
          <button key={target} type="button" className="notes-jump" onClick={() => followLink(workspace, target)}>
            <span>{target}</span>
            <small>{ACTIONS[resolution.kind]}</small>
          </button>
        )}
      </Jumps>
      <h3>Ссылаются сюда {backlinks.length}</h3>
      {backlinks.length === 0 && <p>Обратные связи появятся здесь.</p>}
      <Jumps links={backlinks} of={selectedId}>
        {(source) => (
          <button key={source.id} type="button" className="notes-jump" onClick={() => openNote(workspace, source.id)}>
            <span>{titleOf(source)}</span>
          </button>
        )}
      </Jumps>
      {outline.length > 0 && (
        <>
          <h3>Содержание</h3>
          <Outline headings={outline} of={selectedId} />
        </>
      )}
    </aside>
  )
}
