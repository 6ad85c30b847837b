import { afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { hasPeerPin, readPeerPin } from '@/link/hub/savedPasswords'
import {
  type LinkedDevice,
  linkDevices,
  patiently,
  startDevice,
  untilTaken,
  useTestBrowser,
} from '@/link/testing/linkedDevices'

/* Boris and Carol have computers. Anna has a phone, and Boris is linked with both. */

let anna: LinkedDevice
let boris: LinkedDevice
let carol: LinkedDevice

beforeAll(async () => {
  useTestBrowser()
  anna = await startDevice('anna', false)
  boris = await startDevice('boris', true)
  carol = await startDevice('carol', true)
  await linkDevices(anna, boris)
  await linkDevices(carol, boris)
}, 90_000) // three engines, and a machine that may be busy

beforeEach(() => {
  for (const device of [anna, boris, carol]) {
    device.engine.resetLink()
    device.heard.length = device.desk.starts.length = device.desk.signals.length = 0
  }
  boris.useSettings.getState().patch({ linkDeny: [] })
  for (const caller of [anna, carol]) {
    boris.limiter.pass(caller.jid)
    boris.grants.revokeTrustedAccess(boris.jid, boris.number, caller.jid)
  }
  boris.allowPassword(false)
})
afterEach(() => vi.useRealTimers())

const reaches = (device: LinkedDevice, fields: object) =>
  patiently(() => expect(device.session()).toMatchObject(fields))
const hears = (device: LinkedDevice, packet: string) => patiently(() => expect(device.heard).toContain(packet))
const why = (reason: string) => JSON.stringify({ why: reason })

/** Anna's session with Boris, accepted by him. */
async function runSession(): Promise<string> {
  expect(anna.connectToContact(boris.jid, '')).toBeNull()
  await reaches(boris, { phase: 'in' })
  expect(boris.acceptLinkRequest({ control: false })).toBeNull()
  await reaches(anna, { phase: 'up' })
  return boris.session().sid
}

/** Of a button on Boris's screen. */
const press = { screenX: 900, screenY: 120 }

/** Only timers and the clock stand still: ciphers and the database go on. */
const stopClock = () => vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })

describe('by request', () => {
  test('it is found, accepted and ended', async () => {
    expect(anna.connectToContact(boris.jid, '')).toBeNull()
    const busy = 'Сначала завершите текущий сеанс'
    expect(anna.connectToContact(boris.jid, '')).toBe(busy)
    expect(anna.connectByNumber(boris.number, '123456', true)).toBe(busy)
    expect(anna.connectToContactDevice(boris.jid, true, 'windows')).toBe(busy)
    await reaches(boris, { phase: 'in', peer: anna.jid, peerName: 'anna', peerId: anna.number, caller: false })
    expect(anna.session()).toMatchObject({ phase: 'out', peerId: boris.number, peerKind: 'windows' })

    expect(boris.acceptLinkRequest({ control: true })).toBeNull()
    await reaches(anna, { phase: 'up', win: true })
    expect(boris.desk.starts).toEqual([expect.objectContaining({ caller: false, auto: true, peerKind: 'android' })])
    expect(anna.desk.starts).toEqual([expect.objectContaining({ caller: true, auto: false, peerKind: 'windows' })])
    expect(anna.desk.starts[0]!.sid).toBe(boris.desk.starts[0]!.sid)

    boris.endLinkSession()
    await reaches(anna, { phase: 'idle', note: 'Собеседник завершил сеанс.' })
    expect([anna.desk.runs, boris.desk.runs]).toEqual([false, false])
  })

  test('two who ask each other in the same moment meet, and nobody else takes the place of a request', async () => {
    const [first, second] = anna.number < boris.number ? [anna, boris] : [boris, anna]
    expect(first.connectToContactDevice(second.jid, true, '')).toBeNull()
    expect(second.connectToContactDevice(first.jid, true, '')).toBeNull()
    await reaches(second, { phase: 'in', caller: false })
    await untilTaken(second, first)
    expect(first.session()).toMatchObject({ phase: 'out', sid: second.session().sid })
    expect(second.acceptLinkRequest({ control: false })).toBeNull()
    await reaches(first, { phase: 'up' })

    for (const device of [first, second]) device.engine.resetLink()
    boris.connectToContactDevice(anna.jid, true, '')
    const { sid } = boris.session()
    await carol.sends(boris.full, 'hello', 'sidofothers', { open: false })
    await hears(carol, `deny sidofothers ${why('busy')}`)
    expect(boris.session()).toMatchObject({ phase: 'out', sid })
  })

  test('a goodbye that got lost is said again: with the next server connection, and to whoever mends the session', async () => {
    const { handleLinkPacket } = boris.engine
    const loses = vi
      .spyOn(boris.engine, 'handleLinkPacket')
      .mockImplementation((packet) => packet.getChild('link')?.attrs.action === 'bye' || handleLinkPacket(packet))
    onTestFinished(() => loses.mockRestore())
    const sid = await runSession()
    anna.endLinkSession()
    await untilTaken(anna, boris)
    expect(boris.session().phase).toBe('up')
    anna.heard.length = boris.heard.length = 0
    await boris.sends(anna.full, 'offer', sid, 'v=0')
    await hears(boris, `bye ${sid}`)
    loses.mockRestore()
    await anna.engine.loadLinkPairs(anna.jid, anna.number)
    await reaches(boris, { phase: 'idle', note: 'Собеседник завершил сеанс.' })
  })

  test('it is declined, or taken back', async () => {
    anna.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in' })
    boris.endLinkSession()
    await reaches(anna, { phase: 'idle', note: 'Клиент отклонил запрос.' })

    anna.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in' })
    anna.endLinkSession()
    await reaches(boris, { phase: 'idle' })
    expect(boris.acceptLinkRequest({ control: false })).toBe('Некого принимать')
  })

  test('only three a minute go out, and only to a linked contact', () => {
    for (let at = 0; at < 3; at++) {
      expect(anna.connectToContact(boris.jid, '')).toBeNull()
      anna.endLinkSession()
    }
    expect(anna.connectToContact(boris.jid, '')).toBe('Слишком часто. Подождите минуту')
    expect(anna.connectToContact(carol.jid, '')).toBe('Выберите человека из контактов')
    expect(anna.connectToContact(anna.jid, '')).toBe('Выберите человека из контактов')
    expect(anna.connectByNumber(anna.number, '123456', true)).toBe('Это номер этого устройства')
    expect(anna.connectByNumber('333333333', '123456', true)).toBe('Сначала свяжите устройства в Линке')
  })

  test('nobody waits longer than a minute, and nobody is asked by whom he shut out', async () => {
    stopClock()
    anna.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in' })
    vi.advanceTimersByTime(60_000)
    const over = 'Время ожидания истекло. Можно отправить новый запрос.'
    expect([anna.session().note, boris.session().note]).toEqual([over, over])
    vi.useRealTimers()

    anna.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in' })
    boris.useSettings.getState().patch({ linkDeny: [anna.jid] })
    expect(boris.acceptLinkRequest({ control: true })).toBe('Доступ для этого контакта закрыт')
    await anna.sends(boris.full, 'hello', 'sidhostile', { open: false })
    await hears(anna, `deny sidhostile ${why('closed')}`)
  })

  test('a session whose screens never meet frees the computer, and leaves no helper waiting', async () => {
    stopClock()
    await runSession()
    vi.advanceTimersByTime(60_000)
    const note = 'Канал Link не открылся.'
    expect(boris.session()).toMatchObject({ phase: 'idle', note })
    expect(anna.session()).toMatchObject({ phase: 'ask', note }) // before a word of his could reach her
  })

  test('whoever is stopped a minute after the start isn’t asked to try again', async () => {
    stopClock()
    await runSession()
    anna.openChannel()
    vi.advanceTimersByTime(59_000)
    anna.closeChannel() // his goodbye takes longer
    vi.advanceTimersByTime(1000)
    expect(anna.session().phase).toBe('up')
  })

  test('another line to the server leaves it alone', async () => {
    await runSession()
    const before = boris.session()
    const store = boris.useSession.getState()
    store.setReconnecting()
    store.setConnecting()
    store.setOnline(boris.full)
    store.setResourceOnline(anna.full, true)
    await boris.engine.loadLinkPairs(boris.jid, boris.number)
    await boris.engine.announceLinkCard(true)
    expect(boris.session()).toBe(before)
    expect(boris.desk.runs).toBe(true)
    boris.endLinkSession()
    await reaches(anna, { phase: 'idle' })
  })

  test('a lost connection has half a minute to come back', async () => {
    stopClock()
    await runSession()
    for (const device of [anna, boris]) device.openChannel()
    boris.desk.tell('down')
    expect(boris.session()).toMatchObject({ lost: true, note: 'Связь оборвалась. Восстанавливаем.' })
    vi.advanceTimersByTime(20_000)
    boris.desk.tell('up')
    expect(boris.session()).toMatchObject({ lost: false, note: 'Связь вернулась.' })
    boris.desk.tell('down')
    vi.advanceTimersByTime(20_000)
    anna.desk.tell('down') // her laptop slept
    vi.advanceTimersByTime(10_000)
    expect(boris.session()).toMatchObject({ phase: 'idle', note: 'Связь не вернулась за 30 с. Сеанс закрыт.' })
    await reaches(anna, { phase: 'ask', sid: '', peer: boris.jid })
    vi.useRealTimers()
    expect(anna.retryLinkRequest()).toBeNull()
    await reaches(boris, { phase: 'in' })
  })

  test('signals that come before the screens wait for them, and those of others are dropped', async () => {
    anna.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in' })
    const { sid } = anna.session()
    for (const body of ['1', '2']) await boris.sends(anna.full, 'ice', sid, body)
    await boris.sends(anna.full, 'ice', 'sidofothers', '3')
    await untilTaken(boris, anna)
    expect(anna.desk.signals).toEqual([])
    boris.acceptLinkRequest({ control: false })
    await patiently(() => expect(anna.desk.signals).toEqual(['ice1', 'ice2']))
  })

  test('a broken pair and a removed contact end it, and who is taken back must be linked anew', async () => {
    await runSession()
    await boris.revokeLinkPair(boris.jid, boris.number, anna.jid)
    expect(boris.session()).toMatchObject({ phase: 'idle', note: 'Связь устройств в Линке удалена. Сеанс закрыт.' })
    expect(boris.desk.runs).toBe(false)
    anna.endLinkSession()
    await anna.revokeLinkPair(anna.jid, anna.number, boris.jid)
    await linkDevices(anna, boris)

    const { removeChatLocal, allowChatBack, removeContacts, setContacts } = boris.useSession.getState()
    const friend = { jid: anna.jid, name: 'anna', subscription: 'both' }
    removeChatLocal(anna.jid) // the roster has her still
    await boris.engine.loadLinkPairs(boris.jid, boris.number)
    await runSession()
    anna.endLinkSession()
    await reaches(boris, { phase: 'idle' })
    allowChatBack(anna.jid)
    setContacts([friend])

    await runSession()
    removeContacts([anna.jid])
    expect(boris.session()).toMatchObject({ phase: 'idle', note: 'Доступ для этого контакта закрыт' })
    await reaches(anna, { phase: 'idle' })
    setContacts([friend])
    await patiently(() => expect(boris.pairWith(anna.jid)).toBeNull())
    await anna.revokeLinkPair(anna.jid, anna.number, boris.jid)
    await linkDevices(anna, boris)
  })
})

describe('by password', () => {
  beforeEach(() => boris.allowPassword(true))

  test('the right one opens the computer with nobody there', async () => {
    expect(anna.connectByNumber(boris.number, await boris.password(), true)).toBeNull()
    await reaches(anna, { phase: 'up' })
    expect(boris.session()).toMatchObject({ phase: 'up', note: 'PIN подошёл. Открываю экран и управление.' })
    expect(boris.desk.starts).toEqual([expect.objectContaining({ auto: true })])
    expect(anna.heard.join()).not.toContain(await boris.password())
  })

  test('whom the owner stops must ask, until he is let in again', async () => {
    const enter = async () => anna.connectByNumber(boris.number, await boris.password(), true)
    await enter()
    await reaches(anna, { phase: 'up' })
    boris.passInput({ op: 'click', x: 100, y: 120, b: 1 })
    boris.stopVisitor(press)
    await reaches(anna, { phase: 'idle' })
    await enter()
    await reaches(boris, { phase: 'in', peer: anna.jid })
    boris.acceptLinkRequest({ control: false })
    await reaches(anna, { phase: 'up' })
    boris.passInput({ op: 'click', x: 900, y: 120, b: 4 }) // lets go of nothing, so that he sees nothing of it
    boris.stopVisitor(press) // she would be back with one press
    await reaches(anna, { phase: 'idle' })
    await enter()
    await reaches(boris, { phase: 'in', peer: anna.jid })
    boris.acceptLinkRequest({ control: false })
    await reaches(anna, { phase: 'up' })
    anna.endLinkSession()
    await reaches(boris, { phase: 'idle' })
    anna.engine.resetLink() // nobody may ask four times a minute
    await enter()
    await reaches(anna, { phase: 'up' })
    expect(boris.session().note).toContain('PIN подошёл')
    boris.passInput({ op: 'click', x: 901, y: 119, b: 1 })
    boris.stopVisitor(press) // she did it herself, in the picture
    await reaches(anna, { phase: 'idle' })
    await enter()
    await reaches(anna, { phase: 'up' })
  })

  test('the one that opened the computer is kept, until that has another', async () => {
    const password = (await boris.password())!
    const enter = async (typed: string, end: object) => {
      const refused = vi.fn<() => void>()
      anna.engine.resetLink()
      anna.connectByNumber(boris.number, typed, true, refused)
      await reaches(anna, end)
      return refused.mock.calls.length
    }
    expect(await enter(password, { phase: 'up' })).toBe(0)
    await patiently(async () => expect(await readPeerPin(boris.number)).toBe(password))
    boris.endLinkSession()
    const wrong = { phase: 'idle', note: 'PIN не подошёл.' }
    expect(await enter('000000', wrong)).toBe(1)
    expect(await readPeerPin(boris.number)).toBe(password)
    await boris.changePassword('12345678')
    expect(await enter(password, wrong)).toBe(1)
    await patiently(() => expect(hasPeerPin(boris.number)).toBe(false))
  })

  test('who announces himself hears what the computer is, which may have said so weeks ago', async () => {
    for (let times = 0; times < 2; times++) {
      await anna.engine.announceLinkCard(true)
      await hears(anna, 'card cardanswer {"open":true}')
      await untilTaken(anna, boris)
    }
    expect(anna.heard.filter((packet) => packet.startsWith('card cardanswer'))).toHaveLength(1)
  })

  test('five wrong ones shut the contact out, and only him', async () => {
    stopClock()
    for (let at = 0; at < 5; at++) {
      anna.engine.resetLink()
      anna.connectByNumber(boris.number, '000000', true)
      await reaches(anna, { phase: 'idle', note: 'PIN не подошёл.' })
    }
    anna.engine.resetLink()
    anna.connectByNumber(boris.number, await boris.password(), true)
    await reaches(anna, { phase: 'idle', note: 'Слишком много неверных PIN. Попробуйте позже.' })
    expect(boris.session().phase).toBe('idle')
    carol.connectByNumber(boris.number, await boris.password(), true)
    await reaches(carol, { phase: 'up' })
  })

  test('a computer that never answers keeps nobody waiting', async () => {
    stopClock()
    const { handleLinkPacket } = boris.engine
    const dies = vi
      .spyOn(boris.engine, 'handleLinkPacket')
      .mockImplementation((packet) => packet.getChild('link')?.attrs.action === 'hello' || handleLinkPacket(packet))
    onTestFinished(() => dies.mockRestore())
    anna.connectByNumber(boris.number, '000000', true)
    await reaches(anna, { phase: 'out' })
    vi.advanceTimersByTime(60_000)
    expect(anna.session()).toMatchObject({
      phase: 'idle',
      note: 'Время ожидания истекло. Можно отправить новый запрос.',
    })
  })

  test('an interrupted entry frees the computer after a minute', async () => {
    stopClock()
    await anna.sends(boris.full, 'hello', 'sidhostile', { open: true })
    await reaches(boris, { phase: 'pin' })
    vi.advanceTimersByTime(60_000)
    expect(boris.session().phase).toBe('idle')
    carol.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in', peer: carol.jid })
  })

  test('whoever begins entries and leaves them open is shut out as well', async () => {
    for (let at = 0; at < 5; at++) {
      await anna.sends(boris.full, 'hello', `sidopen${at}`, { open: true })
      await patiently(() => expect(anna.heard.some((packet) => packet.startsWith(`challenge sidopen${at}`))).toBe(true))
    }
    await anna.sends(boris.full, 'bye', 'sidopen4')
    await anna.sends(boris.full, 'hello', 'sidhostile', { open: true })
    await hears(anna, `deny sidhostile ${why('wait')}`)
    expect(boris.session().phase).toBe('idle')
  })

  test('a proof is judged once, and only against its own challenge', async () => {
    const mac = 'ab'.repeat(32)
    const fail = vi.spyOn(boris.limiter, 'fail')
    await Promise.all([
      anna.sends(boris.full, 'hello', 'sidhostile', { open: true }),
      anna.sends(boris.full, 'proof', 'sidhostile', { mac }),
      anna.sends(boris.full, 'proof', 'sidhostile', { mac }),
    ])
    await hears(anna, `deny sidhostile ${why('pin')}`)
    await anna.sends(boris.full, 'hello', 'sidhostile2', { open: true })
    await patiently(() => expect(anna.heard.some((packet) => packet.startsWith('challenge sidhostile2'))).toBe(true))
    const before = fail.mock.calls.length
    await Promise.all([1, 2].map(() => anna.sends(boris.full, 'proof', 'sidhostile2', { mac })))
    await hears(anna, `deny sidhostile2 ${why('pin')}`)
    await untilTaken(anna, boris)
    expect(fail.mock.calls.length).toBe(before + 1)
    expect(anna.heard.filter((packet) => packet.startsWith('deny sidhostile2'))).toHaveLength(1)
  })

  test('what the owner changes between question and answer holds', async () => {
    const changes = [
      async () => expect(await boris.changePassword('87654321')).toBe(true),
      async () => expect(boris.allowPassword(false)).toBe(true),
      async () => boris.useSettings.getState().patch({ linkDeny: [anna.jid] }),
    ]
    for (const [at, change] of changes.entries()) {
      const sid = `sidchange${at}`
      boris.allowPassword(true)
      await anna.sends(boris.full, 'hello', sid, { open: true })
      await patiently(() => expect(anna.heard.some((packet) => packet.startsWith(`challenge ${sid}`))).toBe(true))
      await change()
      await anna.sends(boris.full, 'proof', sid, { mac: 'ab'.repeat(32) })
      await hears(anna, `deny ${sid} ${why('closed')}`)
    }
  })
})

describe('by a grant', () => {
  const grant = (mode: 'view' | 'control', lasts = 3_600_000, host = boris, helper = anna) =>
    host.grants.grantTrustedAccess(host.jid, host.number, {
      peer: helper.jid,
      mode,
      expiresAt: Date.now() + lasts,
      sourceId: 'screen:2:0',
      displayId: '2',
      sourceName: 'Монитор 2',
    })

  test('nobody is asked, until it is revoked', async () => {
    expect(grant('view')).toBe(true)
    expect(anna.connectTrusted(boris.jid, '')).toBeNull()
    await reaches(anna, { phase: 'up', trusted: 'view' })
    expect(boris.desk.starts[0]!.trusted).toMatchObject({ mode: 'view', sourceId: 'screen:2:0', displayId: '2' })
    const { authorized } = boris.desk.starts[0]!.trusted!
    expect(authorized()).toBe(true)
    boris.grants.revokeTrustedAccess(boris.jid, boris.number, anna.jid)
    expect([authorized(), boris.session().phase]).toEqual([false, 'idle'])
    await reaches(anna, { phase: 'idle' })

    anna.connectTrusted(boris.jid, '')
    await reaches(anna, { phase: 'idle', note: 'Настроенный доверенный доступ недоступен.' })
    const events = boris.grants.getGrantAudit(boris.jid, boris.number).map(({ event }) => event)
    expect(events.slice(0, 3)).toEqual(['revoked', 'connected', 'granted'])
  })

  test('whom the owner stops is let in by him once more, and then by the grant', async () => {
    grant('control')
    anna.connectTrusted(boris.jid, '')
    await reaches(anna, { phase: 'up', trusted: 'control' })
    boris.stopVisitor(press)
    await reaches(anna, { phase: 'idle' })
    anna.connectTrusted(boris.jid, '')
    await reaches(boris, { phase: 'in', peer: anna.jid })
    expect(boris.acceptLinkRequest({ control: false })).toBeNull()
    await reaches(anna, { phase: 'up', trusted: 'view' })
    expect(boris.desk.starts.at(-1)!.trusted).toMatchObject({ mode: 'view' })
    anna.endLinkSession()
    await reaches(boris, { phase: 'idle' })
    anna.connectTrusted(boris.jid, '')
    await reaches(anna, { phase: 'up', trusted: 'control' })
  })

  test('of two who enter each other in the same moment, one comes in', async () => {
    grant('view', 3_600_000, boris, carol)
    grant('view', 3_600_000, carol, boris)
    const held: (() => void)[] = []
    const holds = [boris, carol].map(({ engine }) => {
      const { handleLinkPacket } = engine
      return vi.spyOn(engine, 'handleLinkPacket').mockImplementation((packet) => {
        if (packet.getChild('link')?.attrs.action !== 'trusted-hello') return handleLinkPacket(packet)
        held.push(() => handleLinkPacket(packet))
        return true
      })
    })
    onTestFinished(() => holds.forEach((hold) => hold.mockRestore()))
    carol.connectTrusted(boris.jid, '')
    boris.connectTrusted(carol.jid, '')
    await patiently(() => expect(held).toHaveLength(2))
    for (const take of held) take()
    const [first, second] = carol.number < boris.number ? [carol, boris] : [boris, carol]
    await reaches(first, { phase: 'up', caller: true })
    await untilTaken(first, second)
    expect(second.session()).toMatchObject({ phase: 'up', caller: false, sid: first.session().sid })
  })

  test('who reloads his page can come back at once', async () => {
    grant('view')
    anna.connectTrusted(boris.jid, '')
    await reaches(boris, { phase: 'up' })
    await reaches(anna, { phase: 'up' })
    dispatchEvent(new Event('pagehide'))
    await anna.engine.loadLinkPairs(anna.jid, anna.number)
    await reaches(boris, { phase: 'idle' })
  })

  test('it ends with its time, also when the clock is set back meanwhile', async () => {
    stopClock()
    grant('control', 120_000)
    anna.connectTrusted(boris.jid, '')
    await reaches(anna, { phase: 'up', trusted: 'control' })
    boris.openChannel()
    vi.advanceTimersByTime(60_000)
    vi.setSystemTime(Date.now() - 30_000)
    vi.advanceTimersByTime(89_000)
    expect(boris.session().phase).toBe('up')
    vi.advanceTimersByTime(1000)
    expect(boris.session().phase).toBe('idle')
  })
})

describe('a linked contact with a program of his own', () => {
  test('gets the request card for a password that the owner does not want', async () => {
    await anna.sends(boris.full, 'hello', 'sidhostile', { open: true })
    await reaches(boris, { phase: 'in', sid: 'sidhostile' })
    expect(anna.heard.some((packet) => packet.startsWith('challenge'))).toBe(false)
  })

  test("changes nothing about somebody else's session", async () => {
    const sid = await runSession()
    const before = boris.session()
    await carol.sends(boris.full, 'hello', 'sidhostile', { open: true })
    await carol.sends(boris.full, 'trusted-hello', 'sidhostile', { want: boris.number })
    for (const action of ['bye', 'deny', 'accept'] as const) await carol.sends(boris.full, action, sid)
    await carol.sends(boris.full, 'offer', sid, 'v=0')
    await hears(carol, `deny sidhostile ${why('busy')}`)
    await hears(carol, `deny sidhostile ${why('trusted')}`)
    await untilTaken(carol, boris)
    expect(boris.session()).toBe(before)
    expect(boris.desk.signals).toEqual([])
  })

  test('lets nobody in by an answer that does not fit', async () => {
    await boris.sends(anna.full, 'accept', 'sidhostile')
    anna.connectToContact(boris.jid, '')
    await reaches(boris, { phase: 'in' })
    const { sid } = anna.session()
    await boris.sends(anna.full, 'trusted-accept', sid, { mode: 'control' })
    await boris.sends(anna.full, 'accept', sid, '', 'web')
    await boris.sends(anna.full, 'challenge', sid, { iter: 10_000, salt: '0'.repeat(32), nonce: '0'.repeat(32) }, 'web')
    await untilTaken(boris, anna)
    expect(anna.session().phase).toBe('out')
    await boris.sends(anna.full, 'challenge', sid, { iter: 10_000, salt: '0'.repeat(32), nonce: '0'.repeat(32) })
    await reaches(anna, { phase: 'idle', note: 'PIN не удалось проверить.' })
    expect(boris.heard.some((packet) => packet.startsWith('proof'))).toBe(false)
  })
})
