import { signOutSteps } from '@/core/account/accountReset'
import { perAccount } from '@/core/account/perAccount'
import { answerWithin, goodbyeLimit } from '@/core/answerWithin'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { observableStore } from '@/core/observableStore'
import { rosterPeople } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { geoElement, geoMessage, LIVE_SESSION, positionAttributes } from '@/media/location/geoElements'
import { type Fix, watchFixes } from '@/media/location/geolocation'
import { type GeoRecipient, geoRecipients } from '@/media/location/geoRecipients'
import { takeFormerNotes } from '@/media/location/formerNotes'
import { noteHiding, readHiding } from '@/media/location/hidingNote'
import {
  followLine,
  forgetOwnSharer,
  hideOnOwnDevices,
  tellOwnDevicesOfEnd,
  useOwnSharers,
} from '@/media/location/ownDevices'
import { ownMapName, storedGeoIcon, storedGeoNick } from '@/media/location/ownMapSign'
import { putDomvaraPosition, stopDomvaraPosition } from '@/media/location/peoplePositions'
import { obeyHiding, type PlaceChoice, tickContacts, usePlaceChoice } from '@/media/location/placeChoice'
import { geoIcon } from '@/media/map/mapIcons'
import { currentCabin } from '@/media/ports'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { control, encryption, roomRecipients } from '@/xmpp/ports'
import { isRosterLoaded } from '@/xmpp/roster/knownPeople'

/* While the user wishes it, all of his people see where he is. */

const BROADCAST_EVERY_MS = 15_000
const MAX_FIX_AGE_MS = 10_000
/** In degrees: about thirty metres. */
const MOVED = 0.0003
/** Encrypted at the same time; more would keep messages waiting for the same worker. */
const AT_ONCE = 4
const GOODBYE_MS = 3000

interface GeoShareStatus {
  /** The device knows where it is. */
  fix: boolean
  /** Why it doesn't, for the user. */
  error: string | null
}
const NOTHING_SHARED: GeoShareStatus = { fix: false, error: null }

export const useGeoShareStatus = observableStore<GeoShareStatus>(() => NOTHING_SHARED)

let lastFix: Fix | undefined
let lastBroadcast = 0
let stopWatching: (() => void) | undefined

const ownJid = () => bareJid(useSession.getState().jid)
const isSharing = () => usePlaceChoice.getState().geoShare && lastFix !== undefined
const ownIcon = () => geoIcon(storedGeoIcon() || 'planet').id
const ownNick = () => storedGeoNick() || ownMapName()

function updateOwnDomvaraPin({ lat, lon, speed, heading, accuracy }: Fix): void {
  const jid = ownJid()
  putDomvaraPosition({
    key: jid,
    jid,
    nick: ownNick(),
    name: ownMapName(),
    lat,
    lon,
    speed,
    heading,
    accuracy,
    icon: ownIcon(),
    mine: true,
    sharing: true,
    ts: Date.now(),
  })
}

const hiddenElement = (): Element => geoElement('geo-off', { session: LIVE_SESSION })
const liveElement = (): Element =>
  isSharing()
    ? geoElement('geo-pos', { session: LIVE_SESSION, ...positionAttributes(lastFix!, ownIcon(), ownNick()) })
    : hiddenElement()

/** Whom the last attempt didn't reach: logged once, not every time. */
const unreached = perAccount(() => new Set<string>())

type Audience = Pick<PlaceChoice, 'geoDeny' | 'geoSeenBy'>
const isSame = (one: Audience, other: Audience) => one.geoDeny === other.geoDeny && one.geoSeenBy === other.geoSeenBy

/** Another own device may have shown the user to any of his contacts. */
const recipientsOf = ({ geoDeny, geoSeenBy }: Audience): GeoRecipient[] => {
  const contacts = rosterPeople(useSession.getState())
  const seenBy = isSharing() ? (geoSeenBy ?? []) : contacts.map(({ jid }) => bareJid(jid))
  // Whom he hides from here may have seen him there.
  const denied = isSharing() || Object.keys(useOwnSharers.getState()).length === 0 ? geoDeny : []
  const [own, cabin] = [ownJid(), currentCabin()]
  const cabinReaders = cabin ? roomRecipients.load(own, bareJid(cabin.room)) : []
  return geoRecipients({ own, contacts, seenBy, denied, cabin, cabinReaders })
}

/** Tells each of them where the user is, or what `element` makes, for as long as that is meant. */
async function sendLive(
  recipients: readonly GeoRecipient[],
  element: () => Element,
  stillMeant: () => boolean,
): Promise<void> {
  const { client } = captureSession()
  const sendTo = async ({ jid, type }: GeoRecipient) => {
    try {
      const sealed = await control.seal('geo', jid, type, element())
      if (!stillMeant()) return
      await client?.send(geoMessage(jid, type, sealed))
      unreached().delete(jid)
    } catch (error) {
      if (!unreached().has(jid)) log.warn('ui', 'geo live encrypted send', { to: jid, error })
      unreached().add(jid)
    }
  }
  const waiting = recipients.values()
  const sendOneByOne = async () => {
    for (const recipient of waiting) if (stillMeant()) await sendTo(recipient)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, sendOneByOne))
}

async function sendToAll(): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !account || !encryption.canEncrypt()) return // the next round comes soon
  if (isSharing() && !(await mayStillShow(client, sameConnection))) return
  const sharing = isSharing()
  const audience = usePlaceChoice.getState()
  const sameAudience = () => !sharing || isSame(usePlaceChoice.getState(), audience)
  const stillMeant = () => sameConnection() && isSharing() === sharing && sameAudience()
  await sendLive(recipientsOf(audience), liveElement, stillMeant)
  lastBroadcast = Date.now()
}

let rounds: Promise<void> | undefined
let outdated = false

async function sendUntilNewest(): Promise<void> {
  try {
    while (outdated) {
      outdated = false
      await sendToAll()
    }
  } finally {
    rounds = undefined
  }
}

/** Tells everybody where the user is, or that he doesn't share it any more. One round at a time, the newest wins. */
function broadcastGeoPosition(): Promise<void> {
  outdated = true
  return (rounds ??= sendUntilNewest())
}

/** Whom the user denies his place from now on would see the last one for a while. */
async function changeAudience(before: Audience): Promise<void> {
  await rounds // whatever is being encrypted isn't sent any more
  if (!isSharing()) return // everybody is told
  const { sameConnection } = captureSession()
  const others = new Set(recipientsOf(usePlaceChoice.getState()).map(({ jid }) => jid))
  const leaving = recipientsOf(before).filter(({ jid }) => !others.has(jid))
  await sendLive(leaving, hiddenElement, sameConnection)
  void broadcastGeoPosition()
}

function takeFix(fix: Fix): void {
  const moved = !lastFix || Math.hypot(fix.lat - lastFix.lat, fix.lon - lastFix.lon) > MOVED
  lastFix = fix
  updateOwnDomvaraPin(fix)
  useGeoShareStatus.setState({ fix: true, error: null })
  if (moved || Date.now() - lastBroadcast > BROADCAST_EVERY_MS) void broadcastGeoPosition()
}

/** Another own device hides the user, or answers that it has. */
export function takeHiding(device: string, time: number): void {
  forgetOwnSharer(device)
  obeyHiding(time)
}

/**
 * Asked before each round: this device may have been away when the user hid himself, and on a connection that is dead
 * without a word the positions would wait and arrive long after. Without an answer nobody learns where he is.
 */
async function mayStillShow(client: XmppClient, sameConnection: SameConnection): Promise<boolean> {
  try {
    const [hidden] = await Promise.all([readHiding(client), takeFormerNotes()])
    if (sameConnection()) obeyHiding(hidden)
    if (sameConnection() && isSharing() && isRosterLoaded()) tickContacts() // versions before had no ticks
    return sameConnection() && isSharing()
  } catch {
    return false
  }
}

/** When the user hid himself last, if he still is hidden here. */
function hiddenSince(): number {
  const { geoShare, at } = usePlaceChoice.getState()
  return geoShare ? 0 : at
}

/** For the own devices that are away. What was decided offline is noted with the next connection. */
async function noteForAbsent(): Promise<void> {
  const { client } = captureSession()
  const at = hiddenSince() || usePlaceChoice.getState().hiddenAt
  if (!client || !at || useSession.getState().conn !== 'online') return
  try {
    await noteHiding(client, at)
  } catch (error) {
    log.info('ui', 'hiding not noted for other own devices', { error })
  }
}

/** An older device that was away when the user hid himself goes on where it was. */
export function remindOwnDevices(): void {
  if (hiddenSince()) void hideOnOwnDevices(hiddenSince())
}

function stopHere(): void {
  if (!stopWatching) return
  stopWatching()
  stopWatching = lastFix = undefined
  stopDomvaraPosition(ownJid())
  useGeoShareStatus.setState(NOTHING_SHARED)
}

/**
 * Also where only another device shows him: it may be away and can't tell his people. The word to the own devices comes
 * last, since they take the copies of the others for positions.
 */
async function hideEverywhere(): Promise<void> {
  const { at } = usePlaceChoice.getState()
  void noteForAbsent()
  stopHere()
  await broadcastGeoPosition()
  await hideOnOwnDevices(at)
}

async function leaveMaps(): Promise<void> {
  if (!stopWatching) return
  const wasSeen = lastFix !== undefined
  stopHere()
  await broadcastGeoPosition()
  if (wasSeen) await tellOwnDevicesOfEnd() // else they would go on naming this one
}

function showHere(): void {
  stopWatching ??= watchFixes({
    maximumAge: MAX_FIX_AGE_MS,
    onFix: takeFix,
    onError(error) {
      log.warn('ui', 'geo live', error)
      useGeoShareStatus.setState({ fix: false, error })
    },
  })
}

/** Also for who rests: his device may report nothing new. One whose GPS was switched off doesn't know where he is now. */
function repeatPosition(): void {
  if (!isSharing() || !useGeoShareStatus.getState().fix) return
  updateOwnDomvaraPin(lastFix!)
  void broadcastGeoPosition()
}

function takeLine(): void {
  const isOnline = useSession.getState().conn === 'online'
  followLine(isOnline)
  if (!isOnline) return
  void noteForAbsent()
  takeFormerNotes().catch((error: unknown) => log.info('ui', 'not known yet whom the user hid from before', { error }))
}

function follow(choice: PlaceChoice, before: PlaceChoice): void {
  const isDecision = choice.account === before.account // and not somebody else's, who signed in
  if (isDecision && before.geoShare && !isSame(choice, before)) void changeAudience(before)
  if (choice.geoShare) showHere()
  else if (isDecision && choice.at !== before.at) void hideEverywhere()
  else stopHere()
}

let started = false

/** Follows the user's choice and his connection from now on. The answer ends that; only the first start counts. */
export function startLiveGeoSharing(): () => void {
  if (started) return () => {}
  started = true
  const undo = [
    usePlaceChoice.subscribe(follow),
    useSession.subscribe(({ conn }, before) => {
      if (conn !== before.conn) takeLine()
    }),
    // The choice stays for the next time; only whoever sees the user now must learn that he left.
    signOutSteps.join(() => answerWithin(goodbyeLimit(GOODBYE_MS), leaveMaps, undefined)),
  ]
  const timer = setInterval(repeatPosition, BROADCAST_EVERY_MS)
  takeLine()
  if (usePlaceChoice.getState().geoShare) showHere()
  return () => {
    for (const unsubscribe of undo) unsubscribe()
    clearInterval(timer)
    stopWatching?.()
    stopWatching = undefined
    started = false
  }
}
