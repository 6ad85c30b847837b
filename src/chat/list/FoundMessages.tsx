import { useDeferredValue, useMemo } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { MessageSearchResults } from '@/chat/list/MessageSearchResults'
import { searchLoadedMessages } from '@/chat/list/searchLoadedMessages'
import { useToday } from '@/chat/list/useToday'
import type { MessageHit } from '@/chat/openChat'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { localPart } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

interface FoundMessagesProps {
  account: string
  onOpenChat: (jid: string, hit: MessageHit) => void
}

/** The search field's text, looked for in messages too. The rows above don't wait for it. */
export function FoundMessages(props: FoundMessagesProps) {
  const query = useDeferredValue(useChatScreen((screen) => screen.listQuery))
  return query.trim().length >= 2 && <Found {...props} query={query} />
}

function Found({ account, onOpenChat, query }: FoundMessagesProps & { query: string }) {
  const contacts = useSession((session) => session.contacts)
  const messages = useSession((session) => session.messages)
  const { displayName } = useChatPrefs()
  const today = useToday()
  const hits = useMemo(
    () => searchLoadedMessages({ account, contacts, messages, query }),
    [account, contacts, messages, query],
  )
  const nameFor = (jid: string) => {
    const contact = findContact(contacts, jid)
    return contact ? displayName(contact, account) : localPart(jid) || jid
  }
  return (
    <MessageSearchResults
      hits={hits}
      query={query}
      nameFor={nameFor}
      onSelect={(hit) => onOpenChat(hit.jid, hit)}
      now={today}
    />
  )
}
