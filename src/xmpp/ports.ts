import { joinList } from '@/core/joinList'
import { port, ports } from '@/core/ports'
import type { ControlKind } from '@/core/protocol/controlPayload'
import type { RecoveryReplacement, RecoveryRequestContent } from '@/core/protocol/recoveryPayload'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import type { Occasion, ParseOptions, Reading } from '@/xmpp/receiving/parsedMessage'

/*
 * What the session calls in higher folders, whose `wiring.ts` connects it: "find references" leads there. A question
 * with one answer is a port; what several features take part in is a list, and they are asked in the order of joining.
 */

const nothing = () => port((): void => {})
const settled = () => port((): Promise<void> => Promise.resolve())
/** Takes a stanza or not. True when it did: then nobody else is asked. */
export type Taker = (stanza: Element) => boolean
const taker = () => port<[Element], boolean>(() => false)

// Encryption

export interface EncryptOptions {
  /** Given for a group message: the first argument is then the room. */
  members?: readonly string[]
  /** Members who are away: no message waits for them to get keys, or for the user to confirm their new devices. */
  awayMembers?: readonly string[]
  /** Every device of the recipient must be verified. */
  requireVerifiedRecipients?: boolean
  /**
   * "confirmed": only devices that the user confirmed. "all": unconfirmed ones too, since the content is no secret.
   * "refused too": everybody who may ever have had a key, for what takes words back. It leaves without those who can't
   * be reached.
   */
  readers?: 'confirmed' | 'all' | 'refused too'
  /**
   * Only for messages that a queue sends again after a crash: receives a function that saves this device's own key to
   * the message. To be called while the message is being sent; the queue keeps the message until that is done.
   */
  keepLater?: (keep: () => Promise<void>) => void
}

/** Why a message wasn't encrypted; "no_trusted" also covers people of a room whom the user hasn't confirmed. */
export type EncryptFailReason = 'not_ready' | 'no_trusted' | 'no_devices' | 'no_answer' | 'no_session' | 'error'

export interface EncryptRefusal {
  reason: EncryptFailReason
  /** A finished sentence for the user. */
  message: string
  /** The user must first decide about the recipient's devices. */
  mustConfirm?: boolean
}

/** The encrypted elements, or why there are none. */
export type SealAnswer = ({ ok: true } & Sealed) | ({ ok: false } & EncryptRefusal)

export interface Sealed {
  /** To be put into the stanza. */
  elements: Element[]
  /**
   * To be asked right before the stanza is written. Trust, a room's members and their devices can change during every
   * wait, and nobody who lost the right to read it may get the message.
   */
  mayStillGo: () => boolean
}

/** What became of an encrypted message. */
export type Opened =
  | { is: 'text'; text: string }
  /** A key exchange, a blank, or a repeat. */
  | { is: 'nothing' }
  /** The keys aren't loaded, or the room hasn't told who the author is. */
  | { is: 'later' }
  | Closed

/** "decision": the user has to decide about the sender's device, and `hint` tells him so. Else that is for the log. */
export interface Closed {
  is: 'closed'
  why: 'decision' | 'no key' | 'read before' | 'broken'
  hint: string
}

export interface DecryptOptions {
  /** Id of the trace that the steps are written to. */
  diagnosticId?: string
  /** By default "missed", which also fits what no chat keeps. */
  occasion?: Occasion
  /** When an archived message was sent. */
  stamp?: number
}

export interface ArchivedMessage {
  msg: Element
  /** When it was sent. */
  ts?: number
}

export const encryption = ports({
  /** Loads the account's keys; rejects when that fails. */
  init: (_account: string): Promise<void> => Promise.resolve(),
  isReady: (): boolean => false,
  getDeviceId: (): number | null => null,
  /** `forget`: the account changed, nothing of it may stay. */
  pauseAutomaticRepair: (_options?: { forget?: boolean }): void => {},
  canEncrypt: (): boolean => false,
  /** Never rejects. */
  encryptMessage: (_to: string, _text: string, _options?: EncryptOptions): Promise<SealAnswer> =>
    Promise.resolve({ ok: false, reason: 'not_ready', message: '' }),
  /** To be called while the user types: the next message to these people then needn't wait until keys are saved. */
  prepareToSend: (_people: readonly string[]): void => {},
  /** The keys couldn't be saved the last time, as with a full disk. Little can be encrypted then. */
  areKeysUnsaved: (): boolean => false,
  /** Whether no window uses the account's keys just now. */
  areKeysFree: (_account: string): Promise<boolean> => Promise.resolve(false),
  decryptMessage: (_message: Element, _options?: DecryptOptions): Promise<Opened> => Promise.resolve({ is: 'later' }),
  /** Decrypts a page of archived messages ahead of `decryptMessage`, much faster than one by one. Never rejects. */
  openTogether: (_messages: readonly ArchivedMessage[], _wereRead?: boolean): Promise<void> => Promise.resolve(),
  /** To be called before anybody notes that such messages needn't be read again. Rejects when that fails. */
  saveWaitingKeys: (_account: string): Promise<void> => Promise.resolve(),
  /** Whether the user refused the device before it wrote this. */
  isRefusedWriting: (_sender: string, _device: number | undefined, _ts: number): boolean => false,
  /** Whether what the device writes stays closed until the user has decided on it. */
  awaitsDecision: (_jid: string, _device: number): boolean => false,
  /** Whether messages are encrypted for the device: it is confirmed, or was there from the start. */
  isTrusted: (_jid: string, _device: number): boolean => false,
  /** Those of his devices for which they aren't. */
  untrustedDevices: (_jid: string): number[] => [],
  /** Whether his server says that he has none: nothing can be encrypted for him, perhaps for ever. */
  hasNoDevices: (_jid: string): boolean => false,
  maybeAutoRepair: (
    _peer: string,
    _options?: { existing?: boolean },
  ): Promise<{ ok: boolean; message: string } | null> => Promise.resolve(null),
})

/** The people of a room that the user confirmed on this device. */
export const roomRecipients = ports({
  load: (_account: string, _room: string): string[] => [],
  save: (_account: string, _room: string, _recipients: readonly string[]): void => {},
  /** Everybody who belongs to the room, allowed or not, as far as this device knows. */
  everybody: (_account: string, _room: string): string[] => [],
  /** Somebody wrote or read there, now or when the archive says. */
  meet: (_account: string, _room: string, _jid: string, _when: { isOld: boolean }): void => {},
  /** The room put these people out. */
  forget: (_account: string, _room: string, _jids: readonly string[]): void => {},
})

/** Encryption refused; the message is for the user. */
export class ControlNotSealed extends Error {
  readonly refusal: EncryptRefusal
  constructor(refusal: EncryptRefusal) {
    super('Не удалось защитить действие – открытые данные не отправлены')
    this.refusal = refusal
  }
}

/** Control messages: what features send each other, encrypted. */
export const control = ports({
  /** Encrypts the child; answers the elements for the stanza. */
  seal: (_kind: ControlKind, _to: string, _type: 'chat' | 'groupchat', _child: Element): Promise<Element[]> =>
    Promise.reject(new Error('Шифрование ещё не готово')),
  /**
   * Decrypts: answers the message with the child in place, or null when it isn't for this device. Rejects when it isn't
   * authentic. `storedAt`: when the archive got it that it comes from.
   */
  open: (_message: Element, _storedAt?: number): Promise<Element | null> => Promise.resolve(null),
  /** Told of a message that `open` has rejected, and why: somebody may have called in vain. */
  noteUnopened: (_message: Element, _error: unknown): void => {},
  /** Whether the message was decrypted by `open`, under the current account and connection. */
  isAuthenticated: (_message: Element): boolean => false,
})

export type SignalModeKind = 'signal-chat' | 'signal-preview'

/** The Signal mode: a second encryption for one-to-one messages, whose keys the desktop shell has. */
export const signalMode = ports({
  isAvailable: (): boolean => false,
  /** The mode that the user chose for the chat; null for the ordinary encryption. */
  chatCryptoMode: (_account: string, _peer: string): SignalModeKind | null => null,
  parseMessage: (_message: Element, _options: ParseOptions): Promise<Reading> => Promise.resolve({ kind: 'consumed' }),
  sendText: (_mode: SignalModeKind, _peer: string, _text: string, _existingId?: string) =>
    Promise.reject<'sent' | 'queued'>(new Error('Защищённая очередь недоступна')),
  flushOutboxes: (_account: string): Promise<void> => Promise.resolve(),
})

/** Requests a one-to-one message that couldn't be decrypted from its sender again. */
export const recovery = ports({
  /** Counts replacements of the keys and changes of the account: work begun before is dropped. */
  keysReplaced: (): number => 0,
  request: (_peer: string, _messageId: string): Promise<boolean> => Promise.resolve(false),
  /** `device`: which one asks. */
  answer: (_peer: string, _request: RecoveryRequestContent, _device?: number): Promise<boolean> =>
    Promise.resolve(false),
  /** Whether the replacement may take the place of the message. */
  accept: (_peer: string, _replacement: RecoveryReplacement): Promise<boolean> => Promise.resolve(false),
  isAuthorized: (_account: string, _peer: string, _messageId: string, _messages: readonly ChatMessage[]): boolean =>
    false,
  stateOf: (_message: ChatMessage): 'idle' | 'waiting' | 'expired' | 'failed' => 'idle',
  waitForHistory: (): Promise<boolean> => Promise.resolve(true),
})

interface RoomInvite {
  room: string
  name: string
  issuedAt: number
  /** An invitation into a running call: shown, not kept. */
  call?: boolean
}

/** Invitations into cabins, which are sent as encrypted messages. */
export const roomInvites = ports({
  authenticate: (_text: string, _sender: string, _recipient: string): RoomInvite | null => null,
  keep: (_text: string, _sender: string, _recipient: string, _historyReplay: boolean): Promise<void> =>
    Promise.resolve(),
})

/** Whether the user switched encryption off for the one-to-one chat. */
export const isPlainChatMode = port((_account: string, _peer: string): boolean => false)

// Where a stanza goes

/** PubSub events and the like. Asked first of all, except about archive results. */
export const eventTakers = joinList<Taker>()

/** Messages of features, whether they came plain or were decrypted from a control message. */
export const messageTakers = joinList<Taker>()

/** Decrypted call IQs, and error replies to our own. Whoever knows a special case joins before the general one. */
export const callIqTakers = joinList<Taker>()

export const callIqs = {
  /** Decrypts a call IQ; rejects when it isn't authentic. */
  open: port((_iq: Element): Promise<Element> => Promise.reject(new Error('No call engine'))),
  /** The encrypted reply to the decrypted IQ; true for an empty one. */
  replyFor: port((_inner: Element): Promise<Element | true> => Promise.resolve(true)),
  answerCabinKeys: port((_iq: Element): Promise<Element | null> => Promise.resolve(null)),
  noteRejected: port((_sender: string, _failure: unknown): void => {}),
}

/** An invitation that the archive holds. */
export interface StoredCall {
  from: string
  id: string
  ts: number
}

/** Nobody calls for longer, the question for his microphone included: by then a device has answered, or none did. */
export const LONGEST_CALL_MS = 90_000

/** Told who called while this device was away, and how far the archive is read: no time means to its end. */
export const callsWhileAway = port((_stored: readonly StoredCall[], _readUpTo?: number): void => {})

/** Whether the message is an unencrypted room invitation. */
export const isPlainRoomInvite = taker()

/** The gateway's answer to a push registration. */
export const notePushAck = port((_sender: string, _node: string, _request: string, _client: XmppClient): void => {})

// Messages and rooms

/** What cabins, the group voice rooms, add to rooms. */
export const cabinPresence = {
  /** The user's own part in the room's call, for his presences there. */
  voiceExtras: port((_room: string): Element[] => []),
  handle: port((_presence: Element): void => {}),
}

export interface EncryptedUpload {
  uploadBlob: Blob
  uploadName: string
  uploadMime: string
  /** The link that opens the file, from the address under which the upload is served. */
  finish(getUrl: string): string
}

export interface StickerType {
  mime: string
  /** Without the dot. */
  ext: string
  /** "tgs": a vector animation that the program can't show. */
  kind: 'tgs' | 'webm' | 'gif' | 'webp' | 'jpeg' | 'png' | 'unknown'
}

/** Told the progress in percent; null at the end. What it throws before ends the upload. */
export type UploadProgress = (percent: number | null) => void

const noAttachments = () => Promise.reject(new Error('Отправка файлов недоступна'))

export const attachments = {
  /** Encrypts a file with a key of its own. */
  prepareUpload: port((_file: Blob): Promise<EncryptedUpload> => noAttachments()),
  /** Puts bytes that are encrypted already on the space's file service. */
  upload: port((_file: Blob, _name: string, _mime: string, _onProgress: UploadProgress): Promise<{ getUrl: string }> =>
    noAttachments(),
  ),
  sniffStickerType: port((_file: Blob, _declaredMime?: string): Promise<StickerType> => noAttachments()),
}

export const flushFileOutbox = settled()

/** Files and video notes that wait to be sent. */
export const waitingFiles = {
  retryVideoNote: port((_messageId: string, _peer: string): Promise<void> => Promise.resolve()),
  /** Another tab ended and left some. */
  takeOver: settled(),
  /** Their message, or their chat, was deleted. */
  drop: port((_messageId: string): void => {}),
  dropChat: port((_peer: string): void => {}),
}

/** Whether the user is sharing his screen, and with it the system's notifications. */
export const isScreenShown = port((): boolean => false)

/** The user clicked on a notification of a message. */
export const openNotifiedChat = port((_peer: string): void => {})

export interface AndroidNotice {
  from: string
  fromName: string
  /** The message's. */
  id?: string
  body: string
}

/** The system notifications of the Android shell. */
export const androidNotifications = {
  incoming: port((_message: AndroidNotice): Promise<void> => Promise.resolve()),
  /** A message of an unread chat was corrected, or deleted: it has no text then. */
  change: port((_message: Required<AndroidNotice>): Promise<void> => Promise.resolve()),
  /** Whether another window lies over the program. */
  appCovered: port((): Promise<boolean> => Promise.resolve(false)),
  clearChat: port((_peer: string): Promise<void> => Promise.resolve()),
}

// Link, the pairing of this device with those of contacts

export interface LinkDevice {
  fullJid: string
  deviceId: string
}

export const link = {
  /** Called first when an account ends: also retires the current client, whose late stanzas are ignored. */
  retireAccount: nothing(),
  isPairedMessage: taker(),
  initializeEnrollment: port((_fullJid: string, _desktop: boolean, _isCurrent: () => boolean): Promise<void> =>
    Promise.resolve(),
  ),
  enrolledId: port((_fullJid: string): string | null => null),
  loadPairs: port((_account: string, _deviceId: string): Promise<void> => Promise.resolve()),
  announceCard: port((_force: boolean): Promise<void> => Promise.resolve()),
  openFrame: port((_message: Element, _fullJid: string, _deviceId: string): Promise<Element | null> =>
    Promise.resolve(null),
  ),
  handlePacket: port((_packet: Element): boolean => false),
}

// Ends of an account

/** Ends the call without its sounds. Settles once the other side was told, after a second at the latest. */
export const hangUpSilently = settled()
export const stopCabinScreenShare = settled()
export const leaveCabinCall = settled()

export const spaceHead = {
  /** Another account forgets the unlocked password. */
  bindAccount: port((_account: string): void => {}),
  forgetMasterPassword: nothing(),
}

// Connection state for the device

export const noteXmppAlive = port((_online: boolean): void => {})
export const recordSessionBind = port((_management: { enabled: boolean; id: string }): void => {})
export const stopAndroidKeepAlive = settled()
