import { localPart } from '@/core/jid'
import type { NamedContact } from '@/core/session/filterContacts'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { CheckRow, Row } from '@/look/controls/Row'

/** How these lists show somebody: his picture, his name, and his address where the name isn't the same. */
const shownAs = ({ jid, name }: NamedContact, detail?: string) => ({
  leading: <ProfileAvatar jid={jid} name={name} size={36} />,
  title: <b title={name}>{name}</b>,
  detail: detail ?? (localPart(jid) === name ? undefined : localPart(jid)),
})

interface CabinContactLabelProps {
  person: NamedContact
  detail?: string
}

export const CabinContactLabel = ({ person, detail }: CabinContactLabelProps) => <Row {...shownAs(person, detail)} />

interface CabinContactCheckRowProps {
  person: NamedContact
  checked: boolean
  disabled?: boolean
  onToggle: (on: boolean) => void
}

export const CabinContactCheckRow = ({ person, checked, disabled, onToggle }: CabinContactCheckRowProps) => (
  <CheckRow {...shownAs(person)} label={person.name} checked={checked} disabled={disabled} onChange={onToggle} />
)
