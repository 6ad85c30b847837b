import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { addComposerFiles } from '@/chat/composer/addFiles'
import { nameBlobFile } from '@/chat/composer/pickedFiles'
import { sendAttachments } from '@/chat/composer/sendAttachments'
import {
  addPendingAttachments,
  clearPendingAttachments,
  formatFileSize,
  getPendingAttachments,
  makePendingAttachment,
  removePendingAttachment,
  settleQueuedAttachment,
  takePendingAttachments,
} from '@/chat/drafts/pendingAttachments'
import { useSession } from '@/core/session/sessionStore'
import { flushFileOutbox, onFileSettled } from '@/media/outbox/fileOutbox'
import { UploadError } from '@/media/transport/uploadErrors'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { attachments, encryption } from '@/xmpp/ports'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const clara = 'clara@kavinta.test'
const place = { owner: anna, chat: boris, mode: null }

let sent: string[]
/** What sending each file, by its content, ends with. */
let failures: Record<string, Error>
const undo: (() => void)[] = []

beforeEach(() => {
  sent = []
  failures = {}
  const client = {
    streamManagement: { enabled: false },
    send: (stanza: Element) => Promise.resolve(void sent.push(stanza.getChildText('encrypted')!)),
    iqCaller: { request: () => Promise.resolve(xml('iq')) },
    on: () => {},
    removeListener: () => {},
  }
  setXmpp(client as unknown as XmppClient)
  undo.push(
    encryption.canEncrypt.connect(() => true),
    encryption.encryptMessage.connect((_to, text) => Promise.resolve(sealAnswer(xml('encrypted', {}, text)))),
    attachments.prepareUpload.connect(async (file) => {
      const failure = failures[await file.text()]
      if (failure) throw failure
      return { uploadBlob: file, uploadName: '', uploadMime: '', finish: (url) => url }
    }),
    attachments.upload.connect(async (file) => ({ getUrl: `aesgcm://share.test/${await file.text()}` })),
    onFileSettled(settleQueuedAttachment),
  )
  useSession.getState().setOnline(anna)
  useSession.getState().setReconnecting() // the outbox waits until a test lets it go
})
afterEach(() => {
  clearPendingAttachments()
  setXmpp(null)
  useSession.getState().reset()
  document.body.replaceChildren()
  for (const disconnect of undo.splice(0)) disconnect()
})

const pick = (text: string, type = 'a/b', name = text) => makePendingAttachment(new File([text], name, { type }), name)
const pack = () => getPendingAttachments().map(({ name, queued }) => (queued ? `${name} → ${queued.chat}` : name))
const files = () => sent.map((text) => /share\.test\/(\w+)/.exec(text)?.[1])

describe('a send of several files', () => {
  test('brings the pictures first, and says of other files that they are files', async () => {
    await sendAttachments(place, [
      pick('one'),
      pick('two', 'image/svg+xml'),
      pick('three', 'video/mp4'),
      pick('four', '', 'IMG_4.HEIC'),
    ])
    expect(files()).toEqual(['two', 'four', 'one', 'three'])
    expect(sent.map((text) => text.includes('"file"'))).toEqual([false, false, true, false])
  })

  test('that a broken line ends keeps the rest, to go by itself or with the next text, but once', async () => {
    failures.two = new Error('Сеть')
    await sendAttachments(place, [pick('one'), pick('two'), pick('three'), pick('four')])
    expect(files()).toEqual(['one'])
    expect(pack()).toEqual(['two', 'three', 'four'].map((name) => `${name} → ${boris}`))

    expect(takePendingAttachments(clara)).toEqual([])
    removePendingAttachment(getPendingAttachments()[2]!)
    failures = { three: new UploadError('Запрещено', { permanent: true }) }
    useSession.getState().setOnline(anna)
    await flushFileOutbox()
    expect(files()).toEqual(['one', 'two'])
    expect(pack()).toEqual(['three'])
    expect(takePendingAttachments(clara)).toEqual([]) // refused while another chat was open
  })

  test('takes a waiting file along, and the outbox forgets it', async () => {
    failures.one = new Error('Сеть')
    await sendAttachments(place, [pick('one')])
    failures = {}
    useSession.getState().setOnline(anna)
    await sendAttachments(place, takePendingAttachments(boris))
    await flushFileOutbox()
    expect(files()).toEqual(['one'])
    expect(pack()).toEqual([])
  })

  test('keeps a waiting voice message what it is, under the id of its first try', async () => {
    failures.one = new Error('Upload network error')
    await sendAttachments(place, [{ ...pick('one', 'audio/webm'), spoken: { chat: boris, messageId: 'v' } }])
    await expect.poll(() => document.body.textContent).toContain('Связь оборвалась при загрузке')
    const { messageId } = getPendingAttachments()[0]!.queued!
    failures = {}
    await sendAttachments(place, takePendingAttachments(boris))
    expect(Object.values(useSession.getState().messages).flat()).toMatchObject([{ id: messageId, mediaKind: 'audio' }])
  })

  test('hands a file that is too large for the server to the other device', async () => {
    failures.one = new UploadError('Велик', { permanent: true, tooLarge: true })
    const offer = await sendAttachments(place, [pick('one'), pick('two')])
    expect(offer).toMatchObject({ name: 'one', reason: 'Велик' })
    expect(pack()).toEqual(['two'])

    clearPendingAttachments()
    const inRoom = { ...place, chat: 'club@groups.kavinta.test' }
    useSession.getState().setContacts([{ jid: inRoom.chat, name: 'Клуб', kind: 'group' }])
    useSession.getState().setMucOccupant(inRoom.chat, 'b', true, boris)
    expect(await sendAttachments(inRoom, [pick('one'), pick('two')])).toBeUndefined()
    expect(pack()).toEqual(['one', 'two'])
    expect(takePendingAttachments(clara)).toEqual([])
  })
})

describe('picked files', () => {
  const sized = (name: string, size: number) => Object.defineProperty(new File([], name), 'size', { value: size })
  const GB = 1024 ** 3
  const room = 'club@groups.kavinta.test'

  test.each([
    { chat: boris, sizes: { a: 1, b: 0.3 * GB, c: GB }, kept: ['a'], direct: 'b' },
    { chat: room, sizes: { a: 1, b: GB }, kept: ['a', 'b'], direct: undefined },
    { chat: room, sizes: { a: 1, b: 1.6 * GB }, kept: [], direct: undefined },
    { chat: boris, sizes: { a: 1, b: 21 * GB }, kept: [], direct: undefined },
    { chat: boris, sizes: { empty: 0, b: 1 }, kept: ['b'], direct: undefined },
  ])('go where they fit: $sizes to $chat', ({ chat, sizes, kept, direct }) => {
    const offer = addComposerFiles(
      chat,
      Object.entries(sizes).map(([name, size]) => sized(name, size)),
    )
    expect(pack()).toEqual(kept)
    expect(offer?.name).toBe(direct)
  })

  test('without a name get one that fits their type', () => {
    expect(nameBlobFile(new Blob([], { type: 'image/png' }), 'paste-1.tmp').name).toBe('paste-1.png')
    expect(nameBlobFile(new Blob([], { type: 'audio/mp4' }), 'paste-1').name).toBe('paste-1.ogg')
    expect(nameBlobFile(new Blob([]), 'paste-1')).toMatchObject({
      name: 'paste-1.bin',
      type: 'application/octet-stream',
    })
  })

  test('free their previews when they leave', () => {
    const released = vi.spyOn(URL, 'revokeObjectURL')
    addPendingAttachments([pick('a', 'image/png'), pick('b')])
    takePendingAttachments(boris)
    expect(released).toHaveBeenCalledOnce()
    released.mockRestore()
  })
})

test.each([
  [1023, '1023 Б'],
  [1536, '1.5 КБ'],
  [1024 ** 3 * 1.5, '1.50 ГБ'],
])('%i bytes read as %s', (bytes, text) => expect(formatFileSize(bytes)).toBe(text))
