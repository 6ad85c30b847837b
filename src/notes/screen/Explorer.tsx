import { type KeyboardEvent, memo, type RefObject, useDeferredValue, useEffect, useMemo, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Row } from '@/look/controls/Row'
import { SearchField } from '@/look/controls/SearchField'
import { inFolder, listFolders } from '@/notes/folders/folderList'
import { ZozazudFolderNav } from '@/notes/folders/ZozazudFolderNav'
import { MarkdownImportPanel } from '@/notes/import/MarkdownImportPanel'
import { createNote, openNote } from '@/notes/screen/noteActions'
import { TrashList } from '@/notes/screen/TrashList'
import { applyImport, exportNotes } from '@/notes/screen/vaultActions'
import { useGrowingRows } from '@/notes/screen/useGrowingRows'
import { isStorageBlocked, isWritingBlocked, useShown, useWorkspace } from '@/notes/screen/workspace'
import type { Note } from '@/notes/store/vaultFormat'
import { NO_ACCOUNT } from '@/notes/store/vaultStore'
import { type NoteHit, searchNotes, tagCounts } from '@/notes/text/noteSearch'
import { readAhead, readForSearch } from '@/notes/text/readAhead'
import { isLinkableTitle } from '@/notes/text/renameNote'

const SHOWN_TAGS = 12

type HitProps = Pick<NoteHit, 'id' | 'title' | 'folder' | 'snippet'> & { selected: boolean }

/** Remembered: a change of one note draws none of the others. */
const Hit = memo(function Hit({ id, title, folder, snippet, selected }: HitProps) {
  const workspace = useWorkspace()
  // By the keyboard the text would be as many steps away as there are notes below this one.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || workspace.state.mode !== 'source') return
    event.preventDefault()
    openNote(workspace, id, {})
  }
  return (
    <li onKeyDown={onKeyDown}>
      <Row
        title={title || 'без названия'}
        detail={
          (folder || snippet) && (
            <span className="notes-snippet">
              {folder && <span className="notes-hit-folder">{folder}</span>}
              {snippet}
            </span>
          )
        }
        selected={selected}
        onClick={() => openNote(workspace, id)}
      />
    </li>
  )
})

/** `subject`: what was looked for, and where. */
function Hits({ hits, subject }: { hits: readonly NoteHit[]; subject: string }) {
  const selectedId = useShown((state) => state.selectedId)
  const { drawn, more, end } = useGrowingRows<NoteHit, HTMLLIElement>(hits, subject)
  return (
    <ul className="notes-hits">
      {drawn.map(({ id, title, folder, snippet }) => (
        <Hit key={id} id={id} title={title} folder={folder} snippet={snippet} selected={id === selectedId} />
      ))}
      {more && <li ref={end} key="end" />}
    </ul>
  )
}

function emptyText(search: string, blocked: boolean): string {
  if (search.trim()) return 'Ничего не найдено. Попробуйте другие слова или метку.'
  return blocked ? 'Источник сохранён. Ожидаем восстановления.' : 'Здесь начнётся ваша следующая идея.'
}

/** What the list is drawn for: it follows the search field as soon as all notes were read for it. */
function useReadySearch(notes: readonly Note[], search: string): string {
  const [ready, setReady] = useState(search)
  useEffect(() => {
    let wanted = true
    const reading = search.trim() ? readForSearch(notes, () => wanted) : Promise.resolve()
    void reading.then(() => wanted && setReady(search))
    return () => {
      wanted = false
    }
  }, [notes, search])
  return useDeferredValue(ready)
}

function NoteList({ searchRef }: { searchRef: RefObject<HTMLInputElement | null> }) {
  const workspace = useWorkspace()
  const newest = useShown((state) => state.notes)
  const notes = useDeferredValue(newest) // going through years of them holds up no key press
  const folder = useShown((state) => state.folder)
  const search = useShown((state) => state.search)
  const blocked = useShown(isWritingBlocked)
  const wanted = useReadySearch(notes, search)
  useEffect(() => readAhead(notes), [notes])

  const folders = useMemo(() => listFolders(notes), [notes])
  const filter = folder && !folders.some(({ path }) => path === folder) ? undefined : folder
  const section = useMemo(
    () => (filter === undefined ? notes : notes.filter((note) => inFolder(filter, note.folder))),
    [notes, filter],
  )
  const rootCount = useMemo(() => notes.filter((note) => !note.folder).length, [notes])
  const tags = useMemo(() => tagCounts(section).slice(0, SHOWN_TAGS), [section])
  const { hits, error } = useMemo(() => searchNotes(section, wanted), [section, wanted])

  const status =
    error ??
    (wanted.trim()
      ? `Найдено: ${hits.length}`
      : filter === undefined
        ? `Всего заметок: ${notes.length}`
        : `В разделе: ${section.length}`)
  const offered = search.trim()
  // A second press must not make the note again before the list shows it.
  const canCreate =
    notes === newest && hits.length === 0 && !error && !blocked && isLinkableTitle(search) && !offered.startsWith('#')
  return (
    <>
      <ZozazudFolderNav
        folders={folders}
        selected={filter}
        total={notes.length}
        rootCount={rootCount}
        onSelect={(next) => workspace.show({ folder: next })}
      />
      <SearchField
        ref={searchRef}
        label="Поиск заметок"
        placeholder="Поиск · слова или #метка"
        value={search}
        onChange={(next) => workspace.show({ search: next })}
      />
      {tags.length > 0 && (
        <div className="ui-buttons notes-chips notes-tags">
          {tags.map(({ tag, count }) => (
            <Chip
              key={tag}
              aria-label={`Метка ${tag}, заметок: ${count}`}
              onClick={() => workspace.show({ search: `#${tag}` })}
            >
              #{tag} <small>{count}</small>
            </Chip>
          ))}
        </div>
      )}
      <p className="notes-count" role="status">
        {status}
      </p>
      {hits.length > 0 ? (
        <Hits hits={hits} subject={JSON.stringify([filter, wanted])} />
      ) : (
        !error && <p className="notes-empty">{emptyText(search, blocked)}</p>
      )}
      {canCreate && (
        <Button wide icon="plus" onClick={() => createNote(workspace, search)}>
          Создать «{offered}»
        </Button>
      )}
    </>
  )
}

export function Explorer({ searchRef }: { searchRef: RefObject<HTMLInputElement | null> }) {
  const workspace = useWorkspace()
  const total = useShown(({ vault }) => vault.notes.length)
  const deleted = useShown(({ vault }) => vault.trash.length)
  const trashOpen = useShown((state) => state.trashOpen)
  const exportOpen = useShown((state) => state.exportOpen)
  const exportMessage = useShown((state) => state.exportMessage)
  const blocked = useShown(isWritingBlocked)
  const readable = useShown((state) => !isStorageBlocked(state) || state.pending || state.titleEdit !== undefined)
  return (
    <section className="notes-explorer" aria-label="Проводник заметок">
      <div className="notes-explorer-head">
        <b>{workspace.account === NO_ACCOUNT ? 'Заметки устройства' : 'Мои заметки'}</b>
        <span>{total}</span>
      </div>
      <div className="ui-buttons notes-tools">
        <Button
          small
          kind="plain"
          aria-pressed={trashOpen}
          onClick={() => workspace.commitTitle() && workspace.show({ trashOpen: !trashOpen })}
        >
          Корзина{deleted > 0 && ` · ${deleted}`}
        </Button>
        <Button
          small
          kind="plain"
          aria-expanded={exportOpen}
          disabled={total === 0 || !readable}
          onClick={() => workspace.show({ exportOpen: !exportOpen })}
        >
          Выгрузить
        </Button>
        {exportOpen && (
          <div className="ui-buttons notes-export" role="group" aria-label="Выгрузить">
            <Button small onClick={() => void exportNotes(workspace, 'zip')}>
              Архив .zip
            </Button>
            <Button small onClick={() => void exportNotes(workspace, 'md')}>
              Один .md
            </Button>
          </div>
        )}
        <MarkdownImportPanel
          disabled={blocked}
          getVault={() => workspace.state.vault}
          onApply={(base, next) => applyImport(workspace, base, next)}
        />
      </div>
      {exportMessage && <p role="status">{exportMessage}</p>}
      {trashOpen ? <TrashList /> : <NoteList searchRef={searchRef} />}
    </section>
  )
}
