import { vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { bareJid } from '@/core/jid'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import type { DeskStartRequest } from '@/link/desk/transport'
import type { LinkAction, LinkKind } from '@/link/frames/packet'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'

/*
 * Several devices in one test, each with the whole engine for itself and joined by a wire of our own. Only what shows
 * screens is left out: a recorder stands in its place.
 */

export type LinkedDevice = Awaited<ReturnType<typeof startDevice>>

/** Everybody online, by full JID. */
const wire = new Map<string, (message: Element) => void>()

function carry(from: string, stanza: Element): void {
  const to = stanza.attrs.to ?? ''
  for (const [address, receive] of wire) {
    if (to !== address && to !== bareJid(address)) continue
    receive(xml(stanza.name, { ...stanza.attrs, from }, ...stanza.children))
  }
}

/** Counts what a session asks of the remote desktop. */
function deskRecorder() {
  const desk = {
    runs: false,
    starts: [] as DeskStartRequest[],
    signals: [] as string[],
    tell: (_event: 'down' | 'up') => {},
  }
  vi.doMock('@/link/desk/transport', async () => {
    const { resetDeskState } = await import('@/link/desk/deskState')
    return {
      startDeskTransport: (request: DeskStartRequest) => {
        desk.runs = true
        desk.starts.push(request)
        return Promise.resolve()
      },
      stopDeskTransport() {
        desk.runs = false
        resetDeskState()
      },
      hasDeskTransport: () => desk.runs,
      isDeskOfferer: () => true,
      setDeskLinkHook: (tell: typeof desk.tell) => void (desk.tell = tell),
    }
  })
  vi.doMock('@/link/desk/signalling', () => ({
    applyDeskSignal: ({ action, body }: { action: string; body: string }) => void desk.signals.push(action + body),
    restartDeskIce: () => Promise.resolve(true),
    setDeskSignalSender: () => {},
  }))
  vi.doMock('@/link/desk/iceServers', () => ({ linkIceServers: () => Promise.resolve([]) }))
  return desk
}

/** The desktop shell's part: a password is encrypted by nothing but its owner's name. */
const shell = (): PlatformBridge => ({
  platform: 'win32',
  linkSealPassword: (owner, password) => Promise.resolve(`${owner} ${password}`),
  linkOpenPassword: (owner, sealed) => Promise.resolve(sealed.replace(`${owner} `, '')),
  notifyShow: () => Promise.resolve({ ok: true }),
})

/** The modules of a device of its own. `desktop`: a computer with the shell; else a phone. */
export async function startDevice(name: string, desktop: boolean) {
  vi.resetModules()
  const bridge = desktop ? shell() : undefined
  vi.doMock('@/core/platform/bridgeTypes', () => ({ platformBridge: () => bridge, shellHas: () => false }))
  const desk = deskRecorder()
  const { engine } = await import('@/link/engine')
  const { useSession } = await import('@/core/session/sessionStore')
  const { useSettings } = await import('@/core/settings/settingsStore')
  const runtime = await import('@/xmpp/client/sessionRuntime')
  const { noteRosterLoaded } = await import('@/xmpp/roster/knownPeople')
  const state = await import('@/link/session/sessionState')
  const { patchDeskState } = await import('@/link/desk/deskState')
  const { enrolledLinkId, enableEnrolledPassword } = await import('@/link/device/enrollment')
  const passwords = await import('@/link/device/computerPassword')
  const pairing = { ...(await import('@/link/pairing/pairingCode')), ...(await import('@/link/pairing/pairStore')) }
  const { sendLinkPacket } = await import('@/link/frames/sendPacket')
  const { pinAttemptLimiter } = await import('@/link/session/attemptLimiter')
  const grants = await import('@/link/grants/trustedGrants')
  const operations = {
    ...(await import('@/link/session/acceptRequest')),
    ...(await import('@/link/session/connectByNumber')),
    ...(await import('@/link/session/connectToComputer')),
    ...(await import('@/link/session/connectToDevice')),
    ...(await import('@/link/session/endSession')),
    ...(await import('@/link/session/retryRequest')),
    ...(await import('@/link/session/stopVisitor')),
    ...(await import('@/link/desk/heldInput')),
    pairWith: (await import('@/link/session/linkAccount')).pairWith,
  }

  const jid = `${name}@kavinta.test`
  const full = `${jid}/${name}1`
  const kind: LinkKind = desktop ? 'windows' : 'android'
  const client = { send: (stanza: Element) => Promise.resolve(carry(full, stanza)) } as unknown as XmppClient
  runtime.setXmpp(client)
  runtime.setLocalJid(full)
  useSession.getState().setOnline(full)
  noteRosterLoaded()
  const number = enrolledLinkId(jid)!
  await engine.loadLinkPairs(jid, number)
  await passwords.initializeLinkEnrollment(jid, desktop, () => true)

  /** What reached this device, once it was opened: "action sid body". */
  const heard: string[] = []
  wire.set(full, (message) => {
    void engine.openLinkFrame(message, full, number).then((packet) => {
      const link = packet?.getChild('link')
      if (!packet || !link) return
      heard.push([link.attrs.action, link.attrs.sid, atob(link.getChildText('body') ?? '')].join(' ').trim())
      engine.handleLinkPacket(packet)
    })
  })

  return {
    name,
    jid,
    full,
    number,
    desk,
    heard,
    engine,
    useSettings,
    useSession,
    grants,
    limiter: pinAttemptLimiter,
    ...operations,
    ...pairing,
    password: () => passwords.revealEnrolledPassword(jid, () => true),
    changePassword: (password: string) => passwords.changeEnrolledPassword(jid, password, () => true),
    allowPassword: (on: boolean) => enableEnrolledPassword(jid, on),
    session: state.getLinkSession,
    openChannel: () => patchDeskState({ open: true }),
    closeChannel: () => patchDeskState({ open: false }),
    /** Any packet, as a program of one's own would send it. */
    sends: (to: string, action: LinkAction, sid: string, body?: object | string, as: LinkKind = kind) =>
      sendLinkPacket(to, {
        action,
        sid,
        id: number,
        kind: as,
        body: typeof body === 'object' ? JSON.stringify(body) : (body ?? ''),
      }),
  }
}

/** On a busy machine a cipher may take its time. */
export const patiently = <T>(check: () => T): Promise<T> => vi.waitFor(check, { timeout: 60_000 })

let probes = 0

/** Waits until the other device has dealt with all that this one sent it: frames keep their order. */
export async function untilTaken(from: LinkedDevice, to: LinkedDevice): Promise<void> {
  const sid = `findprobe${++probes}`
  await from.sends(to.full, 'find', sid, { kind: 'windows' })
  await patiently(() => {
    if (!from.heard.some((packet) => packet.startsWith(`card ${sid}`))) throw new Error(`${to.name} hasn't answered`)
  })
}

/** Makes the two contacts, with linked devices. */
export async function linkDevices(one: LinkedDevice, other: LinkedDevice): Promise<void> {
  for (const [device, contact] of [
    [one, other],
    [other, one],
  ] as const) {
    device.useSession.getState().setContacts([{ jid: contact.jid, name: contact.name, subscription: 'both' }])
    device.useSession.getState().setResourceOnline(contact.full, true)
  }
  const code = await one.createLinkCode(one.jid, one.number, other.jid, other.number)
  await other.acceptLinkCode(other.jid, other.number, one.jid, code)
}

export function useTestBrowser(): void {
  emptyDatabases()
}
