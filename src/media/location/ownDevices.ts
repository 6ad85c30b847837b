import { perAccountStore } from '@/core/account/perAccount'
import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { useSession } from '@/core/session/sessionStore'
import { geoElement, geoMessage, LIVE_SESSION } from '@/media/location/geoElements'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { control, encryption } from '@/xmpp/ports'
import { hasCarbon, unwrapCarbon } from '@/xmpp/session/carbons'

/*
 * The user's other devices may show where he is, too. They don't say so to each other, and older ones never will: the
 * server copies here what they send to others, encrypted, and a device that goes on sending has its GPS on.
 */

/** Three rounds of positions. */
const SILENT_MS = 45_000
/** One of them, and what its last copy needs. */
const LONGEST_PAUSE_MS = 20_000
/** What it takes to tell everybody once. */
const ROUND_MS = 5000
/** One that goes on after as many reminders is old, or was told later to show the user. */
const MOST_REMINDERS = 5

interface OwnSharer {
  /** For the user. */
  name: string
  since: number
  at: number
  /** Whom it wrote to last. */
  to: string
  /** A single word may only be a question. */
  certain: boolean
  /** How many rounds were told of. */
  told: number
}

export const useOwnSharers = perAccountStore<Record<string, OwnSharer>>(() => ({}))

/** The other devices that show the user's place now, by name. */
export const ownSharers = (seen: Record<string, OwnSharer>, now: number): string[] =>
  Object.values(seen).flatMap(({ name, at, certain }) => (certain && now - at < SILENT_MS ? [name] : []))

let listeningSince = Infinity

/** Copies come only while the connection is there. */
export function followLine(isThere: boolean): void {
  listeningSince = isThere ? Date.now() : Infinity
}

/** A device that shows the user would have been heard by now, and what was heard was only a question. */
export const isSilentElsewhere = (seen: Record<string, OwnSharer>, now: number): boolean =>
  [listeningSince, ...Object.values(seen).map(({ at }) => at)].every((last) => now - last > LONGEST_PAUSE_MS)

const nameOf = (device: string, number = '') =>
  `${jidResource(device).includes('.web.') ? 'браузер' : 'приложение'}${number && `, ID ${number}`}`

/** Looks at each message, and takes none. `onSharer` hears of the first rounds of each device. */
export const noteOwnPositions =
  (onSharer: () => void) =>
  (stanza: Element): boolean => {
    const own = useSession.getState().jid
    const copy = hasCarbon(stanza) ? unwrapCarbon(stanza, own) : null
    const { from: device = '', to = '' } = copy?.message.attrs ?? {}
    const isGeo = copy?.message.getChild('control', CONTROL_NS)?.attrs.kind === 'geo'
    if (copy?.direction !== 'sent' || !isGeo) return false
    // Its last word is for the own devices, though those that don't trust it can't open it. A server may leave `to` out.
    if (!to || sameBareJid(to, own)) {
      forgetOwnSharer(device)
      return false
    }
    const now = Date.now()
    const last = useOwnSharers.getState()[device]
    const before = last && now - last.at < SILENT_MS ? last : undefined
    const since = before?.since ?? now
    const certain = Boolean(before && (before.certain || before.to !== to || now - since > ROUND_MS))
    const isNewRound = !before?.certain || now - before.at > ROUND_MS
    const told = (before?.told ?? 0) + (certain && isNewRound ? 1 : 0)
    const number = copy.message.getChild('encrypted', NS.OMEMO)?.getChild('header')?.attrs.sid
    useOwnSharers.setState({ [device]: { name: nameOf(device, number), since, at: now, to, certain, told } })
    if (told > (before?.told ?? 0) && told <= MOST_REMINDERS) onSharer()
    return false
  }

/** It said that it has stopped. */
export function forgetOwnSharer(device: string): void {
  const { [device]: _gone, ...others } = useOwnSharers.getState()
  useOwnSharers.setState(others, true)
}

/** Hides the user on his other devices too, unless he decided there after `at` to be seen. */
export async function hideOnOwnDevices(at: number): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !account || !encryption.canEncrypt()) return // told once they are seen to go on
  const own = bareJid(account)
  try {
    const sealed = await control.seal('geo', own, 'chat', geoElement('geo-off', { session: LIVE_SESSION, at }))
    if (sameConnection()) await client.send(geoMessage(own, 'chat', sealed))
  } catch (error) {
    log.info('ui', 'no other own device was told to hide', { error }) // mostly there is none
  }
}

/** This device shows the user no longer. What he decided on the others holds. */
export const tellOwnDevicesOfEnd = (): Promise<void> => hideOnOwnDevices(0)

/**
 * Somebody's question about a GPS link was answered here: it needn't wait on the others. In the clear, since they may not
 * trust this device yet; the server has seen the question's name anyway.
 */
export function tellAnswered(session: string): void {
  const { client, account } = captureSession()
  const word = geoMessage(bareJid(account), 'chat', [geoElement('geo-ok', { session })])
  client?.send(word).catch(() => {}) // there it waits for its own answer
}
