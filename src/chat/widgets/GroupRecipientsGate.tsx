import { useEffect, useEffectEvent, useState } from 'react'
import { refreshMembers } from '@/chat/open/GroupMembersPanel'
import { forgetShown, heldForNewcomers, holdForNewcomers, letGo, noteShown } from '@/chat/drafts/heldForNewcomers'
import { showToast } from '@/core/notify/toast'
import { bareJid, conversationKey, isCabinRoom, sameBareJid } from '@/core/jid'
import { isRoom } from '@/core/session/contact'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { askInPause } from '@/core/window/writing'
import { knownDeviceIds } from '@/crypto/manager/deviceLists'
import { type ApprovalMember, GroupOmemoApprovalDialog } from '@/crypto/screens/GroupOmemoApprovalDialog'
import { REFUSED_APART, useLeftOut, useRecipientsApproval } from '@/crypto/screens/recipientsReview'
import { loadRoomRecipients } from '@/crypto/trust/roomRecipients'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { useLinkedViewer } from '@/media/map/useOwnSharerNames'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { isWrittenHere } from '@/xmpp/sending/isWrittenHere'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import './widgets.css'

interface GroupRecipientsGateProps {
  account: string
  room: string
  groupName: string
}

const isStillThere = (account: string, room: string): boolean => {
  const { jid, contacts } = useSession.getState()
  return isRoom(contactByJid(contacts, room)) && sameBareJid(jid, account)
}

/** Whether the room's archive was read for this chat, or what was missed there. */
function useArchiveRead(room: string): boolean {
  const isReading = useSession(({ mamLoading }) => mamLoading[bareJid(room)] === true)
  const isLoaded = useSession(({ contacts }) => contactByJid(contacts, room)?.mamLoaded === true)
  const [wasReading, setWasReading] = useState(false)
  if (isReading && !wasReading) setWasReading(true)
  return !isReading && (wasReading || isLoaded)
}

/** Lets people read. What the user wrote to the others before stays closed to them, also an answer to one of them. */
function letIn(account: string, room: string, members: readonly ApprovalMember[], act: () => void): void {
  const readers = new Set(loadRoomRecipients(account, room))
  act()
  readers.delete(bareJid(account))
  const { messages } = useSession.getState()
  const last = messages[conversationKey(account, room)]?.findLast(
    (message) => isWrittenHere(message) && message.receipt !== 'failed' && !message.retracted,
  )
  if (readers.size === 0 || !last || last.receipt === 'sending') return // what waits reaches them
  const allowed = loadRoomRecipients(account, room).filter((jid) => !readers.has(jid))
  const names = members.flatMap(({ jid, name }) => (allowed.includes(jid) ? [name] : []))
  if (names.length > 0) showToast(`Написанное раньше не прочитают: ${names.join(', ')}.`)
}

/** Asks for the people of a group or channel who may read along: nothing is encrypted for anybody else. */
export function GroupRecipientsGate({ account, room, groupName }: GroupRecipientsGateProps) {
  const online = useSession((session) => session.conn === 'online')
  const { pending, isOpen, review, error, show, hide, approve, decide } = useRecipientsApproval(
    account,
    room,
    'Состав группы изменился. Проверьте новый список.',
  )
  const leftOut = useLeftOut(account, room)
  const showsPlace = sameBareJid(useLinkedViewer(), room)
  /**
   * The people whom the user was last asked about. The dialog opens by itself only for others, and only while nobody
   * reads him: whoever comes and goes would keep him from writing. The archive tells who is away; read later, it would
   * change the list under the press.
   */
  const [asked, setAsked] = useState('')
  const [isDue, setDue] = useState(false)
  const isArchiveRead = useArchiveRead(room)
  const isInside = useSession(({ contacts }) => contactByJid(contacts, room)?.mucJoined === true)
  if (isInside && pending !== asked && (isArchiveRead || isCabinRoom(room))) {
    setAsked(pending)
    const isAnyNew = pending && (JSON.parse(pending) as string[]).some((jid) => !asked.includes(JSON.stringify(jid)))
    if (isAnyNew) setDue(true)
  }
  // Whoever said "later" had nothing to send yet.
  const [hadWaiting, setHadWaiting] = useState(false)
  const hasWaiting = useTextOutbox(({ stuck }) => stuck[bareJid(room)] === 'reader') && !leftOut
  if (hasWaiting !== hadWaiting) {
    setHadWaiting(hasWaiting)
    if (hasWaiting) setDue(true)
  }
  const [wasHeld, setWasHeld] = useState(false)
  const isHeld = heldForNewcomers((held) => bareJid(room) in held)
  if (isHeld !== wasHeld) {
    setWasHeld(isHeld)
    if (isHeld) setDue(true)
  }
  if (review && isDue) setDue(false)
  useEffect(() => {
    if (review) noteShown(room, review.ids)
    else if (isHeld && !isOpen) letGo(room) // whom it waited for has gone
  }, [room, review, isHeld, isOpen])
  useEffect(() => () => forgetShown(room), [room])
  const ask = useEffectEvent(() => {
    setDue(false)
    if (!leftOut || isHeld) show()
  })
  const isAsking = isDue && isInside && isOpen
  useEffect(() => {
    const askAnew = () => {
      forgetShown(room)
      holdForNewcomers(room) // what waits goes on waiting
      setDue(true)
    }
    return isAsking ? askInPause(() => ask(), askAnew) : undefined
  }, [isAsking, room])

  useEffect(() => {
    if (online && isMucSendReady(room)) refreshMembers(room)
  }, [online, room])

  const ifStillThere = (act: () => void) => (isStillThere(account, room) ? act : hide)()

  if (!isInside || (!isOpen && !leftOut)) return null
  return (
    <div className="composer-gate">
      <Icon name="lock" size={18} />
      <span>
        {leftOut
          ? `Вас пока не читают: ${leftOut}`
          : hasWaiting
            ? 'Сообщение ждёт: подтвердите, кто его прочтёт'
            : 'Подтвердите участников для обмена сообщениями'}
      </span>
      {isOpen && <Button onClick={() => show()}>Проверить участников</Button>}
      {review && (
        <GroupOmemoApprovalDialog
          groupName={groupName}
          members={review.members}
          error={error}
          showsPlace={showsPlace}
          refusalNote={!isCabinRoom(room) && knownDeviceIds(account).length > 1 ? REFUSED_APART : undefined}
          onApprove={() => ifStillThere(() => letIn(account, room, review.members, approve))}
          onDecide={
            isCabinRoom(room)
              ? undefined
              : (...word) => ifStillThere(() => letIn(account, room, review.members, () => decide(...word)))
          }
          onDismiss={hide}
        />
      )}
    </div>
  )
}
