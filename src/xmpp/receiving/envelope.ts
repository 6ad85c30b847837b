import type { Element } from '@xmpp/client-core'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { isOmemoMessage } from '@/core/protocol/omemoElements'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { messageIds } from '@/core/session/messageIndex'
import { messagesWith } from '@/core/session/storedMessages'
import { messageStableId, originId, stanzaIdsOf } from '@/xmpp/receiving/messageElement'
import type { ParseOptions } from '@/xmpp/receiving/parsedMessage'
import { groupAuthorOf, isOfFormerOwner } from '@/xmpp/rooms/groupAuthor'

const RECOVERY_STANZA_ID = /^om(rec|rep)-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** A request for a message that couldn't be decrypted, or the answer to one. */
export const isRecoveryStanza = (message: Element): boolean =>
  [message.attrs.id ?? '', originId(message) ?? ''].some((id) => RECOVERY_STANZA_ID.test(id))

/** Who wrote a message to whom, read from the stanza around it. */
export interface Envelope {
  message: Element
  me: string
  group: boolean
  /** Bare JID; in a group the room. */
  sender: string
  recipient: string
  /** The sender's nick in a group, also for a private message from there; else empty. */
  nick: string
  mine: boolean
  id: string
  omemo: boolean
  /** The device that encrypted it. */
  senderDevice?: number
  /** A key exchange or a repair message: nothing is shown when it fails. */
  silent: boolean
}

/** The real address behind a nick, or the sender of a one-to-one message. */
export const authorOf = ({ message, group, mine, me, sender }: Envelope): string | undefined =>
  group ? (mine ? me : groupAuthorOf(message)) : sender

function isOwnNick(message: Element, nick: string, me: string, ownNick: string | undefined): boolean {
  // Nicks change hands, and rooms allow "bob" beside "Bob": the nick only decides when the author isn't known.
  const real = groupAuthorOf(message)
  return real ? real === me : nick === ownNick && !isOfFormerOwner(message)
}

export const senderDeviceOf = (message: Element): number | undefined =>
  Number(message.getChild('encrypted', NS.OMEMO)?.getChild('header')?.attrs.sid) || undefined

/** Undefined when the message names neither a sender nor a recipient. */
export function readEnvelope(message: Element, options: ParseOptions): Envelope | undefined {
  const me = bareJid(options.meBare)
  const { from = me, to = me, type } = message.attrs
  const group = type === 'groupchat'
  const sender = bareJid(from)
  const recipient = bareJid(to)
  if (!sender && !recipient) return undefined
  // The address decides too: at the start, archived messages may come before the list of groups.
  const nick = group || isRoomJid(sender) ? jidResource(from) : ''
  const omemo = isOmemoMessage(message)
  const hasPayload = message.getChildren('encrypted').some((child) => child.getChild('payload'))
  return {
    message,
    me,
    group,
    sender,
    recipient,
    nick,
    mine: options.forceMine === true || (group ? isOwnNick(message, nick, me, options.mucNick) : sender === me),
    id: messageStableId(message, options.archiveId),
    omemo,
    senderDevice: omemo ? senderDeviceOf(message) : undefined,
    silent: omemo && (isRecoveryStanza(message) || !hasPayload),
  }
}

/** The same message in the chat, already readable: then nothing needs to be shown when another copy fails. */
export function findReadableOwnCopy(envelope: Envelope): ChatMessage | undefined {
  const { message, me, group, sender, recipient, nick, mine } = envelope
  if (!mine) return undefined
  const peer = group ? sender : recipient
  const known = new Set([message.attrs.id, originId(message), ...stanzaIdsOf(message).map(({ id }) => id)])
  return messagesWith(peer).find(
    (own) =>
      own.mine &&
      own.encrypted === true &&
      !own.omemoError &&
      own.from === me &&
      own.to === peer &&
      (own.mucNick ?? '') === nick &&
      messageIds(own).some((id) => known.has(id)),
  )
}
