import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { tellUnasked } from '@/chat/actions/tellUnasked'
import { patchChatScreen } from '@/chat/chatScreenStore'
import { noteTriedFile } from '@/chat/composer/heldTexts'
import { heldForNewcomers } from '@/chat/drafts/heldForNewcomers'
import { useSession } from '@/core/session/sessionStore'
import { closedDevicesOf } from '@/crypto/manager/unconfirmedDevices'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { androidNotifications, encryption } from '@/xmpp/ports'
import { plug } from '@/xmpp/testing/plug'

vi.mock('@/crypto/manager/unconfirmedDevices', () => ({ closedDevicesOf: vi.fn(() => []) }))

const [anna, boris, room] = ['anna@kavinta.test', 'boris@kavinta.test', 'banya@groups.kavinta.test']

beforeEach(() => {
  useSession.getState().setOnline(anna)
  useSession.getState().setContacts([
    { jid: room, name: 'Баня', kind: 'group', mucJoined: true },
    { jid: boris, name: 'Боря' },
  ])
})

tellUnasked()
const notices = () => document.querySelectorAll('.toast:not(.out)').length

test('whoever left a group before anybody came hears once that his text waits for his word', () => {
  plug(encryption.canEncrypt, () => true)
  const { setActive, setMucMembers } = useSession.getState()
  const come = (...people: string[]) =>
    setMucMembers(
      room,
      people.map((jid) => ({ jid, affiliation: 'member' })),
    )
  setActive(room)
  useTextOutbox.setState({ stuck: { [room]: 'reader' } })
  setActive(null)
  const seen = [notices()]
  come(anna, boris)
  seen.push(notices())
  come(anna, boris, 'clara@kavinta.test')
  seen.push(notices())
  setActive(room) // there he is asked
  seen.push(notices())
  setActive(null)
  seen.push(notices())
  expect(seen).toEqual([0, 1, 1, 0, 0])
})

test('whoever founded a group, wrote and put the phone away hears it on the locked screen', () => {
  plug(encryption.canEncrypt, () => true)
  const { setActive, setMucMembers } = useSession.getState()
  const told: string[] = []
  plug(androidNotifications.incoming, ({ body }) => Promise.resolve(void told.push(body)))
  useTextOutbox.setState({ stuck: {} })
  setActive(room)
  useTextOutbox.setState({ stuck: { [room]: 'reader' } })
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  setMucMembers(
    room,
    [anna, boris].map((jid) => ({ jid, affiliation: 'member' })),
  )
  setActive(null)
  expect([notices(), told]).toEqual([0, ['Баня: подтвердите участников, и ваше сообщение уйдёт.']])
})

test('whoever writes to a group with newcomers and puts the phone away hears that they can’t read it', () => {
  plug(encryption.canEncrypt, () => true)
  const told: string[] = []
  plug(androidNotifications.incoming, ({ body }) => Promise.resolve(void told.push(body)))
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  useTextOutbox.setState({ stuck: {} })
  heldForNewcomers.setState({ [room]: () => {} })
  heldForNewcomers.setState({}, true)
  expect(told).toEqual(['Баня: новые участники вас пока не читают. Подтвердите их.'])
})

test('whoever sends a photo to a friend’s new phone and leaves hears once that it stays closed there', () => {
  plug(encryption.canEncrypt, () => true)
  vi.mocked(closedDevicesOf).mockReturnValue([7])
  onTestFinished(() => void vi.mocked(closedDevicesOf).mockReturnValue([]))
  const { setActive } = useSession.getState()
  setActive(boris)
  noteTriedFile({ messageId: 'photo1', to: boris })
  const seen = [notices()]
  setActive(null)
  seen.push(notices())
  setActive(boris)
  seen.push(notices())
  setActive(null)
  seen.push(notices())
  expect(seen).toEqual([0, 1, 0, 0])
})

test('nobody answers a question in his pocket: there he hears what it was about', () => {
  plug(encryption.canEncrypt, () => true)
  const told: string[] = []
  plug(androidNotifications.incoming, ({ body }) => Promise.resolve(void told.push(body)))
  useSession.getState().setActive(boris)
  useTextOutbox.setState({ phase: { q1: 'trust' }, trustPending: { q1: boris } })
  patchChatScreen({ devicesRequest: { account: anna, peerJid: boris } })
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  useTextOutbox.setState({ stuck: {} }) // something else happens
  hidden.mockRestore()
  patchChatScreen({ devicesRequest: null })
  useTextOutbox.setState({ phase: {}, trustPending: {} })
  expect(told).toEqual(['Боря: подтвердите устройства, и ваше сообщение уйдёт.'])
})

test('whoever left a friend’s chat before he was asked hears once that his text waits for his word', () => {
  const { addMessage, setActive } = useSession.getState()
  const write = (id: string) =>
    addMessage({ id, from: anna, to: boris, body: 'В девять', ts: 1, mine: true, mediaKind: 'text', encrypted: false })
  const waits = (...ids: string[]) =>
    useTextOutbox.setState({
      phase: Object.fromEntries(ids.map((id) => [id, 'trust'])),
      trustPending: Object.fromEntries(ids.map((id) => [id, boris])),
    })
  const waitsForHim = (id: string) =>
    useTextOutbox.setState({ phase: { [id]: 'reader' }, stuck: { [boris]: 'reader' }, trustPending: {} })
  const isTriedAgain = (id: string) => useTextOutbox.setState({ phase: { [id]: 'inflight' }, trustPending: {} })
  const steps: [step: string, act: () => void, notices: number][] = [
    ['another tab has the keys, and asks', () => waits('m0'), 0],
    ['it leaves from there', () => waits(), 0],
    ['the keys are here', () => void encryption.canEncrypt.connect(() => true), 0],
    ['he is in the chat', () => setActive(boris), 0],
    ['a text is held', () => (write('m1'), waits('m1')), 0],
    ['he leaves', () => setActive(null), 1],
    ['it is tried once more', () => isTriedAgain('m1'), 1],
    ['in vain', () => waits('m1'), 1],
    ['he comes back', () => setActive(boris), 0],
    ['and leaves', () => setActive(null), 0],
    ['he forwards something there', () => (write('m2'), waits('m1', 'm2')), 1],
    ['both leave', () => waits(), 0],
    ['he writes there', () => (setActive(boris), write('m3'), waits('m3')), 0],
    ['he is asked', () => patchChatScreen({ devicesRequest: { account: anna, peerJid: boris } }), 0],
    ['he puts it off', () => patchChatScreen({ devicesRequest: null }), 0],
    ['and leaves, knowing it', () => setActive(null), 0],
    ['a text waits for a friend who never came', () => (setActive(boris), write('m4'), waitsForHim('m4')), 0],
    ['that is said', () => patchChatScreen({ devicesRequest: { account: anna, peerJid: boris } }), 0],
    ['he leaves', () => (patchChatScreen({ devicesRequest: null }), setActive(null)), 0],
    ['the friend comes', () => waits('m4'), 1],
  ]
  const seen = steps.map(([step, act]) => (act(), [step, notices()]))
  expect(seen).toEqual(steps.map(([step, , count]) => [step, count]))
  expect(document.querySelector('.toast:not(.out)')?.textContent).toContain('Боря уже здесь.')
})
