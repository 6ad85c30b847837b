import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { attachments, encryption, roomRecipients, type StickerType } from '@/xmpp/ports'
import { parseMediaDescriptor } from '@/xmpp/receiving/mediaDescriptor'
import { type LeavingFile, sendFileMessage } from '@/xmpp/sending/sendFile'
import { getBlobUrl } from '@/xmpp/sending/sentPreviews'
import { stickerToSend } from '@/xmpp/sending/stickerToSend'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

let sent: Element[]
let uploads: number
/** Runs while the file is being uploaded. */
let duringUpload: () => void
const undo: (() => void)[] = []

const newClient = () =>
  ({
    streamManagement: { enabled: false },
    send: (stanza: Element) => Promise.resolve(void sent.push(stanza)),
    iqCaller: { request: () => Promise.resolve(xml('iq')) },
    on: () => {},
    removeListener: () => {},
  }) as unknown as XmppClient

beforeEach(() => {
  sent = []
  uploads = 0
  duringUpload = () => {}
  setXmpp(newClient())
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
  const sticker: StickerType = { mime: 'video/webm', ext: 'webm', kind: 'webm' }
  undo.push(
    encryption.canEncrypt.connect(() => true),
    encryption.encryptMessage.connect((_to, text) => Promise.resolve(sealAnswer(xml('encrypted', {}, text)))),
    attachments.prepareUpload.connect((file) =>
      Promise.resolve({ uploadBlob: file, uploadName: 'x.bin', uploadMime: 'a/b', finish: (url) => `aesgcm://${url}` }),
    ),
    attachments.upload.connect(() => {
      uploads++
      duringUpload()
      return Promise.resolve({ getUrl: 'share.test/x.bin' })
    }),
    attachments.sniffStickerType.connect((_file, declared) =>
      Promise.resolve(declared === 'gzip' ? { mime: '', ext: 'tgs', kind: 'tgs' } : sticker),
    ),
  )
})
afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
  for (const disconnect of undo.splice(0)) disconnect()
})

const messages = (): ChatMessage[] => Object.values(useSession.getState().messages).flat()
const descriptors = () => sent.map((stanza) => parseMediaDescriptor(stanza.getChildText('encrypted') ?? ''))

test('the link goes inside the encrypted text, and the bubble shows the own copy', async () => {
  await sendFileMessage(`${boris}/phone`, new File(['x'], 'кот.png', { type: 'image/png' }) as File & LeavingFile)
  const [message] = messages()
  const link = 'aesgcm://share.test/x.bin'
  expect(descriptors()).toEqual([{ body: link, name: 'кот.png', mime: 'image/png', kind: 'image' }])
  expect(sent[0]!.children.map((child) => (child as Element).name)).toEqual([
    'origin-id',
    'encrypted',
    'active',
    'request',
    'store',
  ])
  expect(message).toMatchObject({ to: boris, mediaUrl: link, mediaKind: 'image', receipt: 'sent', encrypted: true })
  expect(getBlobUrl(message!.id)).toMatch(/^blob:/)
})

test('a group’s copy that comes before the confirmation shows the own file, and so does a second try', async () => {
  const shown: unknown[] = []
  const send = () => Promise.resolve(void shown.push(getBlobUrl('m1')))
  setXmpp({ ...newClient(), send } as unknown as XmppClient)
  for (const name of ['a.png', 'a.png'])
    await sendFileMessage(boris, new Blob(['x']) as LeavingFile, name, 'image/png', { existingId: 'm1' })
  expect(shown).toEqual([expect.stringMatching(/^blob:/), shown[0]])
})

test('a film whose upload outlives the connection goes over the next one, unless somebody else signs in', async () => {
  const film = new Blob(['x']) as LeavingFile
  duringUpload = () => setXmpp(newClient())
  await sendFileMessage(boris, film)
  expect([sent.length, uploads]).toEqual([1, 1])
  duringUpload = () => useSession.getState().setOnline(`${boris}/1`)
  await expect(sendFileMessage(boris, film)).rejects.toThrow('Аккаунт сменился – файл не отправлен')
  expect(sent).toHaveLength(1)
})

test('what came in during an upload stays unread until the chat is looked at', async () => {
  const { setActive, addMessage } = useSession.getState()
  const unread = () => useSession.getState().contacts.find(({ jid }) => jid === boris)?.unread
  setActive(boris)
  duringUpload = () => {
    setActive(null)
    addMessage({ id: 'came', from: boris, to: anna, body: 'Ну что?', ts: Date.now(), mine: false })
  }
  await sendFileMessage(boris, new Blob(['x']) as LeavingFile)
  expect(unread()).toBe(1)
})

test('who is allowed in a group while a film is uploaded can read it, too', async () => {
  const room = 'club@groups.kavinta.test'
  const allowed = [boris]
  const readers: unknown[] = []
  useSession.getState().setMucOccupant(room, 'b', true, boris)
  undo.push(
    roomRecipients.load.connect(() => allowed),
    encryption.encryptMessage.connect((_to, text, options) => {
      readers.push(options?.members)
      return Promise.resolve(sealAnswer(xml('encrypted', {}, text)))
    }),
  )
  duringUpload = () => {
    useSession.getState().setMucOccupant(room, 'c', true, 'clara@kavinta.test')
    allowed.push('clara@kavinta.test')
  }
  await sendFileMessage(room, new Blob(['x']) as LeavingFile)
  expect(readers).toEqual([[boris, 'clara@kavinta.test']])
})

test('a group without known members gets no file', async () => {
  await expect(sendFileMessage('club@groups.kavinta.test', new Blob(['x']) as LeavingFile)).rejects.toThrow(
    '🔒 В группе нет получателей OMEMO для файла',
  )
  expect(uploads).toBe(0)
})

test('a full disk is named, and not taken for missing encryption', async () => {
  undo.push(
    encryption.areKeysUnsaved.connect(() => true),
    encryption.encryptMessage.connect(() => Promise.resolve({ ok: false, reason: 'no_session', message: '' })),
  )
  await expect(sendFileMessage(boris, new Blob(['x']) as LeavingFile)).rejects.toThrow('Проверьте место на диске.')
  undo.push(encryption.canEncrypt.connect(() => false))
  await expect(sendFileMessage(boris, new Blob(['x']) as LeavingFile)).rejects.toThrow('Проверьте место на диске.')
  expect(sent).toEqual([])
})

test('a sticker goes under the type that it really has', async () => {
  expect(await stickerToSend(new Blob(['x']), 'IMG_20261229.jpg', 'image/webp')).toMatchObject({
    name: expect.stringMatching(/^sticker-\d+\.webm$/),
    type: 'video/webm',
  })
  await expect(stickerToSend(new Blob(['x']), 'a.webp', 'gzip')).rejects.toThrow('Telegram .tgs')
})
