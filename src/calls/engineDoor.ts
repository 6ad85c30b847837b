import { callElementOf } from '@/calls/callElements'
import { isLiveCall } from '@/calls/lifecycle/callSession'
import { besideCallEngine } from '@/calls/ports'
import { jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { RESTART } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { useSession } from '@/core/session/sessionStore'
import type { engine as Engine } from '@/calls/engine'
import { ClosedControl } from '@/crypto/control/openControl'
import { isGeoAsk } from '@/media/location/geoElements'
import type { Element } from '@/xmpp/client/createXmppClient'
import { captureSession } from '@/xmpp/client/captureSession'
import { control, type StoredCall } from '@/xmpp/ports'
import { isCallInvitation } from '@/xmpp/receiving/messageElement'
import { untilRosterLoaded } from '@/xmpp/roster/knownPeople'

let loaded: typeof Engine | undefined
let loading: Promise<typeof Engine> | undefined

/** What came along with the engine, or is on its way. */
const beside = new WeakMap<() => Promise<unknown>, Promise<unknown>>()

function begin(load: () => Promise<unknown>): Promise<unknown> {
  const begun = load()
  beside.set(load, begun)
  begun.catch(() => beside.delete(load))
  return begun
}

/** What failed before is tried again. */
const loadBeside = () => Promise.all(Array.from(besideCallEngine, (load) => beside.get(load) ?? begin(load)))

/** The engine, which the first load leaves out. Whoever waits gets it in the order in which he came. */
export function loadCallEngine(): Promise<typeof Engine> {
  loading ??= import('@/calls/engine').then(({ engine }) => (loaded = engine))
  loading.then(loadBeside).catch((error: unknown) => {
    log.warn('call', 'calls are late', error)
    tryAgainOnline()
  })
  loading.catch(() => (loading = undefined)) // the server connection was gone: the next one tries again
  return loading
}

let waitsForLine = false

function tryAgainOnline(): void {
  if (waitsForLine) return
  waitsForLine = true
  const stop = useSession.subscribe(({ conn }, before) => {
    if (conn !== 'online' || before.conn === 'online') return
    stop()
    waitsForLine = false
    void loadWithWindow()
  })
}

/** Browsers may remember a file that failed until the page loads anew. */
const tellCallsMissing = (): void =>
  showToast('Звонки не загрузились. Проверьте связь и перезапустите программу.', RESTART)

/** The engine, once a call could also be seen and ended; without it the user learns why. */
async function loadWithWindow(): Promise<typeof Engine | undefined> {
  try {
    const engine = await loadCallEngine()
    await loadBeside().catch(loadBeside)
    return engine
  } catch (error) {
    log.error('call', 'calls did not load', error)
    tellCallsMissing()
    return undefined
  }
}

/** Rejects when no call can begin now. */
export async function callPerson(jid: string): Promise<void> {
  const engine = await loadWithWindow()
  await engine?.callController.startOutgoing(jid, ['audio'])
}

/** Steps of a call. Unencrypted ones are dropped here. */
export function takeCallMessage(message: Element): boolean {
  const step = callElementOf(message)
  if (!step) return false
  const { sameAccount } = captureSession()
  if (!control.isAuthenticated(message)) return true
  loadCallEngine()
    .then((engine) => sameAccount() && engine.takeCallMessage(message))
    .catch((error: unknown) => log.error('call', 'a call came, but its engine did not', error))
  if (step.name === 'propose') void loadWithWindow()
  return true
}

/**
 * An encrypted message couldn't be decrypted. For calls, the server stores only invitations, and for files, only an
 * offer goes to all devices. A question for a GPS link says that it is one.
 */
export function noteUnopened(message: Element, error: unknown): void {
  const kind = message.getChild('control', CONTROL_NS)?.attrs.kind
  const offered =
    (isCallInvitation(message) && 'call') ||
    (kind === 'p2p-file' && !jidResource(message.attrs.to) && 'file') ||
    (kind === 'geo' && isGeoAsk(message) && 'place')
  if (!offered) return
  const { sameAccount } = captureSession()
  const why = error instanceof ClosedControl ? error.why : undefined
  loadCallEngine()
    .then((engine) => sameAccount() && engine.noteUnheard(message, offered, why))
    .catch((error: unknown) => log.warn('call', 'a missed call or file got lost', error))
}

export function noteCallsWhileAway(stored: readonly StoredCall[], readUpTo?: number): void {
  if (stored.length === 0 && !loading) return
  const { sameAccount } = captureSession()
  // Before the contacts are there, everybody is a stranger, whose calls don't count.
  Promise.all([loadCallEngine(), untilRosterLoaded()])
    .then(([engine]) => sameAccount() && engine.noteCallsWhileAway(stored, readUpTo))
    .catch((error: unknown) => log.warn('call', 'calls from the time away got lost', error))
}

/** A decrypted IQ comes out of the engine, so that is there. */
export const takeCallIq = (iq: Element): boolean => loaded?.takeCallIq(iq) ?? false

export const openCallIq = async (iq: Element): Promise<Element> => (await loadCallEngine()).openCallIq(iq)

export const callReplyFor = async (iq: Element): Promise<Element | true> => (await loadCallEngine()).callReplyFor(iq)

export const answerCabinKeys = async (iq: Element): Promise<Element | null> =>
  (await loadCallEngine()).answerCabinKeysRequest(iq)

export const hangUpSilently = async (): Promise<void> => loaded?.callController.hangup({ silent: true })

/** Calls back at each step of a call, from the engine's arrival on. The answer ends that. */
export function onCallChange(listener: () => void): () => void {
  let stop = loaded?.callController.on(listener)
  const leave = besideCallEngine.join(async () => {
    const { callController } = await loadCallEngine()
    if (stop) return
    stop = callController.on(listener)
    listener() // the call that brought the engine rings already
  })
  return () => {
    leave()
    stop?.()
    stop = () => {}
  }
}

/** One that rings counts too. */
export const isInCall = (): boolean => isLiveCall(loaded?.callController.current)

/** Whether the other side hears the user. */
export const isCallMicOn = (): boolean => isInCall() && Boolean(loaded?.callController.isMicOn())

/** Also while its connection is being mended. */
export function isCallAnswered(): boolean {
  const state = loaded?.callController.current?.state
  return state === 'connecting' || state === 'active'
}

/** On a back step: the call shrinks to its bar. One that rings here stays as it is. */
export function minimizeCall(): boolean {
  const calls = loaded?.callController
  const session = calls?.current
  if (!calls || !isLiveCall(session) || calls.minimized) return false
  if (session.state !== 'ringing' || session.direction !== 'incoming') calls.setMinimized(true)
  return true
}
