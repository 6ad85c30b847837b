import { soughtLogin, useChatScreen } from '@/chat/chatScreenStore'
import { ListForm } from '@/chat/list/ListForm'
import { confirmAction } from '@/core/ask/confirm'
import { appConfig } from '@/core/config'
import { bareJid, localPart, sameBareJid } from '@/core/jid'
import { rosterPeople } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { getDomain } from '@/xmpp/client/sessionRuntime'
import { addContact } from '@/xmpp/roster/contactChanges'

/** A plain name belongs to the domain that we are signed in at. Shared contacts are written "xmpp:name@server". */
function contactAddress(typed: string): string {
  const name = typed.replace(/^xmpp:/i, '')
  const address = name.includes('@') ? name : `${name}@${getDomain() || appConfig.domain}`
  if (!/^[^\s@"&'/:<>]+@[^\s@]+$/.test(bareJid(address)))
    throw new Error('Это не похоже на адрес. Напишите имя без пробелов или имя@сервер.')
  if (sameBareJid(address, useSession.getState().jid))
    throw new Error('Это ваш собственный адрес. Заметки для себя – в «Избранном».')
  return address
}

const RUSSIAN = /[а-яё]/i

/** Most people type a name as it is spoken: «борис» would become a second contact, whom nobody ever answers for. */
async function isMeant(address: string): Promise<boolean> {
  const isUsual = rosterPeople(useSession.getState()).some(({ jid }) => RUSSIAN.test(localPart(jid)))
  const login = localPart(address)
  if (isUsual || !RUSSIAN.test(login)) return true
  return confirmAction(`Логины здесь пишут латинскими буквами. Всё равно добавить «${login}»?`, 'Добавить')
}

/** Asks someone to become a contact. Whom the user has just looked for stands there already. */
export const AddContactPopover = ({ onDone }: { onDone: () => void }) => (
  <ListForm
    initial={soughtLogin(useChatScreen.getState())}
    placeholder="адрес: имя@сервер"
    submitLabel="Добавить"
    onSubmit={async (typed) => {
      const address = contactAddress(typed)
      if (!(await isMeant(address))) return
      await addContact(address)
      onDone()
    }}
    onCancel={onDone}
  />
)
