import { bareJid } from '@/core/jid'
import { inOneChange } from '@/core/observableStore'
import { isAnyOpeningBelow, placeAtEnd } from '@/core/places/messagePlaces'
import { leavesAgain } from '@/core/ports'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { PLACE_STEP, placeOf } from '@/core/session/messageOrder'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith, timeOfNew } from '@/core/session/storedMessages'

const isWaiting = ({ mine, receipt }: ChatMessage) => mine && receipt === 'sending'

function moveToEnd(peer: string, texts: readonly ChatMessage[]): void {
  inOneChange(() => {
    for (const { id } of texts)
      useSession.getState().patchOwnMessage(id, { ts: timeOfNew(peer), place: placeAtEnd(peer, messagesWith(peer)) })
  })
}

/**
 * A message that had to wait stands at the end when it leaves, and those that wait behind it follow. Others may have
 * come meanwhile that this device hasn't heard of yet.
 */
export function dateByLeaving(id: string, peer: string): void {
  const list = messagesWith(peer)
  const index = list.findIndex((message) => message.id === id && isWaiting(message))
  const waiting = list.slice(index).filter(isWaiting)
  const thisSecond = Math.floor(serverNow() / 1000) * 1000 * PLACE_STEP
  if (index < 0 || (waiting.length === list.length - index && placeOf(list[index]!) >= thisSecond)) return
  moveToEnd(peer, waiting)
}

/** A room's own copy of a message tells that it is there; a person's server only confirms it. */
const isOnItsWay = (message: ChatMessage) =>
  isRoomJid(message.to)
    ? message.mine && message.receipt !== 'failed' && assignedId(message, bareJid(message.to)) === undefined
    : isWaiting(message)

const hasLeft = (message: ChatMessage) => !message.mine || !(isOnItsWay(message) || message.receipt === 'failed')

/**
 * The server confirms the message. What it delivered before that got there first: on a connection that was stuck, that
 * may be an answer to something else. The message stands below it here too, as for everybody.
 */
export function placeByConfirmation(id: string, peer: string): void {
  const list = messagesWith(peer)
  const index = list.findLastIndex((message) => message.mine && message.id === id)
  const text = list[index]
  if (!text || !isOnItsWay(text)) return
  const later = list.slice(index + 1)
  const isKnownToOthers = later.some(({ replyToId }) => replyToId === id) // it left before, and the confirmation got lost
  const isOvertaken = later.some(hasLeft) || isAnyOpeningBelow(peer, placeOf(text))
  if (isOvertaken && !isKnownToOthers) moveToEnd(peer, [text, ...later.filter(isOnItsWay)])
}

/**
 * What another own device wrote is delivered before the confirmation of this device's messages: it got there first.
 * They stand below it, or whoever reads it would seem to have read them too. A text that we send a second time may have
 * reached the server before the other device's text: it keeps its place.
 */
export function followOtherDevice(peer: string): void {
  const waiting = messagesWith(peer).filter((message) => isWaiting(message) && !leavesAgain(message.id))
  if (waiting.length > 0) moveToEnd(peer, waiting)
}
