import { useState } from 'react'
import { ChatAvatar } from '@/chat/list/ChatAvatar'
import { KindMark } from '@/chat/list/ChatMark'
import { walkRows } from '@/chat/list/walkRows'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { inOrderOf } from '@/core/inOrderOf'
import { sameBareJid } from '@/core/jid'
import { type Contact, isChat } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { nameFinder } from '@/core/nameFinder'
import { Row } from '@/look/controls/Row'
import { SearchField } from '@/look/controls/SearchField'
import { Dialog } from '@/look/dialogs/Dialog'
import './picker.css'

interface ChatPickerProps {
  title: string
  /** Who gets what: in an open chat the title alone reads as if it got something. */
  question: string
  /** Not offered. */
  excludeJid?: string
  /** The caller then stops rendering the picker. */
  onPick: (jid: string, contact: Contact) => void
  onClose: () => void
}

/** Asks for the chat that gets something. */
export function ChatPicker({ title, question, excludeJid, onPick, onClose }: ChatPickerProps) {
  const [query, setQuery] = useState('')
  const account = useSession((session) => session.jid)
  const contacts = useSession((session) => session.contacts)
  const { sortContacts, displayName } = useChatPrefs()
  const isFound = nameFinder(query.trim())
  const sorted = sortContacts(contacts.filter(isChat), account)
  const [shown] = useState(sorted)
  const chats = inOrderOf(shown, sorted, 'jid')
    .filter(({ jid, kind }) => kind !== 'channel' && !sameBareJid(jid, excludeJid))
    .map((contact) => ({ contact, name: displayName(contact, account) }))
    .filter(({ contact, name }) => [name, contact.jid].some(isFound))
  const only = chats.length === 1 ? chats[0]!.contact : undefined
  return (
    <Dialog title={title} onClose={onClose}>
      <p>{question}</p>
      <div onKeyDown={(event) => walkRows(event, '.chat-picker-list button')}>
        <SearchField
          label="Поиск"
          value={query}
          autoComplete="off"
          onChange={setQuery}
          onKeyDown={({ key }) => {
            if (key === 'Enter' && only) onPick(only.jid, only)
          }}
        />
        <div className="chat-picker-list">
          {chats.length === 0 && <p>Нет чатов</p>}
          {chats.map(({ contact, name }) => (
            <Row
              key={contact.jid}
              leading={<ChatAvatar name={name} jid={contact.jid} saved={sameBareJid(contact.jid, account)} />}
              title={name}
              aside={<KindMark kind={contact.kind} />}
              onClick={() => onPick(contact.jid, contact)}
            />
          ))}
        </div>
      </div>
    </Dialog>
  )
}
