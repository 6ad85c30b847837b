import { useMemo } from 'react'
import { patchChatScreen } from '@/chat/chatScreenStore'
import { Nick, nickColorKey, useNickColor } from '@/chat/messages/Nick'
import { memberCount, type MemberRow, memberRows } from '@/chat/open/memberRows'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import type { Contact } from '@/core/session/contact'
import { IconButton } from '@/look/controls/IconButton'
import { nickColorPalette } from '@/xmpp/rooms/nickColor'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

const AFFILIATIONS: Readonly<Record<string, string>> = { owner: 'владелец', admin: 'админ', member: 'участник' }

/** Gives a nick the next colour of the palette, on this device and until the program ends. */
function chooseNextColor(room: string, nick: string): void {
  const { nickColors, setNickColorLocal } = useChatPrefs.getState()
  const key = nickColorKey(room, nick)
  const at = nickColorPalette.findIndex((color) => color === nickColors[key])
  setNickColorLocal(key, nickColorPalette[(at + 1) % nickColorPalette.length])
}

function Member({ room, member }: { room: string; member: MemberRow }) {
  const { nick, realJid, affiliation, online, isMe } = member
  const color = useNickColor(room, nick)
  const detail = [realJid, affiliation && (AFFILIATIONS[affiliation] ?? affiliation)].filter(Boolean).join(' · ')
  return (
    <li className={online ? 'member' : 'member member-away'}>
      <button
        type="button"
        className="member-color"
        title="Цвет ника (локально, клик – следующий)"
        aria-label={`Цвет ника ${nick}`}
        style={{ background: color }}
        onClick={() => chooseNextColor(room, nick)}
      />
      <div>
        <p>
          <Nick room={room} nick={nick} />
          {isMe && ' (вы)'}
          {!online && ' · offline'}
        </p>
        {detail && <p className="member-detail">{detail}</p>}
      </div>
    </li>
  )
}

function GroupMembersList({ room, account }: { room: Contact; account: string }) {
  const rows = useMemo(() => memberRows(room, account), [room, account])
  if (!rows.length) return <p className="members-empty">Никого нет в группе</p>
  return (
    <ul>
      {rows.map((member) => (
        <Member key={member.key} room={room.jid} member={member} />
      ))}
    </ul>
  )
}

/** Asks the room who belongs to it. */
export const refreshMembers = (room: string): void => void fetchMucRoster(room).catch(() => {}) // the known list stays

export function GroupMembersPanel({ room, account }: { room: Contact; account: string }) {
  return (
    <aside className="open-chat-members" aria-label="Участники">
      <header>
        <h3>Участники · {memberCount(room)}</h3>
        <IconButton icon="refresh" label="Обновить список" onClick={() => refreshMembers(room.jid)} />
        <IconButton
          icon="close"
          title="Закрыть"
          label="Закрыть участников"
          onClick={() => patchChatScreen({ membersOpen: false })}
        />
      </header>
      <GroupMembersList room={room} account={account} />
    </aside>
  )
}
