import { useMemo, useRef, useState } from 'react'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { confirmAction } from '@/core/ask/confirm'
import { showToast } from '@/core/notify/toast'
import { isOnDevices, type ReadingGap } from '@/crypto/manager/readingGap'
import { useReadingGaps, WHY_UNREAD } from '@/crypto/screens/readingGaps'
import {
  DECIDED_APART,
  useAllowedPeople,
  usePendingRecipients,
  useReviewPause,
  useRoomPeople,
} from '@/crypto/screens/recipientsReview'
import { refuseInRoom } from '@/crypto/trust/roomPeople'
import { addRoomRecipient } from '@/crypto/trust/roomRecipients'
import { Button } from '@/look/controls/Button'
import { patchChatScreen } from '@/chat/chatScreenStore'
import { Nick, nickColorKey, useNickColor } from '@/chat/messages/Nick'
import { memberCount, type MemberRow, memberRows } from '@/chat/open/memberRows'
import { nameInRoom, useNames } from '@/core/chatprefs/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { isCabinRoom } from '@/core/jid'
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

function readingState(allowed: boolean, gap: ReadingGap | undefined): string {
  if (!allowed) return 'не читает вас'
  if (gap === 'newDevice') return 'новое устройство не читает вас'
  if (gap === 'refusedOne') return 'читает вас не везде: одному устройству вы не доверяете'
  return gap ? `не читает вас: ${WHY_UNREAD[gap]}` : 'читает вас'
}

interface MemberProps {
  room: string
  member: MemberRow
  allowed: boolean
  gap?: ReadingGap
  onDecide: (jid: string, allow: boolean) => Promise<void>
}

/** Lets somebody read what the user writes in the room, or no longer. The list may have moved under the press. */
export async function changeReader(account: string, room: string, jid: string, allow: boolean): Promise<void> {
  const question = `${allow ? 'Показывать' : 'Больше не показывать'} этому участнику то, что вы пишете в группе?`
  if (!(await confirmAction(`${question}\n\n${jid}\n\n${DECIDED_APART}`, allow ? 'Показывать' : 'Не показывать')))
    return
  try {
    if (allow) addRoomRecipient(account, room, jid)
    else refuseInRoom(account, room, [jid])
  } catch {
    showToast('Не удалось сохранить разрешение. Попробуйте ещё раз.')
  }
}

/** What waits leaves that long after a decision: the list may stay open, and nothing later in the chat overtakes it. */
const NEXT_DECISION_MS = 15_000

/** Lets the user decide about several people before what waits leaves for the first of them. */
function useDecisions(account: string, room: string): MemberProps['onDecide'] {
  const [isDeciding, setDeciding] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const pending = usePendingRecipients(account, room)
  useReviewPause(room, isDeciding && pending !== '')
  return async (jid, allow) => {
    clearTimeout(timer.current)
    setDeciding(true)
    await changeReader(account, room, jid, allow)
    timer.current = setTimeout(() => setDeciding(false), NEXT_DECISION_MS)
  }
}

function Member({ room, member, allowed, gap, onDecide }: MemberProps) {
  const { nick, realJid, affiliation, online, isMe } = member
  const color = useNickColor(room, nick)
  const name = useNames(() => nameInRoom(room, nick, realJid ?? ''))
  const detail = [realJid, affiliation && (AFFILIATIONS[affiliation] ?? affiliation)].filter(Boolean).join(' · ')
  const state = [!online && 'не в сети', !isMe && readingState(allowed, gap)].filter(Boolean).join(' · ')
  return (
    <li className={online ? 'member' : 'member member-away'}>
      <button
        type="button"
        className="member-color"
        data-each-press
        title="Цвет ника (локально, клик – следующий)"
        aria-label={`Цвет ника ${name}`}
        style={{ background: color }}
        onClick={() => chooseNextColor(room, nick)}
      />
      <div>
        <p>
          <Nick room={room} nick={nick} name={name} />
          {isMe && ' (вы)'}
        </p>
        {detail && <p className="ui-hint">{detail}</p>}
        {state && <p className="ui-hint">{state}</p>}
        {realJid && allowed && isOnDevices(gap) && (
          <Button small onClick={() => openOmemoDevices(realJid)}>
            Устройства OMEMO
          </Button>
        )}
      </div>
      {realJid && !isMe && !isCabinRoom(room) && (
        <IconButton
          icon={allowed ? 'eye' : 'eye-off'}
          off={!allowed}
          aria-pressed={allowed}
          label={`Показывать мои сообщения: ${name}`}
          onClick={() => void onDecide(realJid, !allowed)}
        />
      )}
    </li>
  )
}

/** Asks the room who belongs to it. */
export const refreshMembers = (room: string): void => void fetchMucRoster(room).catch(() => {}) // the known list stays

/** Who is in the room or belongs to it, and whether he reads the user there. */
export function GroupMembersPanel({ room, account }: { room: Contact; account: string }) {
  const allowed = useAllowedPeople(account, room.jid)
  const gaps = useReadingGaps(allowed)
  const decide = useDecisions(account, room.jid)
  const belonging = useRoomPeople(account, room.jid)
  const people = isCabinRoom(room.jid) ? allowed : belonging // who may enter a cabin, its own list says
  const rows = useMemo(() => memberRows(room, account, people), [room, account, people])
  return (
    <aside className="open-chat-members" aria-label="Участники">
      <header>
        <h3>Участники · {memberCount(rows)}</h3>
        <IconButton icon="refresh" label="Обновить список" onClick={() => refreshMembers(room.jid)} />
        <IconButton
          icon="close"
          title="Закрыть"
          label="Закрыть участников"
          onClick={() => patchChatScreen({ membersOpen: false })}
        />
      </header>
      {rows.length === 0 && <p className="members-empty">Никого нет в группе</p>}
      <ul>
        {rows.map((member) => (
          <Member
            key={member.key}
            room={room.jid}
            member={member}
            allowed={allowed.has(member.realJid ?? '')}
            gap={gaps.get(member.realJid ?? '')}
            onDecide={decide}
          />
        ))}
      </ul>
    </aside>
  )
}
