import type { Element } from '@xmpp/client-core'
import { elText } from '@/core/elements'
import { withoutMarkPiles } from '@/core/incomingBounds'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { isHiddenProtocolBody, MESSAGE_ACTION_PREFIX } from '@/core/protocol/hiddenBody'
import { CLOSED_HINTS, OMEMO_UI_HINT, omemoFallbackBody } from '@/core/protocol/omemoElements'
import { isSignalChatMessage, SIGNAL_LINK_ID_PATTERN, SIGNAL_LINK_NS } from '@/core/protocol/signalIds'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findStoredMessage } from '@/core/session/storedMessages'
import { parseRetract } from '@/xmpp/actions/applyAction'
import { keysPlace } from '@/xmpp/client/keysElsewhere'
import { type Closed, encryption, link, recovery, signalMode } from '@/xmpp/ports'
import { nothingYet } from '@/xmpp/receiving/deviceKeys'
import { type DecryptFailure, omemoDiagnosticId, traceDecryptFailure } from '@/xmpp/receiving/decryptDiagnostics'
import { captureOpening, type Meaning, type OpenedText, readDecryptedText } from '@/xmpp/receiving/decryptedPayload'
import { authorOf, type Envelope, findReadableOwnCopy, readEnvelope } from '@/xmpp/receiving/envelope'
import { originId, stanzaIdsOf } from '@/xmpp/receiving/messageElement'
import { messageMedia } from '@/xmpp/receiving/messageMedia'
import { CONSUMED, type NotShown, type ParseOptions, type Reading } from '@/xmpp/receiving/parsedMessage'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { isKnownOnceLoaded } from '@/xmpp/roster/knownPeople'
import { hasReactions } from '@/xmpp/sending/reactions'

const NS_CABIN_WATCH = 'urn:tremzor:cabin-watch:0'
const OWN_NOT_OPENED =
  '🔒 Сообщение с другого вашего устройства пока не открылось. Проверьте устройства в настройках шифрования.'

/** A message that couldn't be decrypted, with the text that is shown instead. */
interface NotOpened {
  text: string
  failure: DecryptFailure
  why?: Closed['why']
}

type ReadText = OpenedText & { encrypted: boolean }
type Content = ReadText | NotOpened | NotShown

const hasChild = (message: Element, name: string, xmlns: string) => Boolean(message.getChild(name, xmlns))

/** Messages between programs, which are handled elsewhere. */
const isControlTraffic = (message: Element): boolean =>
  (message.attrs.type === 'groupchat' &&
    (hasChild(message, 'watch', NS_CABIN_WATCH) || hasChild(message, 'watch-req', NS_CABIN_WATCH))) ||
  hasChild(message, 'control', CONTROL_NS) ||
  link.isPairedMessage(message) ||
  hasChild(message, 'link', NS.LINK) ||
  hasChild(message, 'signal-link', SIGNAL_LINK_NS) ||
  SIGNAL_LINK_ID_PATTERN.test(message.attrs.id ?? '')

const keysIn = (message: Element): Element[] =>
  message.getChild('encrypted', NS.OMEMO)?.getChild('header')?.getChildren('key') ?? []

/**
 * Why a message has no key for this device: its sender encrypts only for people whom he allowed and devices that he
 * trusts, and lists them in the message.
 */
function whyWithoutKey({ message, group, mine, me }: Envelope): string | undefined {
  const keys = keysIn(message)
  if (mine || keys.length === 0) return undefined
  const ours = keys.filter(({ attrs: { jid } }) => !jid || bareJid(jid) === me)
  if (group && ours.length === 0) return CLOSED_HINTS.notAllowed
  const device = encryption.getDeviceId()
  return device === null || ours.some(({ attrs }) => Number(attrs.rid) === device)
    ? undefined
    : CLOSED_HINTS.deviceUnconfirmed
}

/** Whether the sender was asked for the message again, be it before this page was loaded. */
function isRequested({ group, mine, id, sender, me }: Envelope): boolean {
  if (group || mine) return false
  const stored = findStoredMessage(sender, id)
  const placeholder: ChatMessage = { id, from: sender, to: me, body: '', ts: 0, mine: false, omemoError: true }
  return recovery.stateOf(stored?.omemoError && !stored.mine ? stored : placeholder) === 'waiting'
}

/** What is shown for a message that couldn't be decrypted. */
function notOpened(envelope: Envelope, options: ParseOptions, failure: DecryptFailure, closed?: Closed): Content {
  if (envelope.silent) return nothingYet(envelope.message)
  const { mine, sender } = envelope
  const { why, hint = '' } = closed ?? {}
  const copy = findReadableOwnCopy(envelope)
  // It is readable already, or can't be expected to be: unlike one that waits for the user's word.
  const isSilent = mine ? copy !== undefined : options.occasion === 'past' && why !== 'decision'
  if (isSilent && !isRequested(envelope)) {
    if (copy) return { kind: 'known', msg: copy }
    const told = envelope.group ? whyWithoutKey(envelope) : CLOSED_HINTS.lost
    const text = (why === 'no key' && told) || ''
    return { kind: 'closed', msg: toMessage(envelope, options, { text, failure, why }) }
  }
  if (failure === 'failed') log.info('omemo', 'не открылось сообщение', { peer: sender, why, hint })
  if (why === 'decision') {
    const where = mine ? 'Откройте «Параметры → Шифрование».' : 'Откройте «Устройства OMEMO».'
    return { text: `🔒 ${hint} ${where}`, failure, why }
  }
  const lacksRoom = failure !== 'fallback' && encryption.areKeysUnsaved()
  const whyClosed = keysPlace().elsewhere ? CLOSED_HINTS.otherTab : lacksRoom ? CLOSED_HINTS.diskFull : undefined
  const awaited = whyWithoutKey(envelope) ?? whyClosed
  // Only the sender of a one-to-one message is asked to send it again: any other is lost.
  const isLost = failure === 'failed' && (mine || envelope.group) && encryption.isReady()
  return { text: awaited ?? (isLost ? CLOSED_HINTS.lost : mine ? OWN_NOT_OPENED : OMEMO_UI_HINT), failure, why }
}

/** Starts repairing the sender's session, unless the message was already requested again. */
function repairAfterDecryptFailure(envelope: Envelope, options: ParseOptions, why?: Closed['why']): void {
  const { group, mine, silent, sender, senderDevice, me } = envelope
  if (group || silent || options.occasion === 'past' || encryption.areKeysUnsaved() || why === 'decision') return
  if (mine) {
    // An own device that didn't encrypt for this one waits for the user to confirm it there.
    if (senderDevice !== encryption.getDeviceId() && why !== 'no key') void encryption.maybeAutoRepair(me)
    return
  }
  if (isRequested(envelope)) return
  void isKnownOnceLoaded(sender).then((known) => (known ? encryption.maybeAutoRepair(sender) : null))
}

async function decrypt(envelope: Envelope, options: ParseOptions, diagnosticId?: string): Promise<Content> {
  // Encryption holds the message until the room has told who its author is, and reads it then.
  const isHeld = envelope.group && !groupAuthorOf(envelope.message)
  let content: Meaning
  try {
    const opened = await encryption.decryptMessage(envelope.message, {
      occasion: options.occasion,
      stamp: options.occasion === 'live' ? undefined : options.at,
      diagnosticId,
    })
    if (opened.is === 'nothing') return CONSUMED
    if (opened.is !== 'text')
      return isHeld
        ? nothingYet(envelope.message)
        : notOpened(envelope, options, 'failed', opened.is === 'closed' ? opened : undefined)
    content = await readDecryptedText(opened.text, envelope, options, (again) =>
      parseChatMessageEl(envelope.message, again),
    )
  } catch (error) {
    if (error instanceof Error && error.name === 'OmemoReceiveCancelled') return nothingYet(envelope.message)
    log.warn('omemo', 'decryption interrupted', { error })
    return notOpened(envelope, options, 'interrupted')
  }
  return 'kind' in content ? content : { ...content, encrypted: true }
}

async function readContent(envelope: Envelope, options: ParseOptions, diagnosticId?: string): Promise<Content> {
  const content: Content = envelope.omemo
    ? await decrypt(envelope, options, diagnosticId)
    : { text: elText(envelope.message.getChild('body')), encrypted: false }
  if (!('encrypted' in content) || !omemoFallbackBody(content.text)) return content
  return notOpened(envelope, options, envelope.omemo ? 'failed' : 'fallback')
}

/** Messages that must not be shown although they are readable. */
function refuse(content: ReadText, { message }: Envelope): NotShown | undefined {
  if (content.action) return undefined
  // Edits, retractions and reactions are only accepted encrypted; reading these again would change nothing.
  const changesAnother = message.getChild('replace') ?? parseRetract(message) ?? hasReactions(message)
  if (changesAnother || content.text.startsWith(MESSAGE_ACTION_PREFIX)) return CONSUMED
  const id = content.replacement?.messageId ?? message.attrs.id
  const context = { id, originId: content.replacement ? id : originId(message), encrypted: content.encrypted }
  if (isHiddenProtocolBody(content.text, context)) return CONSUMED
  return content.text ? undefined : nothingYet(message)
}

function addresses({
  group,
  mine,
  me,
  sender,
  recipient,
  nick,
}: Envelope): Pick<ChatMessage, 'from' | 'to' | 'mucNick'> {
  if (group) return { from: mine ? me : sender, to: sender, mucNick: nick }
  // A private message from a group's member must not show as the group's own.
  return mine ? { from: me, to: recipient } : { from: sender, to: me, ...(nick && { mucNick: nick }) }
}

function quote({ message }: Envelope, replacement: OpenedText['replacement']): Partial<ChatMessage> {
  if (replacement?.reply) {
    const { id, from, body } = replacement.reply
    return { replyToId: id, replyToFrom: from, replyToBody: body }
  }
  const reply = message.getChild('reply', NS.REPLY) ?? message.getChild('reply')
  if (!reply?.attrs.id) return {}
  return { replyToId: reply.attrs.id, ...(reply.attrs.to && { replyToFrom: bareJid(reply.attrs.to) }) }
}

function toMessage(envelope: Envelope, options: ParseOptions, content: Exclude<Content, NotShown>): ChatMessage {
  const { message, group, mine } = envelope
  const failed = 'failure' in content
  const opened = failed ? undefined : content
  const encrypted = opened?.encrypted ?? false
  const asksForTrust = !encrypted && !failed && hasChild(message, 'omemo-help', NS.OMEMO_HELP)
  const author = authorOf(envelope)
  const isFromElsewhere = mine && !group && encrypted && envelope.senderDevice !== encryption.getDeviceId()
  // A message that was sent again keeps its place, so the new archive entry's ids don't count.
  const entry = opened?.replacement ? undefined : message
  const stanzaIds = entry ? stanzaIdsOf(entry) : []
  const { archiveId } = options
  if (entry && archiveId && !stanzaIds.some(({ by, id }) => by === archiveId.by && id === archiveId.id))
    stanzaIds.push(archiveId)
  const origin = opened?.replacement?.messageId ?? originId(message)
  return {
    id: opened?.replacement?.messageId ?? envelope.id,
    ...(origin && { originId: origin }),
    ...addresses(envelope),
    body: withoutMarkPiles(content.text),
    ts: options.at ?? serverNow(),
    mine,
    ...messageMedia(message, {
      text: content.text,
      descriptor: opened?.descriptor,
      encrypted: envelope.omemo,
      failed,
    }),
    encrypted,
    ...(failed && { omemoError: true }),
    ...(opened?.cabinInvite && { cabinInvite: opened.cabinInvite }),
    ...((failed ? content.why === 'decision' : asksForTrust && !group && !mine) && { omemoTrustHelp: true as const }),
    ...(author && encrypted && { authenticatedSender: bareJid(author) }),
    ...(encrypted && envelope.senderDevice && { senderDevice: envelope.senderDevice }),
    ...(isFromElsewhere && { readers: keysIn(message).map(({ attrs }) => Number(attrs.rid)) }),
    ...(author && !encrypted && group && { expectedSender: bareJid(author) }),
    ...(mine && !failed && { receipt: 'sent' as const }),
    ...quote(envelope, opened?.replacement),
    ...(stanzaIds.length > 0 && { stanzaIds }),
  }
}

const isChatType = (type = 'normal') => type === 'chat' || type === 'normal' || type === 'groupchat'

/** Reads one message, live or archived. */
export async function parseChatMessageEl(message: Element, options: ParseOptions): Promise<Reading> {
  if (isSignalChatMessage(message)) return signalMode.parseMessage(message, options)
  if (!isChatType(message.attrs.type) || hasChild(message, 'transfer', NS.HISTORY_TRANSFER)) return nothingYet(message)
  if (isControlTraffic(message)) return CONSUMED
  const envelope = readEnvelope(message, options)
  const bodyText = elText(message.getChild('body'))
  if (!envelope || (!bodyText && !envelope.omemo)) return nothingYet(message)

  let diagnosticId: string | undefined
  if (envelope.omemo || omemoFallbackBody(bodyText)) {
    const { me, group, mine, sender, recipient, nick, id } = envelope
    const isCurrent = captureOpening()
    diagnosticId = await omemoDiagnosticId(me, mine && !group ? recipient : sender, mine, nick, id)
    if (!isCurrent()) return nothingYet(message)
  }

  const content = await readContent(envelope, options, diagnosticId)
  if ('kind' in content) return content
  const refused = 'failure' in content ? undefined : refuse(content, envelope)
  if (refused) return refused
  if ('failure' in content) {
    repairAfterDecryptFailure(envelope, options, content.why)
    if (diagnosticId) traceDecryptFailure(diagnosticId, content.failure)
  }
  const action = 'failure' in content ? undefined : content.action
  return {
    kind: action ? 'action' : 'text',
    msg: toMessage(envelope, options, content),
    ...(action?.kind === 'edit' && { correction: { replaceId: action.targetId } }),
    ...(action?.kind === 'retract' && { retraction: { targetId: action.targetId } }),
    ...(message.attrs.id && { stanzaId: message.attrs.id }),
    wantsReceipt: hasChild(message, 'request', NS.RECEIPTS),
    wantsMarkable: hasChild(message, 'markable', NS.CHAT_MARKERS),
    fullFrom: message.attrs.from ?? envelope.sender,
  }
}
