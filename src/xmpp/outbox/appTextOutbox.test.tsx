import { afterAll, expect, test, vi } from 'vitest'
import { rememberDeleted } from '@/core/session/deletedHere'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { correctMessage } from '@/xmpp/actions/editAndRetract'
import { takeBack } from '@/xmpp/actions/takeBack'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { outboxKey } from '@/xmpp/outbox/outboxItems'
import { retryChatMessage } from '@/xmpp/sending/retryMessage'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

afterAll(() => getTextOutbox().stop())

test('a waiting text shows its words where the archive was faster and could not open its copy', () => {
  const { addMessage, setOnline } = useSession.getState()
  setOnline(`${anna}/1`)
  const archived = { id: 'm1', from: anna, to: boris, mine: true, fromArchive: true as const }
  addMessage({ ...archived, body: '🔒 не открылось', ts: 5000, omemoError: true })
  localStorage.setItem(
    outboxKey(anna),
    JSON.stringify([{ id: 'm1', to: boris, body: 'Привет', ts: 4000, wireAttempted: true }]),
  )
  getTextOutbox()
  expect(messagesWith(boris)).toMatchObject([{ body: 'Привет', ts: 5000, receipt: 'sent', omemoError: undefined }])
})

test('a text that failed and was edited since goes again itself', async () => {
  const { reset, setOnline } = useSession.getState()
  reset()
  const refused = { id: 'm2', to: boris, body: 'Привт', ts: 4000, wireAttempted: true, failed: true }
  localStorage.setItem(outboxKey(anna), JSON.stringify([refused]))
  const outbox = getTextOutbox()
  setOnline(`${anna}/1`)
  correctMessage(boris, 'm2', 'Привет')
  await retryChatMessage('m2', boris)
  expect(outbox.items()).toMatchObject([{ id: 'm2', state: { is: 'due' } }, { change: { body: 'Привет' } }])
})

test('a waiting text shows the words that will leave, though only the newer copy of the queue has its edit', async () => {
  const { reset, setOnline } = useSession.getState()
  reset()
  const waiting = { id: 'm5', to: boris, body: 'Привт', ts: 4000, wireAttempted: false }
  localStorage.setItem(outboxKey(anna), JSON.stringify([waiting]))
  setOnline(`${anna}/1`)
  expect(messagesWith(boris)).toMatchObject([{ body: 'Привт' }])
  localStorage.setItem(outboxKey(anna), JSON.stringify([{ ...waiting, body: 'Привет' }]))
  await getTextOutbox().takeOver()
  expect(messagesWith(boris)).toMatchObject([{ body: 'Привет' }])
})

test('a waiting text that was deleted in another tab, or right before a crash, does not come back as failed', async () => {
  const { reset, setOnline } = useSession.getState()
  reset()
  setOnline(`${anna}/1`)
  const outbox = getTextOutbox()
  const waiting = { to: boris, body: 'Привет', state: { is: 'failed' }, attempts: 0 } as const
  for (const [id, ts] of [['m3', 5000] as const, ['m4', 6000] as const]) {
    outbox.enqueue({ ...waiting, id, ts })
    useSession.getState().addMessage({ id, from: anna, to: boris, body: 'Привет', mine: true, ts, receipt: 'sending' })
  }
  rememberDeleted(
    anna,
    boris,
    messagesWith(boris).filter(({ id }) => id === 'm3'),
  )
  localStorage.setItem(outboxKey(anna), '[]')
  dispatchEvent(new StorageEvent('storage', { key: outboxKey(anna) }))
  await vi.waitFor(() => expect(messagesWith(boris).map(({ id }) => id)).not.toContain('m3'))
  expect(messagesWith(boris).at(-1)).toMatchObject({ id: 'm4', receipt: 'failed' })
})

test('a text that was removed for everybody, before its device knew that it had left, does not leave again', () => {
  const { reset, setOnline } = useSession.getState()
  reset()
  const waiting = { id: 'm6', to: boris, body: 'Привет', ts: 4000, wireAttempted: true }
  localStorage.setItem(outboxKey(anna), JSON.stringify([waiting]))
  const outbox = getTextOutbox()
  setOnline(`${anna}/1`)
  expect(outbox.has('m6')).toBe(true)
  takeBack(boris, messagesWith(boris)[0]!)
  expect(outbox.has('m6')).toBe(false)
})
