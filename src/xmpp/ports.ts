import { joinList } from '@/core/joinList'
import { port, ports } from '@/core/ports'
import type { ControlKind } from '@/core/protocol/controlPayload'
import type { RecoveryReplacement, RecoveryRequestContent } from '@/core/protocol/recoveryPayload'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import type { ParseOptions, Reading } from '@/xmpp/receiving/parsedMessage'

/*
 * What the session calls but doesn't know: `shell/wiring.ts` connects the features above. A question with one answer is a port; what several features take
 * part in is a list that they join, and the order of the joins is that in which they are asked.
 */

const nothing = () => port((): void => {})
const settled = () => port((): Promise<void> => Promise.resolve())
/** Offered a stanza; true when it took it, which ends the offer. */
export type Taker = (stanza: Element) => boolean
const taker = () => port<[Element], boolean>(() => false)

// Encryption

/** How `getDecryptFailHint` begins when the user has to decide about the sender's device. */
export const DEVICE_APPROVAL = 'device-approval: '

export interface EncryptOptions {
  /** Its presence means a group text: the first argument is then the room. */
  members?: readonly string[]
  /** People of the room who are away: left out when they can't be reached, without holding the text. */
  awayMembers?: readonly string[]
  /** Every device of the recipient must be verified. */
  requireVerifiedRecipients?: boolean
  /** "confirmed": only devices that the user confirmed. "all": it holds nothing to read, so others may have it too. */
  readers?: 'confirmed' | 'all'
  /**
   * Only for what a queue sends again after a crash: hands out what saves this device's own key to the text. To be
   * called once the text is on its way, and the queue keeps the text until that is done.
   */
  keepLater?: (keep: () => Promise<void>) => void
}

/** Why a text wasn't encrypted; "no_trusted" also covers people of a room whom the user hasn't confirmed. */
export type EncryptFailReason = 'not_ready' | 'no_trusted' | 'no_devices' | 'no_session' | 'error'

export interface EncryptRefusal {
  reason: EncryptFailReason
  /** A finished sentence for the user. */
  message: string
  /** Somebody in a group whose devices must be confirmed first. */
  member?: string
  /** The user has to decide about the devices of the one he writes to. */
  mustConfirm?: boolean
}

/** Whoever seals answers either with what can be sent, or with why nothing can. */
export type SealAnswer = ({ ok: true } & Sealed) | ({ ok: false } & EncryptRefusal)

export interface Sealed {
  /** For the stanza. */
  elements: Element[]
  /**
   * Trust, a room's people and their devices change in every wait. To be asked right before the stanza is written: it
   * must reach nobody who lost the right to read it meanwhile.
   */
  mayStillGo: () => boolean
}

export interface DecryptOptions {
  /** The process trace to write into. */
  diagnosticId?: string
  /** From the archive: spent keys are expected, and no live session is replaced. */
  historyReplay?: boolean
  /** It comes this moment: what was read before in the same words is a repeat. */
  live?: boolean
  /** When an archived message was sent. */
  stamp?: number
}

export const encryption = ports({
  /** Prepares the account's keys; rejects when they can't be opened. */
  init: (_account: string): Promise<void> => Promise.resolve(),
  isReady: (): boolean => false,
  getDeviceId: (): number | null => null,
  /** `forget`: the account changed, nothing of it may stay. */
  pauseAutomaticRepair: (_options?: { forget?: boolean }): void => {},
  canEncrypt: (): boolean => false,
  /** Never rejects. */
  encryptMessage: (_to: string, _text: string, _options?: EncryptOptions): Promise<SealAnswer> =>
    Promise.resolve({ ok: false, reason: 'not_ready', message: '' }),
  /** While somebody types: the next text to these people then needn't wait until keys are saved. */
  prepareToSend: (_people: readonly string[]): void => {},
  /** The disk had no room for the keys the last time, without which little can be encrypted. */
  areKeysUnsaved: (): boolean => false,
  /** The text, empty for a mere key exchange, or null when it wasn't opened now. */
  decryptMessage: (_message: Element, _options?: DecryptOptions): Promise<string | null> => Promise.resolve(null),
  /** Prepares a page of archived messages for `decryptMessage`, much faster than one by one. Never rejects. */
  openTogether: (_messages: readonly Element[]): Promise<void> => Promise.resolve(),
  /** Whether the message failed only because it had been read before. Answers once. */
  consumeDecryptWasSpent: (_message: Element): boolean => false,
  /** Whether the user refused the device before it wrote this. */
  isRefusedWriting: (_sender: string, _device: number | undefined, _ts: number): boolean => false,
  /** Whether texts are sealed for the device: it is confirmed, or was there from the start. */
  isTrusted: (_jid: string, _device: number): boolean => false,
  getDecryptFailHint: (_peer: string): string | null => null,
  maybeAutoRepair: (
    _peer: string,
    _options?: { existing?: boolean },
  ): Promise<{ ok: boolean; message: string } | null> => Promise.resolve(null),
})

/** The people of a room that the user confirmed on this device. */
export const roomRecipients = ports({
  load: (_account: string, _room: string): string[] => [],
  save: (_account: string, _room: string, _recipients: readonly string[]): void => {},
})

/** Sealed control messages. */
export const control = ports({
  /** The elements that carry the sealed child. */
  seal: (_kind: ControlKind, _to: string, _type: 'chat' | 'groupchat', _child: Element): Promise<Element[]> =>
    Promise.reject(new Error('Шифрование ещё не готово')),
  /** The message with the opened child; null for one that isn't for us. Rejects when it isn't authentic. */
  open: (_message: Element): Promise<Element | null> => Promise.resolve(null),
  /** Told of one that isn't: somebody may have called in vain. */
  noteUnopened: (_message: Element): void => {},
  /** Whether the message was opened from a sealed control of the current account and connection. */
  isAuthenticated: (_message: Element): boolean => false,
})

export type SignalModeKind = 'signal-chat' | 'signal-preview'

/** The second channel of one-to-one texts, kept by the desktop shell. */
export const signalMode = ports({
  isAvailable: (): boolean => false,
  /** The channel that the user chose for the chat; null for the ordinary one. */
  chatCryptoMode: (_account: string, _peer: string): SignalModeKind | null => null,
  parseMessage: (_message: Element, _options: ParseOptions): Promise<Reading> => Promise.resolve({ kind: 'consumed' }),
  sendText: (_mode: SignalModeKind, _peer: string, _text: string, _existingId?: string) =>
    Promise.reject<'sent' | 'queued'>(new Error('Защищённая очередь недоступна')),
  flushOutboxes: (_account: string): Promise<void> => Promise.resolve(),
})

/** Getting a one-to-one message that didn't open from its sender once more. */
export const recovery = ports({
  /** How often the keys were replaced, or the account changed: work begun before is dropped. */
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

export interface RoomInvite {
  room: string
  name: string
  issuedAt: number
  /** An invitation into a running call: shown, not kept. */
  call?: boolean
}

/** Invitations into cabins, inside encrypted texts. */
export const roomInvites = ports({
  authenticate: (_text: string, _sender: string, _recipient: string): RoomInvite | null => null,
  keep: (_text: string, _sender: string, _recipient: string, _historyReplay: boolean): Promise<void> =>
    Promise.resolve(),
})

/** Whether the user switched the one-to-one chat to texts without encryption. */
export const isPlainChatMode = port((_account: string, _peer: string): boolean => false)

// Where a stanza goes

/** PubSub events and the like, asked before everything else that isn't from the archive. */
export const eventTakers = joinList<Taker>()

/** Feature messages. Each is asked for plain ones and for those opened from a sealed control. */
export const messageTakers = joinList<Taker>()

/** Opened call IQs, and the errors that answer our own. Whoever knows a special case joins before the general one. */
export const callIqTakers = joinList<Taker>()

export const callIqs = {
  /** The call IQ inside a sealed one; rejects when it isn't authentic. */
  open: port((_iq: Element): Promise<Element> => Promise.reject(new Error('No call engine'))),
  /** The sealed reply of whoever took the opened IQ; true for an empty one. */
  replyFor: port((_inner: Element): Promise<Element | true> => Promise.resolve(true)),
  answerCabinKeys: port((_iq: Element): Promise<Element | null> => Promise.resolve(null)),
  noteRejected: port((_sender: string, _failure: unknown): void => {}),
}

/** Whether the message holds a room invitation in the clear. */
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

/** Told how much has left, in percent; null at the end. */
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
  /** Their message, or their chat, was deleted. */
  drop: port((_messageId: string): void => {}),
  dropChat: port((_peer: string): void => {}),
}

/** Others see this screen, and with it what the system shows there. */
export const isScreenShown = port((): boolean => false)

/** The user clicked on a notification of a message. */
export const openNotifiedChat = port((_peer: string): void => {})

/** The system notifications of the Android shell. */
export const androidNotifications = {
  incoming: port((_message: { from: string; fromName: string; body: string }): Promise<void> => Promise.resolve()),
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
  /** Before anything else is forgotten: also retires the current client, whose late traffic is ignored. */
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
