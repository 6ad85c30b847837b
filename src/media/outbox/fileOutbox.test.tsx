import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { enqueueFileOutbox, flushFileOutbox, flushWhenEncryptionOpens, onFileSettled } from '@/media/outbox/fileOutbox'
import { UploadError } from '@/media/transport/uploadErrors'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { attachments, encryption } from '@/xmpp/ports'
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

const queue = (text: string, to = boris, owner = anna) =>
  enqueueFileOutbox({ owner, to, file: new Blob([text]), name: text, mime: 'a/b', error: 'Сеть', messageId: text })

const files = () => sent.map((stanza) => /share\.test\/(\w+)/.exec(stanza.toString())?.[1])

test('queued files go one after another; one that never can is given up and told about', async () => {
  const settled = vi.fn()
  undo.push(onFileSettled(settled))
  const [first, refused, later] = [queue('first'), queue('refused'), queue('later')]
  failures = { refused: new UploadError('Слишком большой', { permanent: true }), later: new Error('Сеть') }
  await flushFileOutbox()
  expect(files()).toEqual(['first'])
  expect(settled.mock.calls).toEqual([
    [first, true],
    [refused, false],
  ])
  expect(document.querySelector('#toast-root')?.textContent).toContain('Слишком большой')
  failures = {}
  await flushFileOutbox()
  expect(files()).toEqual(['first', 'later'])
  expect(settled).toHaveBeenLastCalledWith(later, true)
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

test('each account sends its own files only', async () => {
  queue('annas')
  signIn(boris)
  expect(queue('late')).toBeNull()
  await flushFileOutbox()
  expect(sent).toEqual([])
  signIn(anna)
  await flushFileOutbox()
  expect(files()).toEqual(['annas'])
})
