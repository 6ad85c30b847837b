import { CabinContactCheckRow, CabinContactLabel } from '@/cabinui/dialogs/CabinContactLabel'
import { CabinContactsDialog } from '@/cabinui/dialogs/CabinContactsDialog'
import { cabinVisibilitySummary, OTHERS_WONT_SEE } from '@/cabinui/dialogs/visibilityText'
import type { NamedContact } from '@/core/session/filterContacts'
import { Button } from '@/look/controls/Button'

interface CabinVisibilityDialogProps {
  people: readonly NamedContact[]
  /** Bare addresses. */
  granted: ReadonlySet<string>
  /** Whose access is being changed. */
  busy: string | null
  onToggle: (jid: string, on: boolean) => void
  onClose: () => void
}

const closing = (onClose: () => void) => ({
  listLabel: 'Кто видит каюту',
  onClose,
  actions: (
    <Button kind="filled" onClick={onClose}>
      Готово
    </Button>
  ),
})

/** Who sees the cabin; each tick counts at once. */
export function CabinVisibilityDialog({ people, granted, busy, onToggle, onClose }: CabinVisibilityDialogProps) {
  const names = people.filter(({ jid }) => granted.has(jid)).map(({ name }) => name)
  return (
    <CabinContactsDialog
      {...closing(onClose)}
      title={cabinVisibilitySummary(names)}
      description={OTHERS_WONT_SEE}
      people={people}
      checked={granted}
      row={(person) => (
        <CabinContactCheckRow
          person={person}
          checked={granted.has(person.jid)}
          disabled={busy !== null}
          onToggle={(on) => onToggle(person.jid, on)}
        />
      )}
    />
  )
}

interface CircleListProps {
  people: readonly NamedContact[]
  emptyText?: string
  onClose: () => void
}

/** The same for a cabin whose people are chosen elsewhere. */
export const CircleList = ({ people, emptyText, onClose }: CircleListProps) => (
  <CabinContactsDialog
    {...closing(onClose)}
    title="Участники круга"
    description="Доступ меняется в админке круга."
    people={people}
    emptyText={emptyText}
    row={(person) => <CabinContactLabel person={person} />}
  />
)
