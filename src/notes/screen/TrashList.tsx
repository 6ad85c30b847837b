/*
 * Lists the deleted notes, each with a button that brings it back, and above them a way to be
 * asked again about the device's old notes once they were refused. The rows come straight from the
 * vault's trash, so a restored note leaves the list with the redraw that follows the change.
 */
import { Button } from '@/look/controls/Button'
import { Row } from '@/look/controls/Row'
import { restoreFromTrash } from '@/notes/screen/noteActions'
import { reaskLegacyQuestion } from '@/notes/screen/vaultActions'
import { isWritingBlocked, useShown, useWorkspace } from '@/notes/screen/workspace'
import { legacyNotes } from '@/notes/store/legacyNotes'
import { titleOf } from '@/notes/text/noteContext'

/** What was deleted lately, and the old notes that the user didn't want. */
export function TrashList() {
  const workspace = useWorkspace()
  const trash = useShown((state) => state.vault.trash)
  // Asking again stays possible while writing is blocked, since it only brings the question back;
  // the answers in the strip are what the block disables.
  const legacyRefused = useShown((state) => state.legacyRefused)
  const blocked = useShown(isWritingBlocked)
  /** The focus goes to the neighbour: the button leaves with its row. */
  const restore = (id: string, button: Element) => {
    const row = button.closest('li')
    // Found before the note is restored, while the row is still in its list. The next row is
    // preferred and the last one takes the one before it; a single row has no neighbour, and the
    // focus isn't moved.
    const neighbour = row?.nextElementSibling ?? row?.previousElementSibling
    restoreFromTrash(workspace, id)
    neighbour?.querySelector('button')?.focus()
  }
  return (
    <>
      {legacyRefused && (
        <Row title={`Старые заметки устройства · ${legacyNotes().length}`}>
          <Button small onClick={() => reaskLegacyQuestion(workspace)}>
            Спросить снова
          </Button>
        </Row>
      )}
      {trash.length === 0 && <p className="notes-empty">Корзина пуста</p>}
      <ul>
        {trash.map((entry) => (
          <li key={entry.id}>
            <Row title={titleOf(entry)}>
              <Button small disabled={blocked} onClick={({ currentTarget }) => restore(entry.id, currentTarget)}>
                Вернуть
              </Button>
            </Row>
          </li>
        ))}
      </ul>
    </>
  )
}
