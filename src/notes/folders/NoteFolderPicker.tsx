/*
 * Shows a note's folder as a button that opens a small form for moving the note. The typed text is
 * the only state: it decides whether the form is open, and the normalized folder is worked out
 * from it on each render. Submitting passes that folder to `onMove`, and the answer decides
 * whether the form closes.
 */
import { useId, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import type { FolderEntry } from '@/notes/folders/folderList'
import { normalizeNoteFolder } from '@/notes/store/vaultFormat'

interface FolderPickerProps {
  /** The note's folder; empty for none. */
  current: string
  /**
   * These are only suggestions for the field; a path that isn't among them can be typed as well.
   */
  folders: readonly FolderEntry[]
  /** False: the note stays where it is. */
  onMove: (folder: string) => boolean
}

export function NoteFolderPicker({ current, folders, onMove }: FolderPickerProps) {
  const listId = useId()
  // Undefined means the form is closed, while an empty string is an open form with an empty field.
  // Tests must therefore compare with undefined and not rely on truthiness.
  const [typed, setTyped] = useState<string>()
  const folder = typed === undefined ? undefined : normalizeNoteFolder(typed)
  return (
    <div className="notes-folder">
      <Button
        className="notes-folder-name"
        kind="plain"
        small
        icon="folder-plus"
        aria-expanded={typed !== undefined}
        onClick={() => setTyped(typed === undefined ? current : undefined)}
      >
        {current || 'Без папки'}
      </Button>
      {typed !== undefined && (
        <form
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault()
            // An empty folder is a valid choice that takes the note out of its folder. When
            // `onMove` returns false, the form stays open with the typed text.
            if (folder !== undefined && onMove(folder)) setTyped(undefined)
          }}
        >
          <Field
            label="Папка заметки"
            placeholder="Например, Наука/Космос"
            list={listId}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
            hint={
              folder === undefined
                ? 'Проверьте путь. Укажите относительные названия папок через /.'
                : 'Очистите поле, чтобы оставить заметку без папки.'
            }
          />
          <datalist id={listId}>
            {folders.map(({ path }) => (
              <option key={path} value={path} />
            ))}
          </datalist>
          <Button type="submit" disabled={folder === undefined}>
            Переместить
          </Button>
        </form>
      )}
    </div>
  )
}
