import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { initLocalHistory } from '@/xmpp/history/localHistory'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { createLiveStanzaBuffer } from '@/xmpp/archive/startupBuffer'
import { readMdsAtLogin } from '@/xmpp/markers/displayedSync'
import { encryption, flushFileOutbox, recordSessionBind } from '@/xmpp/ports'
import { loadBookmarksAndJoin } from '@/xmpp/rooms/bookmarks'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { makePeople, serviceUrl } from '@/xmpp/testing/people'
import { plug } from '@/xmpp/testing/plug'

vi.mock('@/xmpp/archive/archiveCatchUp', { spy: true })
vi.mock('@/xmpp/archive/startupBuffer', { spy: true })
vi.mock('@/xmpp/markers/displayedSync', { spy: true })
vi.mock('@/xmpp/rooms/bookmarks', { spy: true })

const steps: string[] = []
const note = (step: string) => Promise.resolve(void steps.push(step))

beforeEach(() => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  steps.length = 0
  let keysOpened = () => {}
  const keys = new Promise<void>((resolve) => (keysOpened = resolve))
  window.tremzorchat = {
    historyGetAll: () => keys.then(() => note('history')).then(() => ({ ok: true, chats: {} })),
  }
  initLocalHistory()
  plug(recordSessionBind, ({ enabled }) => void steps.push(`stream management ${enabled}`))
  plug(flushFileOutbox, () => note('files'))
  plug(encryption.isReady, () => true)
  plug(encryption.init, () => note('keys').then(keysOpened))
  vi.mocked(createLiveStanzaBuffer).mockReturnValue({
    defer: () => false,
    finish: (ready) => note(`buffer ${ready}`).then(() => ({ overflowed: false })),
  })
  vi.mocked(catchUpArchive).mockImplementation(() => note('archive').then(() => ({ pages: 0, added: 0 })))
  vi.mocked(readMdsAtLogin).mockImplementation(() => note('markers').then(() => 0))
  vi.mocked(loadBookmarksAndJoin).mockImplementation(() => note('rooms'))
})
afterEach(async () => {
  await disconnectXmpp()
  delete window.tremzorchat
})

async function signIn(): Promise<string[]> {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  await vi.waitFor(() => expect(steps).toContain('rooms'))
  return steps.slice(0, steps.indexOf('rooms') + 1)
}

test('opens keys, history and the waiting messages before it reads the archive', async () => {
  expect(await signIn()).toEqual([
    'stream management true',
    'files',
    'keys',
    'history',
    'buffer true',
    'archive',
    'markers',
    'rooms',
  ])
})

test.each([
  ['OMEMO_BROWSER_ACCOUNT_IN_USE', 'Шифрование открыто в другой вкладке. Закройте её и войдите снова.'],
  [
    'OMEMO_BROWSER_LOCK_UNAVAILABLE',
    'Браузер не поддерживает защищённое хранилище. Откройте приложение или другой браузер.',
  ],
  [
    'OMEMO browser snapshots conflict',
    'Здесь остались и прежние ключи, и восстановленные. Восстановите тот же файл ещё раз: «Параметры → Шифрование → Восстановить из файла».',
  ],
  ['broken store', 'Не удалось открыть ключи шифрования. Сообщения сохранены, отправка защищена.'],
])('without keys (%s) it says so, leaves the archive unread and still joins the rooms', async (failure, text) => {
  plug(encryption.init, () => Promise.reject(new Error(failure)))
  expect(await signIn()).toEqual(['stream management true', 'files', 'buffer false', 'markers', 'rooms'])
  expect(useSession.getState()).toMatchObject({ conn: 'online', error: text })
})

const unanswered = Object.assign(new Error('backup gate timeout'), { name: 'BackupGateTimeout' })

test.each([
  {
    what: 'after a question that nobody answered in time',
    failure: new Error('', { cause: unanswered }),
    event: 'pointerdown',
  },
  { what: 'after another tab had them', failure: new Error('OMEMO_BROWSER_ACCOUNT_IN_USE'), event: 'focus' },
])('keys are tried again once somebody is there: $what', async ({ failure, event }) => {
  const open = vi.fn(() => Promise.resolve())
  plug(encryption.init, open.mockRejectedValueOnce(failure))
  plug(encryption.isReady, () => open.mock.calls.length > 1)
  await signIn()
  expect(open).toHaveBeenCalledOnce()
  window.dispatchEvent(new Event(event))
  await vi.waitFor(() => expect(useSession.getState().error).toBeNull(), 3000)
  expect(open).toHaveBeenCalledTimes(2)
})

test('a feature that fails does not hold the others up', async () => {
  vi.mocked(catchUpArchive).mockRejectedValue(new Error('no archive'))
  vi.mocked(readMdsAtLogin).mockRejectedValue(new Error('no node'))
  expect((await signIn()).at(-1)).toBe('rooms')
  expect(useSession.getState().error).toBeNull()
})
