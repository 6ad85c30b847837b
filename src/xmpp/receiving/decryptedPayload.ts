import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { HIDDEN_BODY_PREFIXES, isHiddenProtocolBody } from '@/core/protocol/hiddenBody'
import { readRecoveryContent, RECOVERY_PREFIX, type RecoveryReplacement } from '@/core/protocol/recoveryPayload'
import type { ChatMessage } from '@/core/session/chatMessage'
import { serverNow } from '@/core/serverTime'
import { messagesWith } from '@/core/session/storedMessages'
import { type MessageAction, parseMessageAction } from '@/xmpp/actions/messageActionPayload'
import { captureSession } from '@/xmpp/client/captureSession'
import { encryption, recovery, roomInvites } from '@/xmpp/ports'
import { nothingYet } from '@/xmpp/receiving/deviceKeys'
import type { Envelope } from '@/xmpp/receiving/envelope'
import { type MediaDescriptor, parseMediaDescriptor } from '@/xmpp/receiving/mediaDescriptor'
import { originId } from '@/xmpp/receiving/messageElement'
import { CONSUMED, type NotShown, type ParseOptions, type Reading } from '@/xmpp/receiving/parsedMessage'

export interface OpenedText {
  text: string
  descriptor?: MediaDescriptor
  action?: MessageAction
  cabinInvite?: ChatMessage['cabinInvite']
  /** Set when this replaces a message that couldn't be decrypted. */
  replacement?: RecoveryReplacement
}

export type Meaning = OpenedText | NotShown

const ROOM_INVITE_PREFIX = `${NS.ROOM_INVITE}\n`
const MAX_CABIN_NAME = 180

/** Answers a check whether an incoming message may still be processed: the account and the keys are the same. */
export function captureOpening(): () => boolean {
  const { sameAccount } = captureSession()
  const replaced = recovery.keysReplaced()
  return () => sameAccount() && recovery.keysReplaced() === replaced
}

async function openInvite(
  text: string,
  { message, me, group, sender, senderDevice, recipient, mine }: Envelope,
  options: ParseOptions,
): Promise<Meaning> {
  const isCurrent = captureOpening()
  // From a refused device, like a stolen phone, an invitation is only shown as text.
  const isRefused = encryption.isRefusedWriting(sender, senderDevice, options.at ?? serverNow())
  const addressed = !group && Boolean(message.attrs.from) && (mine ? sender === me : recipient === me)
  const invite = addressed ? roomInvites.authenticate(text, sender, recipient) : null
  if (!invite) return CONSUMED
  // The copy of an own invitation tells the user's other devices what the cabin is called.
  if (!isRefused)
    await roomInvites
      .keep(text, sender, recipient, options.occasion === 'past')
      .catch((error: unknown) => log.warn('room', 'encrypted invitation could not be saved', { error }))
  if (!isCurrent()) return nothingYet(message)
  if (!invite.name || invite.name.length > MAX_CABIN_NAME) throw new Error('Не удалось прочитать название каюты')
  return {
    text: `Тре! Жду тебя в каюте «${invite.name}»`,
    ...(!mine && !isRefused && { cabinInvite: { room: invite.room, issuedAt: invite.issuedAt } }),
  }
}

async function openReplacement(
  content: RecoveryReplacement,
  { message, me, sender }: Envelope,
  options: ParseOptions,
  parseAgain: (options: ParseOptions) => Promise<Reading>,
): Promise<Meaning> {
  if (options.deferRecoveryReplacement) {
    const isCurrent = captureOpening()
    await recovery.waitForHistory()
    if (!isCurrent()) return nothingYet(message)
    if (!recovery.isAuthorized(me, sender, content.messageId, messagesWith(sender))) return CONSUMED
    const later = () => parseAgain({ ...options, deferRecoveryReplacement: undefined })
    return options.deferRecoveryReplacement(later) ? CONSUMED : nothingYet(message)
  }
  if (!(await recovery.accept(sender, content))) return CONSUMED
  const { body, media } = content
  return { text: body, replacement: content, ...(media && { descriptor: { body, ...media } }) }
}

async function openRecovery(
  text: string,
  envelope: Envelope,
  options: ParseOptions,
  parseAgain: (options: ParseOptions) => Promise<Reading>,
): Promise<Meaning> {
  const content = readRecoveryContent(text)
  if (!content || envelope.group || envelope.mine) return CONSUMED
  const { sender, senderDevice } = envelope
  if (encryption.isRefusedWriting(sender, senderDevice, options.at ?? serverNow())) return CONSUMED
  if (content.type === 'replacement') return openReplacement(content, envelope, options, parseAgain)
  if (options.occasion !== 'past') void recovery.answer(sender, content, senderDevice)
  return CONSUMED
}

/** Tells by its first line what a decrypted text is. Throws for a damaged attachment. */
export async function readDecryptedText(
  text: string,
  envelope: Envelope,
  options: ParseOptions,
  parseAgain: (options: ParseOptions) => Promise<Reading>,
): Promise<Meaning> {
  const { message } = envelope
  if (text.startsWith(ROOM_INVITE_PREFIX)) return openInvite(text, envelope, options)
  if (text.startsWith(RECOVERY_PREFIX)) return openRecovery(text, envelope, options, parseAgain)
  const context = { id: message.attrs.id, originId: originId(message), encrypted: true }
  if (!HIDDEN_BODY_PREFIXES.some((prefix) => text.startsWith(prefix)) && isHiddenProtocolBody(text, context))
    return CONSUMED
  try {
    const action = parseMessageAction(text)
    if (action) return { text: action.kind === 'edit' ? action.body : '', action }
  } catch (error) {
    log.warn('omemo', 'invalid authenticated message action rejected', { error })
    return CONSUMED // perhaps of a newer version: reading it again tells no more
  }
  const descriptor = parseMediaDescriptor(text)
  return descriptor ? { text: descriptor.body, descriptor } : { text }
}
