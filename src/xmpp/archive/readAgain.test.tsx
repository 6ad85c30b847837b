import { afterEach, beforeEach, expect, test } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { fetchMamHistory, loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { noteDecision, readAwaited } from '@/xmpp/archive/readAgain'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { initLocalHistory, waitForLocalHistory } from '@/xmpp/history/localHistory'
import { encryption } from '@/xmpp/ports'
import { markMucSendReady, resetMucSendReady } from '@/xmpp/rooms/roomState'
import { fakeArchive, type FakeArchive } from '@/xmpp/testing/archive'
import { sealed } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'

const [anna, boris, eva] = ['anna@kavinta.test', 'boris@kavinta.test', 'eva@kavinta.test']
const room = 'club@groups.kavinta.test'

let archive: FakeArchive

beforeEach(() => {
  archive = fakeArchive()
  setXmpp(archive.client)
  setLocalJid(`${anna}/1`)
  useSession.getState().setOnline(`${anna}/1`)
})
afterEach(() => {
  resetMucSendReady()
  setXmpp(null)
  setLocalJid(null)
  useSession.getState().reset()
  forgetAccountValues()
  delete window.tremzorchat
})

test('a text that waits for a word about its device is asked for once after each, and not at every start', async () => {
  const starts = async () => {
    forgetAccountValues()
    const before = archive.pages
    await readAwaited()
    return archive.pages - before
  }
  let disk = { ok: false }
  window.tremzorchat = {
    platform: 'win32',
    historyGetAll: async () => ({ ok: true, chats: {} }),
    historyPut: async () => disk,
  }
  initLocalHistory()
  expect(await waitForLocalHistory(1000)).toBe(true)
  archive.messages = [xml('message', { type: 'chat', from: `${boris}/1`, to: anna, id: 'old' }, ...sealed('old'))]
  const waiting = { omemoError: true, omemoTrustHelp: true as const, stanzaIds: [{ by: anna, id: '0' }] }
  useSession.getState().addMessage({ ...waiting, id: 'old', from: boris, to: anna, body: '🔒', ts: 1, mine: false })
  expect(await starts()).toBe(1) // earlier versions didn't note what they had read
  disk = { ok: true }
  expect(await starts()).toBe(1) // what it opened was lost
  expect(await starts()).toBe(0)
  noteDecision()
  expect(await starts()).toBe(1)
  expect(await starts()).toBe(0)
})

test('what waited in a group for a word about its device opens with it, wherever it stands', async () => {
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  markMucSendReady(room)
  const waiting = new Set([anna, boris, eva])
  const authorOf = (message: Element) => message.getChild('x', NS.MUC_USER)!.getChild('item')!.attrs.jid!
  plug(encryption.isReady, () => true)
  plug(encryption.decryptMessage, async (message) =>
    waiting.has(authorOf(message))
      ? { is: 'closed', why: 'decision', hint: 'Ждёт.' }
      : { is: 'text', text: 'Открылось' },
  )
  const say = (id: string, jid: string) => {
    const author = xml('x', { xmlns: NS.MUC_USER }, xml('item', { jid }))
    const attrs = { type: 'groupchat', from: `${room}/${jid.split('@')[0]}`, id }
    archive.messages.push(xml('message', attrs, ...sealed(id), author))
  }
  const fill = (times: number, ...content: Element[]) => {
    for (let n = 0; n < times; n++)
      archive.messages.push(xml('message', { type: 'groupchat', from: `${room}/eva` }, ...content))
  }
  const text = xml('body', {}, 'Ага')
  say('old', boris)
  say('first of eva', eva)
  fill(60, xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'x' }))
  fill(80, text)
  say('of eva', eva)
  say('own', anna)
  fill(50, text)
  say('new', boris)
  await fetchMamHistory(room)
  while (await loadOlderChatHistory(room));
  const open = () => messagesWith(room).flatMap(({ id, body }) => (body === 'Открылось' ? [id] : []))
  expect(open()).toEqual([])
  const locked = messagesWith(room).flatMap(({ id, omemoTrustHelp }) => (omemoTrustHelp ? [id] : []))
  expect(locked).toEqual(['old', 'first of eva', 'of eva', 'own', 'new']) // a reload mustn't hide that they wait

  const decideOn = (jid: string) => {
    waiting.delete(jid)
    noteDecision()
  }
  decideOn(boris)
  resetMucSendReady()
  await readAwaited()
  markMucSendReady(room)
  archive.breaksAfter(1)
  await expect(readAwaited()).rejects.toThrow('timeout')
  expect(open()).toEqual(['new'])
  const before = archive.pages
  await readAwaited()
  expect(open()).toEqual(['old', 'new'])
  expect(archive.pages - before).toBe(3)
  await readAwaited()
  expect(archive.pages - before).toBe(3)
  decideOn(anna)
  await readAwaited()
  expect(open()).toEqual(['old', 'own', 'new'])

  archive.setBackBy(60) // with her last text, and what stands below
  decideOn(eva)
  await readAwaited()
  expect(open()).toEqual(['old', 'first of eva', 'own', 'new'])
})
