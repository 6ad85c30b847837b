import { errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { MediaKind } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { detectMediaKind } from '@/core/session/mediaKind'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { ConnectionChanged, KeysNotSaved } from '@/xmpp/outbox/outboxErrors'
import type { ReplyTarget } from '@/xmpp/outbox/outboxItems'
import { attachments, encryption, type EncryptOptions, signalMode } from '@/xmpp/ports'
import { encodeMediaDescriptor } from '@/xmpp/receiving/mediaDescriptor'
import { markReadIfOnScreen, quoteFields } from '@/xmpp/sending/ownMessages'
import { noteWrittenTo } from '@/xmpp/roster/familiarNames'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'
import { getBlobUrl, rememberBlobUrl } from '@/xmpp/sending/sentPreviews'
import { encryptedTextStanza } from '@/xmpp/sending/textStanza'
import { roomReaders } from '@/xmpp/sending/roomReaders'

declare const isChecked: unique symbol
/** What came out of `leavingFile`: it doesn't tell where it was made, unless the user sends it as it is. */
export type LeavingFile = Blob & { readonly [isChecked]: true }

export interface SendFileOptions {
  /** Without one, the file's own. */
  mediaKind?: MediaKind
  /** The message's id, to send one again. */
  existingId?: string
  /** The message shows in the chat already. */
  skipAdd?: boolean
  /** The link from an earlier attempt that uploaded the file. */
  link?: string
  /** The message that it answers. */
  replyTo?: ReplyTarget
  /** Called once the file is uploaded, now or earlier; the message is sent after it resolves. A rejection ends the attempt. */
  onUploaded?: (link: string) => Promise<void>
  /** Asked until the message leaves. Nobody else gets what the user has taken back. */
  isWanted?: () => boolean
  /** Called right before the message leaves. What it throws ends the attempt. */
  beforeMessage?: () => void
}

interface SentFile {
  /** The encrypted link. */
  link: string
  kind: MediaKind
}

interface Outgoing extends Pick<SendFileOptions, 'mediaKind' | 'link' | 'replyTo' | 'onUploaded' | 'beforeMessage'> {
  id: string
  peer: string
  group: boolean
  file: Blob
  name: string
  mime: string
  checkWanted: () => void
  checkAccount: () => void
}

/** Those who are allowed at that moment: who came during a long upload reads the file, too. */
function groupReaders(account: string, room: string): EncryptOptions {
  const readers = roomReaders(account, room)
  if (readers.members.length + readers.awayMembers.length === 0)
    throw new Error('🔒 В группе нет получателей OMEMO для файла (нужны real JID членов). Открытым текстом не шлём.')
  return readers
}

async function uploadEncrypted({ file, peer, checkWanted, checkAccount }: Outgoing): Promise<string> {
  const prepared = await attachments.prepareUpload(file)
  checkAccount()
  const { uploadBlob, uploadName, uploadMime } = prepared
  const { getUrl } = await attachments.upload(uploadBlob, uploadName, uploadMime, (percent) => {
    useSession.getState().setUploadProgress(peer, percent)
    if (percent !== null) checkWanted()
  })
  const link = prepared.finish(getUrl)
  log.info('upload', 'aesgcm uploaded', { size: uploadBlob.size })
  return link
}

/**
 * Uploads the encrypted file and sends its link in an encrypted message. A film's upload outlives connections: the
 * message takes the one that stands then.
 */
async function transmitFile(out: Outgoing, account: string): Promise<SentFile> {
  const { id, peer, group, name, mime, replyTo, checkWanted, checkAccount } = out
  const readers = () => (group ? groupReaders(account, peer) : undefined)
  readers() // without any, nothing is worth an upload
  const link = out.link ?? (await uploadEncrypted(out))
  await out.onUploaded?.(link)
  checkAccount()
  const { client, sameConnection } = captureSession()
  if (!client) throw new Error('Not connected')

  const kind = out.mediaKind ?? detectMediaKind(link, mime, name)
  const text = encodeMediaDescriptor({ body: link, name, mime, kind })
  const sealed = await encryption.encryptMessage(peer, text, readers())
  checkAccount()
  if (!sealed.ok) {
    const lacksReaders = sealed.reason === 'no_devices' || sealed.reason === 'no_trusted'
    if (!lacksReaders && encryption.areKeysUnsaved()) throw new KeysNotSaved()
    throw new Error(sealed.message || '🔒 Не удалось зашифровать файл. Не отправляем открытую ссылку.')
  }
  const stanza = encryptedTextStanza({ to: peer, id, group, sealed: sealed.elements, replyTo })
  stanza.append(xml('store', { xmlns: NS.HINTS }))
  if (!sameConnection() || !sealed.mayStillGo()) throw new ConnectionChanged()
  checkWanted()
  out.beforeMessage?.()
  await sendConfirmed(client, stanza)
  if (!group) noteWrittenTo(peer)
  return { link, kind }
}

/**
 * Sends a file, always encrypted. The message shows once the server has it; after a failure there is none, and
 * `userErrorText` tells why.
 */
export async function sendFileMessage(
  to: string,
  file: LeavingFile & { name?: string },
  fileName?: string,
  mimeType?: string,
  { existingId, skipAdd = false, isWanted = () => true, ...options }: SendFileOptions = {},
): Promise<void> {
  const { jid: account, addMessage, patchOwnMessage } = useSession.getState()
  const peer = bareJid(to)
  if (account && signalMode.chatCryptoMode(account, peer))
    throw new Error('Для отправки файла переключите шифрование чата на OMEMO.')
  const { client, sameAccount } = captureSession()
  if (!client || !account) throw new Error('Not connected')
  const checkAccount = () => {
    if (!sameAccount()) throw new Error('Аккаунт сменился – файл не отправлен')
  }
  const out: Outgoing = {
    id: existingId ?? makeId('m'),
    peer,
    group: isRoomJid(peer),
    file,
    name: fileName || file.name || `file-${Date.now()}`,
    mime: mimeType || file.type || 'application/octet-stream',
    ...options,
    checkAccount,
    checkWanted() {
      if (!isWanted()) throw new Error('Файл больше не нужен')
    },
    beforeMessage() {
      options.beforeMessage?.()
      // A group's copy may show the message before the server has confirmed it: nobody downloads what he has here.
      if (!skipAdd) rememberBlobUrl(id, getBlobUrl(id) ?? URL.createObjectURL(file), file.size)
    },
  }
  const { id, group, name, mime, mediaKind, replyTo } = out
  log.info('upload', 'sendFileMessage start', { name, mime, size: file.size, peer, mediaKind, wantE2ee: true, group })
  if (!encryption.canEncrypt() && encryption.areKeysUnsaved()) throw new KeysNotSaved()
  if (!encryption.canEncrypt()) throw new Error('🔒 OMEMO включён, но шифрование недоступно. Файл не отправлен.')

  let sent: SentFile
  try {
    sent = await transmitFile(out, account)
  } catch (error) {
    log.error('upload', 'encrypted upload failed (no plaintext fallback)', { error })
    throw error instanceof Error ? error : new Error(errorText(error))
  }
  const { link, kind } = sent
  log.info('upload', 'sent', { kind, encrypted: true })
  checkAccount()
  if (skipAdd) patchOwnMessage(id, { mediaUrl: link, body: link, encrypted: true })
  else
    addMessage({
      id,
      from: bareJid(account),
      to: peer,
      body: link,
      ts: timeOfNew(peer),
      mine: true,
      mediaKind: kind,
      mediaUrl: link,
      fileName: name,
      fileSize: file.size,
      mime,
      encrypted: true,
      ...quoteFields(replyTo),
      ...(!group && { receipt: 'sent' }),
    })
  markReadIfOnScreen(peer) // an upload takes a while, and a forwarded file goes to a chat that isn't open
}
