/*
 * Runs the self-check on a session store set by hand, a stubbed peer connection and ready-made
 * push reports. Rows are compared by position, so their order is tested too. The relay test loads
 * its modules afresh after mocking, and so uses another session store than the one imported here
 * and reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { judgeWebPush } from '@/settings/check/pushCheck'
import { formatSelfCheck, runSelfCheck } from '@/settings/check/selfCheck'
import { getSessionBindStats, recordSessionBind } from '@/settings/check/sessionBinds'
import { KEYS_ELSEWHERE } from '@/xmpp/client/keysElsewhere'

afterEach(() => useSession.getState().reset())

test('seven rows tell what is wrong, and what to do', async () => {
  const first = await runSelfCheck()
  expect(first.map(({ name }) => name)).toEqual([
    'Связь с сервером',
    'Возобновление сессии',
    'Шифрование',
    'Группы',
    'Микрофон и камера',
    'Сервер ретрансляции (TURN)',
    'Уведомления',
  ])
  expect(first[1]).toMatchObject({ level: 'skip', detail: 'ещё не подключались' })

  // Must follow the first run, which expects no connection yet. The repeated a counts as resumed,
  // the first a and b as fresh; the bind that isn't enabled adds only to connects, hence 4 against
  // 1 + 2.
  for (const id of ['a', 'a', 'b']) recordSessionBind({ enabled: true, id })
  recordSessionBind({ enabled: false, id: '' })
  expect(getSessionBindStats()).toMatchObject({ connects: 4, resumed: 1, freshBinds: 2, lastKind: 'unknown' })

  useSession.getState().setOnline('anna@kavinta.test/1')
  useSession.getState().noteStreamError(KEYS_ELSEWHERE)
  useSession.getState().setContacts([{ jid: 'club@groups.kavinta.test', name: '', kind: 'group' }])
  const rows = await runSelfCheck()
  expect(rows.map(({ level }) => level).join(' ')).toMatch(/^ok warn warn warn /)
  expect(rows[2]!.advice).toBe(KEYS_ELSEWHERE)
  expect(formatSelfCheck(rows)).toContain(`! Шифрование: не готово\n     → ${KEYS_ELSEWHERE}`)
})

test('a relay that stays silent is waited for', async () => {
  vi.useFakeTimers()
  // Each new connection points this at itself, so a candidate reaches the check begun last.
  let found = (_type: string) => {}
  const closed = vi.fn()
  class Connection extends EventTarget {
    createDataChannel = () => {}
    createOffer = () => Promise.resolve({})
    setLocalDescription = () => Promise.resolve()
    close = closed
    constructor() {
      super()
      found = (type) => this.dispatchEvent(Object.assign(new Event('icecandidate'), { candidate: { type } }))
    }
  }
  vi.stubGlobal('RTCPeerConnection', Connection)
  vi.doMock('@/calls/ice/accountServers', () => ({
    accountIceServers: () => Promise.resolve([{ urls: 'turn:a', username: 'u', credential: 'c' }]),
  }))
  vi.doMock('@/xmpp/client/sessionRuntime', () => ({ getDomain: () => 'kavinta.test' }))
  vi.doMock('@/xmpp/client/captureSession', () => ({
    captureSession: () => ({ client: {}, account: 'anna@kavinta.test', sameConnection: () => true }),
  }))
  // Drops the modules already loaded: the imports below then pick up the mocks and share one new
  // session store.
  vi.resetModules()
  const { checkTurnRelay } = await import('@/settings/check/turnCheck')
  const session = await import('@/core/session/sessionStore')
  session.useSession.getState().setOnline('anna@kavinta.test/1')

  const silent = checkTurnRelay()
  // Gives the check time to build its connection; before that, found does nothing.
  await vi.advanceTimersByTimeAsync(100)
  found('host')
  await vi.advanceTimersByTimeAsync(8000)
  expect(await silent).toMatchObject({ level: 'bad', detail: 'реле не ответило за 8 с (нашли: host)' })

  const answers = checkTurnRelay()
  await vi.advanceTimersByTimeAsync(100)
  // The clock stands still from here, so the candidate ends this check, not the time limit.
  found('relay')
  expect((await answers).level).toBe('ok')
  expect(closed).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('pushes of a browser are fine only when every part says so', () => {
  const well = 'разрешение: выдано\nслужебный обработчик: есть\nподписка: есть\nшлюз подтвердил адрес: да'
  expect(judgeWebPush(well).level).toBe('ok')
  // replace changes only the first "да", the one inside "выдано": the permission need fails, yet
  // no warning matches, as no space follows "НЕТ".
  expect(judgeWebPush(well.replace('да', 'НЕТ')).level).toBe('skip')
  expect(judgeWebPush('разрешение: ЗАПРЕЩЕНО – снять').level).toBe('warn')
})
