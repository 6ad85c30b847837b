/* XEP-0424: Message Retraction, XEP-0425: Moderated Message Retraction */

import type { Element } from '@xmpp/client-core'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { forgetMessageRecoveryAuthorization } from '@/core/ports'
import { isValidMessageId } from '@/core/protocol/recoveryPayload'
import { isSignalModeMessage, signalModeKind } from '@/core/protocol/signalIds'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { findByAnyId, findSameIdentity, messageIds } from '@/core/session/messageIndex'
import { messageIdentity } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import { applyChange } from '@/xmpp/actions/recentChanges'
import { takeBack } from '@/xmpp/actions/takeBack'
import { changeNotice } from '@/xmpp/notify/notificationPolicy'
import { encryption } from '@/xmpp/ports'
import type { ParsedMessage } from '@/xmpp/receiving/parsedMessage'

const isProven = (action: ChatMessage) =>
  action.encrypted === true && !action.omemoError && action.authenticatedSender !== undefined

const isRefused = ({ authenticatedSender = '', senderDevice, ts }: ChatMessage) =>
  encryption.isRefusedWriting(authenticatedSender, senderDevice, ts)

const authorOf = (message: ChatMessage, account: string | null) =>
  message.mine ? bareJid(account) : (message.authenticatedSender ?? (message.mucNick ? '' : bareJid(message.from)))

/**
 * Finds the message that the action names, if its proven sender wrote exactly one with that id: others may have used
 * the same. A device that the user refused, like a stolen phone, changes only what it wrote as such.
 */
function findActionTarget(peer: string, targetId: string, action: ChatMessage): ChatMessage | undefined {
  const { jid } = useSession.getState()
  if (!jid || !isProven(action)) return undefined
  const sender = bareJid(action.authenticatedSender)
  const mayChange = (message: ChatMessage) =>
    authorOf(message, jid) === sender && (isRefused(message) || !isRefused(action))
  const named = findByAnyId(messagesWith(peer), targetId).filter(mayChange)
  // Without his keys, somebody could still write in his name, unencrypted.
  const proven = named.filter(({ mine, authenticatedSender }) => mine || authenticatedSender)
  const [target, ...others] = proven.length > 0 ? proven : named
  return target && others.length === 0 && !isSignalModeMessage(target) ? target : undefined
}

/**
 * The message isn't stored here. Nothing changes, but recovery can't bring it back any more. Only its author, in a
 * one-to-one chat, may say so.
 */
function acceptActionForUnknownTarget(peer: string, targetId: string, action: ChatMessage): boolean {
  const { jid, contacts } = useSession.getState()
  const account = bareJid(jid)
  const chat = bareJid(peer)
  const fromPeer = bareJid(action.authenticatedSender) === chat && bareJid(action.from) === chat
  if (!account || chat === account || !isProven(action) || isRefused(action)) return false
  if (action.mine || action.mucNick || !fromPeer) return false
  if (bareJid(action.to) !== account || signalModeKind(targetId) || !isValidMessageId(targetId)) return false
  if (isRoom(contacts.find((contact) => contact.jid === chat)) || findByAnyId(messagesWith(chat), targetId).length > 0)
    return false
  return forgetMessageRecoveryAuthorization(account, chat, [targetId])
}

/** Applies an incoming edit; answers whether it changed anything. */
function applyAuthenticatedCorrection(
  peer: string,
  targetId: string,
  action: ChatMessage,
  fromArchive = false,
): boolean {
  const target = findActionTarget(peer, targetId, action)
  if (!target) return acceptActionForUnknownTarget(peer, targetId, action)
  const { jid, applyMessageCorrection } = useSession.getState()
  if (target.retracted) return false
  // One that doesn't open is still asked for: the answer has the newest words.
  if (!target.omemoError && !forgetMessageRecoveryAuthorization(bareJid(jid), bareJid(peer), messageIds(target)))
    return false
  const { takenEdits = [], editedAt = 0 } = target
  const isTaken = takenEdits.includes(action.id)
  // The archive may hold an edit twice, or deliver an older one later: it must not undo a newer one.
  const isOld = fromArchive ? action.ts < editedAt || (isTaken && action.ts === editedAt) : isTaken
  if (!isOld) applyMessageCorrection(peer, target, action.body, action.id, action.ts)
  else if (!isTaken) applyMessageCorrection(peer, target, target.body, action.id, editedAt) // a second copy is known
  const corrected = findSameIdentity(messagesWith(peer), target)
  if (!isOld && corrected) changeNotice(peer, target.id, corrected)
  return true
}

/** Applies an incoming retraction; answers whether the message is gone now. */
function applyAuthenticatedRetraction(peer: string, targetId: string, action: ChatMessage): boolean {
  const target = findActionTarget(peer, targetId, action)
  if (!target) return acceptActionForUnknownTarget(peer, targetId, action)
  return takeBack(peer, target, action.id)
}

/** While the change couldn't be decrypted, it stood in the chat as a message of its own. */
function findClosedCopy(peer: string, action: ChatMessage): ChatMessage | undefined {
  const copy = findSameIdentity(messagesWith(peer), action)
  const author = copy?.expectedSender ?? (copy && authorOf(copy, useSession.getState().jid))
  const isBySame = author === bareJid(action.authenticatedSender) && !isRefused(action)
  // A stolen phone could take the id of a text that its owner's new one wrote.
  const isChange = /^(ed|rt)/.test(action.id)
  return isChange && copy?.omemoError && isProven(action) && isBySame ? copy : undefined
}

/** Applies an incoming edit or retraction, live or from an archive. */
export function applyAction(
  peer: string,
  { msg, correction, retraction }: ParsedMessage,
  { fromArchive = false } = {},
): void {
  const targetId = correction?.replaceId ?? retraction?.targetId
  if (!targetId) return
  const closed = findClosedCopy(peer, msg)
  if (closed) useSession.getState().deleteMessageLocal(peer, closed)
  const apply = correction ? applyAuthenticatedCorrection : applyAuthenticatedRetraction
  // Identified by its proven author too: a stranger can copy nick and id, and would replace the change.
  const author = `${msg.authenticatedSender} ${msg.senderDevice}`
  const change = {
    id: `${author} ${messageIdentity(msg)}`,
    author,
    targetId,
    ts: (closed ?? msg).ts,
    fromArchive: fromArchive || closed !== undefined, // one that is made again must not undo a newer one either
  }
  applyChange(peer, { ...change, apply: (ts) => apply(peer, targetId, { ...msg, ts }, change.fromArchive) })
}

export function applyModeration(room: string, targetId: string): void {
  const apply = () => {
    const target = findStoredMessage(room, targetId)
    if (target) takeBack(room, target)
  }
  applyChange(room, { id: targetId, targetId, ts: serverNow(), apply })
}

/** The target of an unencrypted retraction. Anybody can write one, so it is only ever refused. */
export function parseRetract(message: Element): string | undefined {
  const retract = message.getChild('retract', NS.RETRACT) ?? message.getChild('retract')
  if (retract?.attrs.id) return retract.attrs.id
  const fastened = message.getChild('apply-to', NS.FASTEN) ?? message.getChild('apply-to')
  return fastened?.getChild('retract', NS.RETRACT) || fastened?.getChild('retract') ? fastened.attrs.id : undefined
}

/** The id of a message that a moderator removed. Only the room itself can write from its bare address. */
export function moderatedMessageId(message: Element): string | undefined {
  const { type, from = '' } = message.attrs
  const retract = message.getChild('retract', NS.RETRACT)
  const byRoom =
    type === 'groupchat' && from !== '' && !from.includes('/') && retract?.getChild('moderated', NS.MODERATE)
  return byRoom ? retract?.attrs.id : undefined
}
