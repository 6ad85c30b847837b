import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import {
  dropFileOf,
  enqueueFileOutbox,
  filesTo,
  flushFileOutbox,
  flushWhenEncryptionOpens,
  forgetOwnFiles,
  sendFiles,
  takeBackFile,
  useFileOutbox,
} from '@/media/outbox/fileOutbox'
import { linkOf } from '@/media/outbox/keptFiles'
import { UploadError } from '@/media/transport/uploadErrors'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp, setXmpp } from '@/xmpp/client/sessionRuntime'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { attachments, encryption, flushFileOutbox as flushSlot } from '@/xmpp/ports'
import { beginReview } from '@/xmpp/rooms/roomReview'
import { markMucSendReady, resetMucSendReady } from '@/xmpp/rooms/roomState'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'

let sent: Element[]
let ready: boolean
/** What the upload of each file, by its content, ends with. */
let failures: Record<string, Error>
const undo: (() => void)[] = []

beforeEach(() => {
  sent = []
  ready = true
  failures = {}
  const client = {
    streamManagement: { enabled: false },
    send: (stanza: Element) => Promise.resolve(void sent.push(stanza)),
    iqCaller: { request: () => Promise.resolve(xml('iq')) },
    on: () => {},
    removeListener: () => {},
  }
  setXmpp(client as unknown as XmppClient)
  undo.push(
    encryption.canEncrypt.connect(() => ready),
    encryption.encryptMessage.connect((_to, text) => Promise.resolve(sealAnswer(xml('encrypted', {}, text)))),
    attachments.upload.connect(async (file) => ({ getUrl: `aesgcm://share.test/${await file.text()}` })),
  )
  serveFiles()
  signIn(anna)
})
afterEach(() => {
  vi.useRealTimers()
  setXmpp(null)
  resetMucSendReady()
  useFileOutbox.setState({ files: [] })
  useSession.getState().reset()
  for (const disconnect of undo.splice(0)) disconnect()
  document.querySelector('#toast-root')?.remove()
})

function serveFiles() {
  undo.push(
    attachments.prepareUpload.connect(async (file) => {
      const failure = failures[await file.text()]
      if (failure) throw failure
      return { uploadBlob: file, uploadName: '', uploadMime: '', finish: (url) => url }
    }),
  )
}

function signIn(jid: string) {
  useSession.getState().reset()
  useSession.getState().setOnline(jid)
}

const waiting = (text: string, to = boris, owner = anna) => ({
  owner,
  to,
  file: new Blob([text]),
  name: text,
  mime: 'a/b',
  messageId: text,
})
const queue = (...about: Parameters<typeof waiting>) => enqueueFileOutbox(waiting(...about), 'Сеть')

const files = () => sent.map((stanza) => /share\.test\/(\w+)/.exec(stanza.toString())?.[1])

const left = () => filesTo(boris).map(({ name, held, error }) => [name, held ?? false, error])

test('files go one after another; one that never can stays for the user, and holds up none', async () => {
  failures = { refused: new UploadError('Слишком большой', { permanent: true }) }
  await sendFiles([waiting('first'), waiting('refused'), waiting('later')])
  expect(files()).toEqual(['first', 'later'])
  expect(left()).toEqual([['refused', true, 'Слишком большой']])
  expect(document.querySelector('#toast-root')?.textContent).toContain('Слишком большой')
  await flushFileOutbox()
  failures = {}
  await sendFiles(filesTo(boris))
  expect(files()).toEqual(['first', 'later', 'refused'])
  expect(left()).toEqual([])
})

test('a line that breaks keeps the rest, which goes by itself, but for what was taken out', async () => {
  failures = { two: new Error('Сеть') }
  await sendFiles(['one', 'two', 'three', 'four'].map((text) => waiting(text)))
  expect(files()).toEqual(['one'])
  expect(left()).toEqual(['two', 'three', 'four'].map((name) => [name, false, 'Сеть']))
  expect(dropFileOf('three')).toBe(true)
  failures = {}
  await flushFileOutbox()
  expect(files()).toEqual(['one', 'two', 'four'])
})

test('photos that were sent one by one arrive in that order, whichever is uploaded first', async () => {
  const uploads: Record<string, (failure?: Error) => void> = {}
  undo.push(
    attachments.upload.connect(async (file) => {
      const name = await file.text()
      await new Promise<void>((resolve, reject) => {
        uploads[name] = (failure) => (failure ? reject(failure) : resolve())
      })
      return { getUrl: `aesgcm://share.test/${name}` }
    }),
  )
  const sending = ['large', 'broken', 'small'].map((text) => sendFiles([waiting(text)]))
  await vi.waitFor(() => expect(Object.keys(uploads)).toHaveLength(3))
  const { broken, small, large } = uploads
  broken!(new Error('Сеть'))
  await sending[1]
  small!()
  await vi.waitFor(() => expect(linkOf('small')).toBeDefined())
  expect(files()).toEqual([])
  large!()
  await vi.waitFor(() => expect(uploads.broken).not.toBe(broken)) // the line holds again
  uploads.broken!()
  await Promise.all(sending)
  expect(files()).toEqual(['large', 'broken', 'small'])
})

test('a photo that gets stuck holds the next ones up for a moment, and once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  undo.push(
    attachments.upload.connect(async (file) => {
      const name = await file.text()
      return name === 'stuck' ? new Promise(() => {}) : { getUrl: `aesgcm://share.test/${name}` }
    }),
  )
  void sendFiles([waiting('stuck'), waiting('behind it')])
  const next = sendFiles([waiting('next')])
  await vi.advanceTimersByTimeAsync(15_000)
  await next
  await sendFiles([waiting('last')])
  expect(files()).toEqual(['behind', 'next', 'last'])
})

test('what is taken out while it is uploaded goes to nobody', async () => {
  undo.push(
    attachments.upload.connect((_file, _name, _mime, onProgress) => {
      dropFileOf('secret')
      onProgress(50)
      return Promise.resolve({ getUrl: 'aesgcm://share.test/secret' })
    }),
  )
  await sendFiles([waiting('secret')])
  expect([files(), left()]).toEqual([[], []])
})

test('what may have arrived, though nobody confirmed it, is deleted at the others as well', async () => {
  const { iqCaller } = getXmpp()!
  vi.spyOn(iqCaller, 'request').mockRejectedValue(new Error('timeout'))
  await sendFiles([waiting('note')])
  expect([files(), left().length]).toEqual([['note'], 1])
  const outbox = getTextOutbox()
  filesTo(boris).forEach(takeBackFile)
  expect(left()).toEqual([])
  expect(outbox.items()).toMatchObject([{ to: boris, change: { kind: 'retract', targetId: 'note' } }])
  outbox.clear()
})

test('while the chat stays online a file is tried again by itself, ever more rarely', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const tries = vi.fn(() => Promise.reject(new Error('Сеть')))
  const fileServiceIsBack = attachments.prepareUpload.connect(tries)
  queue('patient')
  await flushFileOutbox()
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(tries.mock.calls.length).toBeGreaterThan(5)
  expect(tries.mock.calls.length).toBeLessThan(15)
  fileServiceIsBack()
  serveFiles()
  await vi.advanceTimersByTimeAsync(3 * 60_000)
  await vi.waitFor(() => expect(files()).toEqual(['patient']))
})

test('a film that never gets through uses up no day’s share of the file service', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const tries = vi.fn(() => Promise.reject(new Error('Сеть')))
  undo.push(attachments.prepareUpload.connect(tries))
  const film = waiting('film')
  Object.defineProperty(film.file, 'size', { value: 250 * 1024 ** 2 })
  await sendFiles([film])
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000)
  expect(tries.mock.calls.length).toBeGreaterThan(10)
  expect(tries.mock.calls.length).toBeLessThan(30)
})

test('what is uploaded while the user decides about readers waits for his last word', async () => {
  useSession.getState().setMucOccupant(room, 'Борис', true, boris)
  markMucSendReady(room)
  let endReview = () => {}
  undo.push(
    attachments.upload.connect(() => {
      endReview = beginReview(room)
      return Promise.resolve({ getUrl: 'aesgcm://share.test/route' })
    }),
    flushSlot.connect(flushFileOutbox),
  )
  await sendFiles([waiting('route', room)])
  expect(files()).toEqual([])
  endReview()
  await vi.waitFor(() => expect(files()).toEqual(['route']))
})

test('a file that is queued while others go joins them', async () => {
  queue('first')
  const pass = flushFileOutbox()
  queue('second')
  await Promise.all([pass, flushFileOutbox()])
  expect(files()).toEqual(['first', 'second'])
})

test('files wait for encryption, and those for a room until it is joined', async () => {
  ready = false
  queue('direct')
  queue('shared', room)
  useSession.getState().setMucOccupant(room, 'Борис', true, boris)
  await flushFileOutbox()
  ready = true
  flushWhenEncryptionOpens()
  await vi.waitFor(() => expect(files()).toEqual(['direct']))
  markMucSendReady(room)
  await flushFileOutbox()
  await vi.waitFor(() => expect(files()).toHaveLength(2))
})

test('whoever speaks before encryption opens reads what the message waits for, not that it was not sent', async () => {
  ready = false
  await sendFiles([waiting('spoken')])
  expect(left()).toEqual([['spoken', false, 'Шифрование ещё не открылось']])
  ready = true
  await flushFileOutbox()
  expect(files()).toEqual(['spoken'])
})

test('whoever signs out during an upload leaves nothing to the next account on that page', async () => {
  undo.push(
    attachments.upload.connect(async () => {
      await forgetOwnFiles()
      signIn('clara@kavinta.test')
      throw new Error('Сеть')
    }),
  )
  await sendFiles([waiting('annas'), waiting('next')])
  expect([sent, useFileOutbox.getState().files]).toEqual([[], []])
})

test('each account sends its own files only', async () => {
  queue('annas')
  signIn(boris)
  queue('late')
  await flushFileOutbox()
  expect(sent).toEqual([])
  signIn(anna)
  await flushFileOutbox()
  expect(files()).toEqual(['annas'])
})
