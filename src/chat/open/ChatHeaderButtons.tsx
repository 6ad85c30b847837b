import { useState } from 'react'
import { closeChatSearch, openChatSearch, patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { ChatHeaderMenu } from '@/chat/menus/ChatHeaderMenu'
import { refreshMembers } from '@/chat/open/GroupMembersPanel'
import { openEncryptionSettings } from '@/crypto/screens/openEncryptionSettings'
import { chatPlaces } from '@/chat/ports'
import { requestComposerAttach } from '@/chat/text/chatEvents'
import { GeoMiniButton } from '@/chat/widgets/GeoMiniButton'
import { type Contact, isRoom } from '@/core/session/contact'
import { SignalModeSlot } from '@/crypto/signalmode/SignalModeButton'
import { IconButton } from '@/look/controls/IconButton'

const MENU_WIDTH = 240

function toggleMembers(room: string): void {
  const membersOpen = !useChatScreen.getState().membersOpen
  patchChatScreen({ membersOpen })
  if (membersOpen) refreshMembers(room)
}

interface ChatHeaderButtonsProps {
  account: string
  contact: Contact
  /** The chat with oneself. */
  saved: boolean
}

/** What can be done with the open chat. On a phone most of it is in the menu. */
export function ChatHeaderButtons({ account, contact, saved }: ChatHeaderButtonsProps) {
  const searching = useChatScreen((screen) => screen.chatSearchOpen)
  const membersOpen = useChatScreen((screen) => screen.membersOpen)
  const menu = useChatScreen((screen) => screen.headerMenu)
  const [more, setMore] = useState<HTMLButtonElement | null>(null)
  const peer = contact.jid
  const inRoom = isRoom(contact)
  const withPerson = !saved && !inRoom && !contact.mucNick
  const { CallButtons, GroupCallButton } = chatPlaces
  return (
    <>
      {withPerson && <SignalModeSlot account={account} peer={peer} />}
      {!saved && <GeoMiniButton peer={peer} />}
      {!saved && (
        <IconButton
          className="only-wide"
          icon="lock"
          title="Сквозное шифрование – настройки"
          label="Настройки шифрования"
          onClick={openEncryptionSettings}
        />
      )}
      {withPerson && <CallButtons peer={peer} />}
      {contact.kind === 'group' && <GroupCallButton room={peer} />}
      {inRoom && (
        <IconButton
          className="only-wide"
          icon="members"
          label="Участники"
          aria-pressed={membersOpen}
          onClick={() => toggleMembers(peer)}
        />
      )}
      <IconButton
        className="only-wide"
        icon="search"
        label="Поиск по сообщениям"
        aria-pressed={searching}
        onClick={searching ? closeChatSearch : openChatSearch}
      />
      <IconButton className="only-mobile" icon="attach" label="Прикрепить файл" onClick={requestComposerAttach} />
      <IconButton
        ref={setMore}
        icon="more"
        label="Ещё"
        aria-haspopup="menu"
        aria-expanded={menu !== null}
        onClick={({ currentTarget }) => {
          const { right, bottom } = currentTarget.getBoundingClientRect()
          patchChatScreen({ headerMenu: menu ? null : { x: Math.max(8, right - MENU_WIDTH), y: bottom + 4 } })
        }}
      />
      {menu && <ChatHeaderMenu peer={peer} at={menu} opener={more} />}
    </>
  )
}
