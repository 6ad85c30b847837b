import { signOutSteps } from '@/core/account/accountReset'
import { perAccount } from '@/core/account/perAccount'
import { answerWithin, goodbyeLimit } from '@/core/answerWithin'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { observableStore } from '@/core/observableStore'
import { serverNow } from '@/core/serverTime'
import { isRosterContact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import type { Settings } from '@/core/settings/defaults'
import { useSettings } from '@/core/settings/settingsStore'
import { keepStoredList, readStoredList, writeStoredList } from '@/core/storedList'
import { geoElement, geoMessage, LIVE_SESSION, positionAttributes } from '@/media/location/geoElements'
import { type Fix, watchFixes } from '@/media/location/geolocation'
import { type GeoRecipient, geoRecipients } from '@/media/location/geoRecipients'
import { compareExceptions, readExceptions, useIsUninformed } from '@/media/location/hiddenFrom'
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

export interface GeoShareStatus {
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

/** Whoever decided to be seen, and when; and who decided to be hidden. */
const SHARER_KEY = 'tremzor.geoSharer'
const HIDDEN_KEY = 'tremzor.geoHidden'

const ownJid = () => bareJid(useSession.getState().jid)
const isSharing = () => useSettings.getState().geoShare && lastFix !== undefined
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

type Audience = Pick<Settings, 'geoDeny' | 'geoSeenBy'>
const isSame = (one: Audience, other: Audience) => one.geoDeny === other.geoDeny && one.geoSeenBy === other.geoSeenBy

/** Another own device may have shown the user to any of his contacts. */
const recipientsOf = ({ geoDeny, geoSeenBy }: Audience): GeoRecipient[] => {
  const { contacts } = useSession.getState()
  const seenBy = isSharing() ? geoSeenBy : contacts.map(({ jid }) => bareJid(jid))
  const [own, cabin] = [ownJid(), currentCabin()]
  const cabinReaders = cabin ? roomRecipients.load(own, bareJid(cabin.room)) : []
  return geoRecipients({ own, contacts, seenBy, denied: geoDeny, cabin, cabinReaders })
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
  const audience = useSettings.getState()
  const sameAudience = () => !sharing || isSame(useSettings.getState(), audience)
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

/**
 * Whom the user denies his place from now on would see the last one for a while. Where another own device shows him, it
 * may be away, and this one says it.
 */
async function changeAudience(before: Audience): Promise<void> {
  await rounds // whatever is being encrypted isn't sent any more
  const { sameConnection } = captureSession()
  if (isSharing() || Object.keys(useOwnSharers.getState()).length > 0) {
    const others = new Set(recipientsOf(useSettings.getState()).map(({ jid }) => jid))
    const leaving = recipientsOf(before).filter(({ jid }) => !others.has(jid))
    await sendLive(leaving, hiddenElement, sameConnection)
  }
  if (isSharing()) void broadcastGeoPosition()
}

function takeFix(fix: Fix): void {
  const moved = !lastFix || Math.hypot(fix.lat - lastFix.lat, fix.lon - lastFix.lon) > MOVED
  lastFix = fix
  updateOwnDomvaraPin(fix)
  useGeoShareStatus.setState({ fix: true, error: null })
  if (moved || Date.now() - lastBroadcast > BROADCAST_EVERY_MS) void broadcastGeoPosition()
}

/** When the user decided so himself; 0 for another one's decision, or one of earlier versions. */
function decidedAt(key: string): number {
  const [who, time] = readStoredList(key)
  return (who === ownJid() && Number(time)) || 0
}

const isOwnDecision = () => ownJid() !== '' && readStoredList(SHARER_KEY)[0] === ownJid()
const decideToHide = (time = serverNow()) => keepStoredList(HIDDEN_KEY, [ownJid(), String(time)])

/** The third entry of `SHARER_KEY`; versions before had none, and showed the user to whoever was a contact just then. */
const ASKED = 'asked'
const CHOSEN = 'chosen'

function beginSharing(): void {
  const { geoSeenBy, patch } = useSettings.getState()
  if (!isOwnDecision() && geoSeenBy.length > 0) patch({ geoSeenBy: [] })
  writeStoredList(SHARER_KEY, [ownJid(), String(serverNow()), ASKED])
}

/** Whether the user's choice stands in `geoSeenBy`, and not all contacts that he doesn't hide from will see him. */
export const isAudienceChosen = (): boolean =>
  useIsUninformed.getState().yes || (useSettings.getState().geoShare && readStoredList(SHARER_KEY)[2] === CHOSEN)

/** The round that is about to begin tells them. */
let isChoosing = false

/**
 * His contacts of this moment see the user; later ones once he has said so, since anybody with his password can add some.
 * Where he may be hidden from some of them on other devices, each waits for his word.
 */
function chooseAudience(): void {
  const [who = '', time = '', stage] = readStoredList(SHARER_KEY)
  if (stage === CHOSEN || !isRosterLoaded() || (stage === ASKED && useIsUninformed.getState().yes)) return
  const { geoDeny, patch } = useSettings.getState()
  const denied = new Set(geoDeny.map(bareJid))
  const people = useSession.getState().contacts.filter(isRosterContact)
  writeStoredList(SHARER_KEY, [who, time, CHOSEN])
  isChoosing = true
  patch({ geoSeenBy: people.map(({ jid }) => bareJid(jid)).filter((jid) => !denied.has(jid)) })
  isChoosing = false
}

/** The user hid himself on another own device. Whoever decided here later to be seen still is. */
function obeyHiding(time: number): void {
  if (!useSettings.getState().geoShare || time <= decidedAt(SHARER_KEY)) return
  decideToHide(time)
  useSettings.getState().patch({ geoShare: false })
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
    const [hidden] = await Promise.all([readHiding(client), readExceptions(client, sameConnection)])
    if (sameConnection()) obeyHiding(hidden)
    if (sameConnection() && isSharing()) chooseAudience()
    return sameConnection() && isSharing()
  } catch {
    return false
  }
}

/** For the own devices that are away. What was decided offline is noted with the next connection. */
async function noteForAbsent(): Promise<void> {
  const { client } = captureSession()
  const hidden = decidedAt(HIDDEN_KEY)
  if (!client || !hidden || useSession.getState().conn !== 'online') return
  try {
    await noteHiding(client, hidden)
  } catch (error) {
    log.info('ui', 'hiding not noted for other own devices', { error })
  }
}

/** Where only other devices of the user show him. One that is away can't tell his people, so this one does. */
export function hideElsewhere(): void {
  decideToHide()
  void noteForAbsent()
  void broadcastGeoPosition().then(remindOwnDevices) // its word comes last: they would take the copies for positions
}

/** An older device that was away when the user hid himself goes on where it was. */
export function remindOwnDevices(): void {
  const hidden = decidedAt(HIDDEN_KEY)
  if (hidden && !useSettings.getState().geoShare) void hideOnOwnDevices(hidden)
}

/** Their answers come after the last position of each, and so does this one's. */
async function hideAndTell(): Promise<void> {
  if (decidedAt(HIDDEN_KEY) <= decidedAt(SHARER_KEY)) decideToHide()
  const hidden = decidedAt(HIDDEN_KEY)
  void noteForAbsent()
  await hideFromAll()
  await hideOnOwnDevices(hidden)
}

/** The setting stays with the device, but the next person there hasn't decided to be seen. */
function keepToWhoDecided(): void {
  const own = ownJid()
  if (!own || !useSettings.getState().geoShare) return
  const [sharer] = readStoredList(SHARER_KEY)
  if (!sharer) writeStoredList(SHARER_KEY, [own])
  else if (sharer !== own) useSettings.getState().patch({ geoShare: false })
}

function applyGeoShareSetting(): void {
  if (useSettings.getState().geoShare && useSession.getState().jid) {
    stopWatching ??= watchFixes({
      maximumAge: MAX_FIX_AGE_MS,
      onFix: takeFix,
      onError(error) {
        log.warn('ui', 'geo live', error)
        useGeoShareStatus.setState({ fix: false, error })
      },
    })
    return
  }
  void hideFromAll()
}

async function hideFromAll(): Promise<void> {
  if (!stopWatching && !lastFix) return
  stopWatching?.()
  stopWatching = lastFix = undefined
  stopDomvaraPosition(ownJid())
  useGeoShareStatus.setState(NOTHING_SHARED)
  await broadcastGeoPosition()
}

async function leaveMaps(): Promise<void> {
  const wasSeen = lastFix !== undefined
  await hideFromAll()
  if (wasSeen) await tellOwnDevicesOfEnd() // else they would go on naming this one
}

/** Also for who rests: his device may report nothing new, and the others forget him after a while. */
function repeatPosition(): void {
  if (!isSharing()) return
  updateOwnDomvaraPin(lastFix!)
  void broadcastGeoPosition()
}

function takeLine(): void {
  followLine(useSession.getState().conn === 'online')
  void noteForAbsent()
  void compareExceptions()
}

let started = false

/** Follows the setting and the account from now on. The answer ends that; only the first start counts. */
export function startLiveGeoSharing(): () => void {
  if (started) return () => {}
  started = true
  const undo = [
    useSettings.subscribe((settings, before) => {
      const { geoShare } = settings
      if (!isSame(settings, before) && !isChoosing) void changeAudience(before)
      if (geoShare === before.geoShare) return
      if (geoShare && ownJid()) beginSharing()
      if (!geoShare && isOwnDecision()) void hideAndTell()
      else applyGeoShareSetting()
    }),
    useSession.subscribe(({ jid, conn }, before) => {
      if (conn !== before.conn) takeLine()
      if (jid === before.jid) return
      keepToWhoDecided()
      applyGeoShareSetting()
    }),
  ]
  // The setting stays for the next time; only whoever sees the user now must learn that he left.
  undo.push(signOutSteps.join(() => answerWithin(goodbyeLimit(GOODBYE_MS), leaveMaps, undefined)))
  takeLine()
  keepToWhoDecided()
  const timer = setInterval(repeatPosition, BROADCAST_EVERY_MS)
  applyGeoShareSetting()
  return () => {
    for (const unsubscribe of undo) unsubscribe()
    clearInterval(timer)
    stopWatching?.()
    stopWatching = undefined
    started = false
  }
}
