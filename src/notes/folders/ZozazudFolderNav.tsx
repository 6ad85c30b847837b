/*
 * Lets the reader narrow the notes to a folder and walk up and down the folder tree. The choice
 * lives with the caller: each press goes out through `onSelect`, and the new `selected` comes back
 * as a prop. Chips for all notes and for notes without a folder come first, then the path of the
 * chosen folder, then the folders directly below it.
 */
import { Chip } from '@/look/controls/Chip'
import { type FolderEntry, parentFolder } from '@/notes/folders/folderList'

interface FolderNavProps {
  folders: readonly FolderEntry[]
  /** Nothing: all notes. Empty: those without a folder. */
  selected: string | undefined
  total: number
  /**
   * The number of notes without a folder; at 0 their chip is left out.
   */
  rootCount: number
  /**
   * Takes the same three kinds of value as `selected`: undefined, an empty string or a path.
   */
  onSelect: (folder: string | undefined) => void
}

/** The path's steps from the top, each with its own path. */
const trailOf = (path: string) => {
  // `Наука/Космос` gives two steps, with the paths `Наука` and `Наука/Космос`.
  const parts = path.split('/')
  return parts.map((title, index) => ({ title, path: parts.slice(0, index + 1).join('/') }))
}

/**
 * Undefined and the empty string must stay apart. `parentFolder` returns an empty string for a top
 * folder, so the up button turns it into undefined; otherwise going up would land on the notes
 * without a folder.
 */
export function ZozazudFolderNav({ folders, selected, total, rootCount, onSelect }: FolderNavProps) {
  if (folders.length === 0) return null
  return (
    <nav className="notes-folders" aria-label="Папки заметок">
      <div className="ui-buttons notes-chips">
        <Chip selected={selected === undefined} onClick={() => onSelect(undefined)}>
          Все {total}
        </Chip>
        {rootCount > 0 && (
          <Chip selected={selected === ''} onClick={() => onSelect('')}>
            Без папки {rootCount}
          </Chip>
        )}
      </div>
      {selected && (
        <div className="notes-trail" role="group" aria-label="Путь папки">
          <button
            type="button"
            aria-label="На уровень выше"
            onClick={() => onSelect(parentFolder(selected) || undefined)}
          >
            ↑
          </button>
          {trailOf(selected).map(({ title, path }) => (
            <button
              key={path}
              type="button"
              aria-current={path === selected ? 'location' : undefined}
              onClick={() => onSelect(path)}
            >
              {title}
            </button>
          ))}
        </div>
      )}
      {selected !== '' && (
        <div className="ui-buttons notes-chips">
          {folders
            .filter(({ parent }) => parent === (selected ?? ''))
            .map(({ path, title, count }) => (
              <Chip key={path} title={path} onClick={() => onSelect(path)}>
                {title} <small>{count}</small>
              </Chip>
            ))}
        </div>
      )}
    </nav>
  )
}
