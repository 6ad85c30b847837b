import { IDBObjectStore } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { parseMediaDescriptor } from '@/xmpp/receiving/mediaDescriptor'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const said = (text: string) => `${text} `.repeat(200)

/** What reached the server, over all starts of the program. */
let sent: Element[]

beforeEach(() => {
  sent = []
  emptyDatabases()
})
afterEach(() => vi.unstubAllGlobals())

/** Starts the program, with a file service that works or doesn't, and a server that says what it has, or doesn't. */
async function startProgram({ uploads, confirms = true }: { uploads: boolean; confirms?: boolean }) {
  vi.resetModules()
  const server = sent // not that of the next test, which this program may outlive
  const { attachments, encryption } = await import('@/xmpp/ports')
  const { setXmpp } = await import('@/xmpp/client/sessionRuntime')
  const { useSession } = await import('@/core/session/sessionStore')
  const program = {
    ...(await import('@/media/outbox/fileOutbox')),
    ...(await import('@/media/outbox/keptFiles')),
    ...(await import('@/media/outbox/showKeptFiles')),
    ...(await import('@/media/outbox/videoNotes')),
  }
  const client = {
    streamManagement: { enabled: false },
    send: (stanza: Element) => Promise.resolve(void server.push(stanza)),
    iqCaller: {
      request: (_iq: Element) => (confirms ? Promise.resolve(xml('iq')) : Promise.reject(new Error('line broke'))),
    },
    on: () => {},
    removeListener: () => {},
  }
  const archive = (await import('@/xmpp/testing/archive')).fakeArchive()
  archive.messages = [...sent]
  const ask = client.iqCaller.request
  client.iqCaller.request = (iq: Element) =>
    iq.getChild('query', NS.MAM) ? archive.client.iqCaller.request(iq) : ask(iq)
  setXmpp(client as unknown as XmppClient)
  encryption.canEncrypt.connect(() => true)
  encryption.encryptMessage.connect((_to, text) => Promise.resolve(sealAnswer(xml('encrypted', {}, text))))
  attachments.prepareUpload.connect((file) =>
    uploads
      ? Promise.resolve({ uploadBlob: file, uploadName: '', uploadMime: '', finish: (url) => url })
      : Promise.reject(new Error('Upload network error')),
  )
  attachments.upload.connect(() => Promise.resolve({ getUrl: `aesgcm://share.test/${crypto.randomUUID()}` }))
  program.onGoneElsewhere(program.dropSentElsewhere)
  const { initLocalHistory } = await import('@/xmpp/history/localHistory')
  initLocalHistory()
  useSession.getState().setOnline(`${anna}/here`)
  const bubbles = () => Object.values(useSession.getState().messages).flat()
  return { ...program, bubbles, signIn: () => program.showKeptFiles(anna), serve: () => (uploads = true) }
}

const voice = (text: string, id: string) => {
  const file = new File([said(text)], `${text}.webm`, { type: 'audio/webm' })
  return { owner: anna, to: boris, file, name: file.name, mime: file.type, spoken: true, messageId: id }
}
const film = (text: string, id: string) => {
  const waiting = voice(text, id)
  Object.defineProperty(waiting.file, 'size', { value: 2 ** 30 })
  return waiting
}

test('what was recorded outlives the program, unreadable on the disk, and goes once', async () => {
  const before = await startProgram({ uploads: false })
  const [goes, interrupted] = [voice('goes', 'v1'), voice('interrupted', 'v2')]
  await before.sendFiles([goes])
  before.holdFile(interrupted)
  await before.sendVideoNoteMessage(boris, new File([said('film')], 'x', { type: 'video/webm' }))
  const waits = { receipt: 'sending', sendError: 'Связь оборвалась при загрузке' }
  await vi.waitFor(() => expect(before.bubbles()).toMatchObject([waits]))
  const [note] = before.bubbles()
  expect(await before.areFilesKept()).toBe(true)
  const disk = await new Promise<unknown>((resolve) => {
    const opening = indexedDB.open('tremzorchat-files')
    opening.onsuccess = () => {
      const all = opening.result.transaction('files').objectStore('files').getAll()
      all.onsuccess = () => resolve(all.result)
    }
  })
  expect(disk).toHaveLength(3)
  const written = (disk as { bytes: { data: Uint8Array } }[]).map(({ bytes }) => new TextDecoder().decode(bytes.data))
  expect(written.join('')).not.toMatch(/goes|interrupted|film/)

  const after = await startProgram({ uploads: true })
  await after.signIn()
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  expect(new Set(sent.map(({ attrs }) => attrs.id))).toEqual(new Set(['v1', note!.id]))
  await vi.waitFor(() => expect(after.filesTo(boris)).toMatchObject([{ messageId: 'v2', held: true }]))
  expect(after.bubbles().find(({ id }) => id === note!.id)).toMatchObject({ receipt: 'sent', mediaKind: 'videonote' })
  await after.sendFiles(after.filesTo(boris))
  expect(await after.areFilesKept()).toBe(true)

  const later = await startProgram({ uploads: true })
  await later.signIn()
  await later.flushFileOutbox()
  expect([sent.length, later.filesTo(boris)]).toEqual([3, []])
})

test('what was only picked waits in its chat and order after a restart, for a month', async () => {
  const before = await startProgram({ uploads: true })
  const picked = ['p3', 'p2', 'p1'].map((id) => voice('photo', id))
  for (const photo of picked) before.keepPicked({ ...photo, spoken: undefined })
  before.dropFileOf('p2')
  expect(await before.areFilesKept()).toBe(true)
  await before.signIn()
  expect(before.filesTo(boris)).toEqual([]) // there it is picked still

  const after = await startProgram({ uploads: true })
  await after.signIn()
  const waits = { held: true, error: '' }
  await vi.waitFor(() =>
    expect(after.filesTo(boris)).toMatchObject(['p3', 'p1'].map((messageId) => ({ messageId, ...waits }))),
  )
  expect(sent).toEqual([])

  const later = await startProgram({ uploads: true })
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 31 * 24 * 3_600_000)
  await later.signIn()
  await vi.waitFor(async () => expect(await later.keptMessages(anna)).toEqual([]))
  vi.mocked(Date.now).mockRestore()
})

test('a file whose message may have arrived goes under the same link, also after a restart', async () => {
  const served = vi.fn((_url: string) => Promise.resolve(new Response(null, { status: 200 })))
  vi.stubGlobal('fetch', served)
  const links = () => sent.map((stanza) => parseMediaDescriptor(stanza.getChildText('encrypted') ?? '')?.body)
  const file = new File([said('tale')], 'tale.txt', { type: 'text/plain' })

  const before = await startProgram({ uploads: true, confirms: false })
  await before.sendFiles([{ ...voice('tale', 'f1'), file, name: file.name, spoken: undefined }])
  await before.flushFileOutbox()
  expect(sent).toHaveLength(2)
  expect(await before.areFilesKept()).toBe(true)

  const after = await startProgram({ uploads: true, confirms: false })
  await after.signIn()
  await vi.waitFor(() => expect(sent.length).toBeGreaterThan(2))
  expect(new Set(links()).size).toBe(1)
  expect(new Set(sent.map(({ attrs }) => attrs.id)).size).toBe(1)

  await after.areFilesKept()
  served.mockResolvedValue(new Response(null, { status: 404 })) // deleted since
  const later = await startProgram({ uploads: true })
  await later.signIn()
  await vi.waitFor(() => expect(new Set(links()).size).toBe(2))
})

test('what an earlier version kept without its link goes only if the archive doesn’t have it', async () => {
  const write = JSON.stringify
  const withoutLinks = vi
    .spyOn(JSON, 'stringify')
    .mockImplementation((value) => write(value, (name, field: unknown) => (name === 'link' ? undefined : field)))
  onTestFinished(() => withoutLinks.mockRestore())
  const before = await startProgram({ uploads: true })
  for (const text of ['left', 'waits']) before.keepFile(voice(text, text))
  expect(await before.areFilesKept()).toBe(true)
  withoutLinks.mockRestore()
  sent = [xml('message', { from: anna, to: boris, type: 'chat', id: 'left' })]

  const after = await startProgram({ uploads: true })
  await after.signIn()
  await vi.waitFor(async () => expect(await after.readKeptFiles(anna)).toEqual([]))
  expect(sent.map(({ attrs }) => attrs.id)).toEqual(['left', 'waits'])
})

test('a program that dies while a message leaves has its link on the disk already', async () => {
  const links = () => sent.map((stanza) => parseMediaDescriptor(stanza.getChildText('encrypted') ?? '')?.body)
  vi.stubGlobal('fetch', () => Promise.resolve(new Response()))
  const before = await startProgram({ uploads: true, confirms: false })
  const dead = vi.spyOn(sent, 'push').mockImplementationOnce((stanza) => {
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
      throw new Error('dead')
    })
    sent = [stanza]
    return 1
  })
  await before.sendFiles([voice('tale', 'v1')])
  expect(dead).toHaveBeenCalled()
  vi.restoreAllMocks()
  const after = await startProgram({ uploads: true })
  await after.signIn()
  await vi.waitFor(() => expect(after.bubbles()).toHaveLength(1))
  expect(new Set(links()).size).toBe(1)
})

test('a film that is too large to lie on the disk from the start isn’t written there for its link', async () => {
  const written = vi.spyOn(IDBObjectStore.prototype, 'put')
  onTestFinished(() => written.mockRestore())
  const { sendFiles, areFilesKept } = await startProgram({ uploads: true })
  await sendFiles([film('film', 'f1')])
  expect(await areFilesKept()).toBe(true)
  expect(sent).toHaveLength(1)
  expect(written.mock.contexts.filter((store) => (store as IDBObjectStore).name === 'files')).toEqual([])
})

test('a film that was on its way when the program ended is told of at the next start, and one that had left is not', async () => {
  const before = await startProgram({ uploads: true })
  await before.sendFiles([film('left', 'f1')])
  const { attachments } = await import('@/xmpp/ports')
  attachments.upload.connect(() => new Promise(() => {}))
  void before.sendFiles([film('lost', 'f2')])
  await before.showLostFiles() // the keys came late
  expect(document.body.textContent).not.toContain('lost.webm')
  await (await startProgram({ uploads: true })).showLostFiles()
  expect(document.body.textContent).toContain('«lost.webm» не ушёл')
  expect(document.body.textContent).not.toContain('left.webm')
})

test.each([
  [
    'film',
    'is still being written',
    film,
    (file: File) => vi.spyOn(file, 'arrayBuffer').mockReturnValue(new Promise(() => {})),
  ],
  ['film', 'refuses it', film, () => vi.stubGlobal('indexedDB', undefined)],
  ['photo', 'refuses it', voice, () => vi.stubGlobal('indexedDB', undefined)],
])('a %s that waits is told of when the program ends while the disk %s', async (_kind, _disk, make, spoil) => {
  document.body.replaceChildren()
  const before = await startProgram({ uploads: false })
  const waiting = make('long', 'f3')
  spoil(waiting.file)
  await before.sendFiles([waiting])
  await vi.waitFor(() => expect(localStorage.getItem(`tremzorchat-films:${anna}`)).toContain('long'))
  vi.unstubAllGlobals()
  await (await startProgram({ uploads: true })).showLostFiles()
  expect(document.body.textContent).toContain('«long.webm» не ушёл')
})

test('a web page tells of the film of a closed one once it has the keys: until then that one may be sending', async () => {
  vi.stubGlobal('__WEB_SHELL__', true)
  document.body.replaceChildren()
  const closed = await startProgram({ uploads: true })
  ;(await import('@/xmpp/ports')).attachments.upload.connect(() => new Promise(() => {}))
  void closed.sendFiles([film('lost', 'f4')])
  sessionStorage.clear()
  const next = await startProgram({ uploads: true })
  const { encryption } = await import('@/xmpp/ports')
  const openKeys = encryption.canEncrypt.connect(() => false)
  await next.showLostFiles()
  expect(document.body.textContent).not.toContain('lost.webm')
  openKeys()
  encryption.canEncrypt.connect(() => true)
  await next.showLostFiles()
  expect(document.body.textContent).toContain('«lost.webm» не ушёл')
})

test('what waits in another tab, which has no keys, is never told of as lost', async () => {
  document.body.replaceChildren()
  const first = await startProgram({ uploads: true })
  await first.showLostFiles()
  const second = await startProgram({ uploads: false })
  vi.stubGlobal('indexedDB', undefined)
  await second.sendFiles([voice('waits', 'v1')])
  await second.areFilesKept()
  await first.showLostFiles()
  expect(document.body.textContent).not.toContain('waits.webm')
})

test('photos that were sent together leave in their order, also after a restart with a clock that was set back', async () => {
  const before = await startProgram({ uploads: false })
  await before.sendFiles([voice('first', 'p4'), voice('second', 'p3')])
  vi.spyOn(Date, 'now').mockReturnValue(0)
  await before.sendFiles([voice('third', 'p2'), voice('fourth', 'p1')])
  vi.restoreAllMocks()
  await before.areFilesKept()
  const after = await startProgram({ uploads: true })
  await after.signIn()
  await vi.waitFor(() => expect(sent.map(({ attrs }) => attrs.id)).toEqual(['p4', 'p3', 'p2', 'p1']))
})

test('a recording that waits in two tabs is offered in none once it was sent in one', async () => {
  const first = await startProgram({ uploads: true })
  first.holdFile(voice('interrupted', 'v1'))
  expect(await first.areFilesKept()).toBe(true)
  const second = await startProgram({ uploads: true })
  await second.signIn()
  await vi.waitFor(() => expect(second.filesTo(boris)).toHaveLength(1))
  await first.sendFiles(first.filesTo(boris))
  await first.areFilesKept()
  const newValue = localStorage.getItem('tremzorchat-file-gone')
  window.dispatchEvent(new StorageEvent('storage', { key: 'tremzorchat-file-gone', newValue }))
  expect(second.filesTo(boris)).toEqual([])
})

test.each([
  ['', false],
  [', where it lay in the field too', true],
])('a photo from a tab without keys leaves from the one that has them%s', async (_where, laysThere) => {
  const first = await startProgram({ uploads: true })
  if (laysThere) first.holdFile(voice('photo', 'p2'))
  const second = await startProgram({ uploads: true })
  const { encryption } = await import('@/xmpp/ports')
  encryption.canEncrypt.connect(() => false)
  await second.sendFiles([voice('photo', 'p2')])
  expect(await second.areFilesKept()).toBe(true)
  expect([sent, localStorage.getItem('tremzorchat-file-left')]).toEqual([[], 'p2'])
  await first.takeLeftFile('p2')
  expect(sent.map(({ attrs }) => attrs.id)).toEqual(['p2'])
})

test('whoever signs out takes his files along', async () => {
  const before = await startProgram({ uploads: false })
  await before.sendFiles([voice('secret', 'v1')])
  await before.areFilesKept()
  const other = await startProgram({ uploads: false })
  expect([other.filesTo(boris), await other.unsentFileCount()]).toEqual([[], 1]) // it asks for both tabs
  await before.forgetOwnFiles()
  const after = await startProgram({ uploads: true })
  expect(await after.readKeptFiles(anna)).toEqual([])
})

test('a full disk is told, and the file goes all the same', async () => {
  vi.stubGlobal('indexedDB', undefined)
  const program = await startProgram({ uploads: false })
  await program.sendFiles([voice('loud', 'v1')])
  await vi.waitFor(() => expect(document.body.textContent).toContain('На диске нет места'))
  expect(program.filesTo(boris)).toMatchObject([{ messageId: 'v1' }])
})

test('a picked photo that was deleted while it waited goes from its copy on the disk', async () => {
  const program = await startProgram({ uploads: false })
  const photo = voice('photo', 'p1')
  await program.sendFiles([photo])
  await program.areFilesKept()
  photo.file.slice = () => Object.assign(new Blob(), { arrayBuffer: () => Promise.reject(new Error('gone')) })
  program.serve()
  await program.flushFileOutbox()
  expect(sent.map(({ attrs }) => attrs.id)).toEqual(['p1'])
})
