import { useMemo, useSyncExternalStore } from 'react'
import { patchChatScreen } from '@/chat/chatScreenStore'
import { isPlainChatMode, subscribePlainChatMode } from '@/chat/composer/plainChatMode'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { memberName, useNames } from '@/core/chatprefs/chatName'
import { bareJid, sameBareJid } from '@/core/jid'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { openEncryptionSettings } from '@/crypto/screens/openEncryptionSettings'
import { useFreshDeviceLists, useReadingGaps } from '@/crypto/screens/readingGaps'
import { useAllowedPeople } from '@/crypto/screens/recipientsReview'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'
import './widgets.css'

/** Who reads what the user writes in the chat. Strangers don't: their servers aren't asked, or they would notice. */
function useReaders(account: string, chat: string): ReadonlySet<string> {
  const allowed = useAllowedPeople(account, chat)
  const isFriend = useSession(() => !isRoomJid(chat) && !sameBareJid(chat, account) && isKnownPerson(chat))
  const isPlain = useSyncExternalStore(subscribePlainChatMode, () => isPlainChatMode(account, chat))
  return useMemo(() => (isFriend && !isPlain ? new Set([chat]) : allowed), [isFriend, isPlain, chat, allowed])
}

/** The user's own new device stands in each chat, since a thief's looks the same. */
function OwnDeviceLine({ account }: { account: string }) {
  const own = useMemo(() => new Set([bareJid(account)]), [account])
  if (useReadingGaps(own).get(bareJid(account)) !== 'newDevice') return null
  return (
    <div className="composer-gate">
      <Icon name="lock" size={18} />
      <span role="status">В ваш аккаунт вошли с нового устройства. Сверьте его отпечаток.</span>
      <div className="ui-buttons">
        <Button onClick={openEncryptionSettings}>Проверить</Button>
        <Button onClick={() => patchChatScreen({ historyMove: 'send' })}>Отправить историю</Button>
      </div>
    </div>
  )
}

/** Whose new device doesn't get the user's messages, and the way to confirm or refuse it. */
export function NewDeviceLine({ account, chat }: { account: string; chat: string }) {
  const readers = useReaders(account, chat)
  useFreshDeviceLists(readers)
  const people = [...useReadingGaps(readers)].flatMap(([jid, gap]) => (gap === 'newDevice' ? [jid] : []))
  const names = useNames(() => people.map((jid) => memberName(chat, jid)).join(', '))
  if (!names) return <OwnDeviceLine account={account} />
  // In a group the others' devices get it all the same; for one person a text waits until all of his are decided about.
  const effect = isRoomJid(chat) ? 'Там вас не прочитают' : 'Сообщения подождут'
  return (
    <div className="composer-gate">
      <Icon name="lock" size={18} />
      <span role="status">{`Новое устройство: ${names}. ${effect}, пока вы не сверите отпечаток.`}</span>
      <Button onClick={() => openOmemoDevices(people[0]!)}>Устройства OMEMO</Button>
    </div>
  )
}
