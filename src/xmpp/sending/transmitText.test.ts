import { afterEach, expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import {
  ConnectionChanged,
  KeysNotSaved,
  NoAnswerAboutKeys,
  NoReadersYet,
  TextOmemoUnavailable,
} from '@/xmpp/outbox/outboxErrors'
import { AT_ONCE, type OutboxItem } from '@/xmpp/outbox/outboxItems'
import { encryption, type EncryptFailReason, roomRecipients } from '@/xmpp/ports'
import { ownMessageRecord } from '@/xmpp/sending/ownMessages'
import { transmitEncryptedText } from '@/xmpp/sending/transmitText'
import { fakeArchive } from '@/xmpp/testing/archive'
import { plugMessaging, sealed } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const item: OutboxItem = { id: 'm1', to: boris, body: 'Привет', ts: 1, state: AT_ONCE, attempts: 0 }

afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
})

test('a text is sent at once, and stays in the queue until this device can read it again', async () => {
  const steps: string[] = []
  let saved = () => {}
  plug(encryption.canEncrypt, () => true)
  plug(encryption.encryptMessage, (_to, _text, options) => {
    options?.keepLater?.(() => {
      steps.push('saves the key')
      return new Promise((resolve) => (saved = resolve))
    })
    return Promise.resolve(sealAnswer(xml('encrypted')))
  })
  const client = {
    streamManagement: { enabled: false },
    send: () => Promise.resolve(steps.push('writes')),
    iqCaller: { request: () => Promise.resolve() },
    on() {},
    removeListener() {},
  }
  setXmpp(client as unknown as XmppClient)
  useSession.getState().setOnline(`${anna}/1`)
  useSession.getState().addMessage(ownMessageRecord(anna, item, 'sending'))

  const done = transmitEncryptedText(item, () => Promise.resolve(true)).then(() => steps.push('leaves the queue'))
  await vi.waitFor(() => expect(messagesWith(boris)).toMatchObject([{ receipt: 'sent' }]))
  await new Promise((resolve) => setTimeout(resolve))
  expect(steps).toEqual(['writes', 'saves the key'])
  saved()
  await done
  expect(steps.at(-1)).toBe('leaves the queue')
})

test('a text that the server had first stands first, though another one comes before its confirmation', async () => {
  plugMessaging()
  const archive = fakeArchive()
  archive.stampOf = () => new Date().toISOString()
  const other = { from: boris, to: anna, id: 'b1' }
  setXmpp({
    ...archive.client,
    streamManagement: { enabled: false },
    send: (text: Element) => {
      text.attrs.from = anna
      const receipt = xml('message', { from: boris, to: anna }, xml('received', { xmlns: NS.RECEIPTS, id: item.id }))
      const question = xml('message', { type: 'chat', ...other }, ...sealed('Как дела?'))
      archive.messages.push(text, question, ...Array.from({ length: 50 }, () => receipt)) // each device tells that it came
      useSession.getState().addMessage({ ...other, body: 'Как дела?', ts: Date.now(), mine: false })
      return Promise.resolve()
    },
    iqCaller: {
      request: (iq: Element) => (iq.getChild('ping') ? Promise.resolve() : archive.client.iqCaller.request(iq)),
    },
  } as unknown as XmppClient)
  useSession.getState().setOnline(`${anna}/1`)
  useSession.getState().addMessage(ownMessageRecord(anna, item, 'sending'))

  await transmitEncryptedText(item)
  await vi.waitFor(() => expect(messagesWith(boris).map(({ id }) => id)).toEqual(['m1', 'b1']))
})

const room = 'club@groups.kavinta.test'
test('a group’s text is sealed anew for whoever was allowed meanwhile', async () => {
  const allowed = [boris]
  plug(encryption.canEncrypt, () => true)
  plug(roomRecipients.load, () => [...allowed])
  plug(encryption.encryptMessage, () => {
    allowed.push('gleb@kavinta.test')
    return Promise.resolve(sealAnswer(xml('encrypted')))
  })
  setXmpp({} as XmppClient)
  useSession.getState().setOnline(`${anna}/1`)
  const asks = vi.fn((mayStillGo: () => boolean) => Promise.resolve(mayStillGo()))
  await expect(transmitEncryptedText({ ...item, to: room }, asks)).rejects.toThrow(ConnectionChanged)
  expect(asks).toHaveBeenCalledOnce()
})

test.each<[EncryptFailReason, to: string, diskFull: boolean, new (why: string) => Error]>([
  ['no_devices', boris, false, NoReadersYet],
  ['no_devices', boris, true, NoReadersYet],
  ['no_answer', boris, false, NoAnswerAboutKeys],
  ['no_session', boris, false, TextOmemoUnavailable],
  ['no_session', room, false, NoReadersYet], // the others there are waiting too
  ['no_session', room, true, KeysNotSaved],
  ['error', boris, true, KeysNotSaved],
])(
  'a text that encryption refuses for "%s" to %s, the disk full: %s, waits for what it lacks',
  async (reason, to, full, error) => {
    plug(encryption.canEncrypt, () => true)
    plug(encryption.encryptMessage, () => Promise.resolve({ ok: false, reason, message: '' }))
    plug(encryption.areKeysUnsaved, () => full)
    setXmpp({} as XmppClient)
    useSession.getState().setOnline(`${anna}/1`)
    useSession.getState().setContacts([{ jid: room, name: 'Дача', kind: 'group' }])
    useSession.getState().setMucMembers(room, [{ jid: boris, affiliation: 'member' }])
    const failure = await transmitEncryptedText({ ...item, to }).catch((failure: unknown) => failure)
    expect((failure as Error).constructor).toBe(error)
  },
)
