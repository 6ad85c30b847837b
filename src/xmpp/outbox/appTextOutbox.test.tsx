import { expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { outboxKey } from '@/xmpp/outbox/outboxItems'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

test('a waiting text shows its words where the archive was faster and could not open its copy', () => {
  const { addMessage, setOnline } = useSession.getState()
  setOnline(`${anna}/1`)
  const archived = { id: 'm1', from: anna, to: boris, mine: true, fromArchive: true as const }
  addMessage({ ...archived, body: '🔒 не открылось', ts: 5000, omemoError: true })
  localStorage.setItem(
    outboxKey(anna),
    JSON.stringify([{ id: 'm1', to: boris, body: 'Привет', ts: 4000, wireAttempted: true }]),
  )
  getTextOutbox().stop()
  expect(messagesWith(boris)).toMatchObject([{ body: 'Привет', ts: 5000, receipt: 'sent', omemoError: undefined }])
})
