import { ListForm } from '@/chat/list/ListForm'
import { appConfig } from '@/core/config'
import { getDomain } from '@/xmpp/client/sessionRuntime'
import { addContact } from '@/xmpp/roster/contactChanges'

/** A plain name belongs to the domain that we are signed in at. */
export const contactAddress = (typed: string): string =>
  typed.includes('@') ? typed : `${typed}@${getDomain() || appConfig.domain}`

/** Asks someone to become a contact. */
export const AddContactPopover = ({ onDone }: { onDone: () => void }) => (
  <ListForm
    placeholder="адрес: имя@сервер"
    submitLabel="Добавить"
    onSubmit={async (typed) => {
      await addContact(contactAddress(typed))
      onDone()
    }}
    onCancel={onDone}
  />
)
