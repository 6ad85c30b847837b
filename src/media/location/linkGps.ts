import { log } from '@/core/log/logger'
import { geoElement, positionAttributes } from '@/media/location/geoElements'
import { batteryPercent, currentFix, type Fix, watchFixes } from '@/media/location/geolocation'
import {
  changeGeoPin,
  changeGeoSession,
  findGeoPin,
  geoGeneration,
  MY_PIN,
  nextGeoGeneration,
  putGeoPin,
  useGeoSession,
} from '@/media/location/geoSession'
import { continueTrack } from '@/media/location/geoTrail'
import { ownMapName } from '@/media/location/ownMapSign'
import { sendGeoControl } from '@/media/location/sendGeoControl'
import { captureSession } from '@/xmpp/client/captureSession'

/* The user's own GPS on a GPS link. */

const SEND_EVERY_MS = 6000
const MAX_FIX_AGE_MS = 3000

let lastFix: Fix | undefined
let battery: number | undefined
let stopWatching = () => {}

/** Nothing that was begun with this GPS goes on. */
export function endLinkGps(): void {
  nextGeoGeneration()
  stopWatching()
  lastFix = undefined
  battery = undefined
}

function takeFix(fix: Fix): void {
  const link = useGeoSession.getState()
  if (!link?.mySharing) return
  lastFix = fix
  const { heading, accuracy, altitude } = fix
  const name = ownMapName()
  putGeoPin({
    ...MY_PIN,
    ...continueTrack(findGeoPin(MY_PIN), fix, fix),
    name,
    nick: link.myNick || name,
    icon: link.myIcon,
    status: link.myStatus,
    sharing: true,
    heading,
    accuracy,
    altitude,
    battery,
  })
}

/** Only while the user shares it. */
export async function sendMyGeoPosition(): Promise<void> {
  const link = useGeoSession.getState()
  const pin = findGeoPin(MY_PIN)
  if (!link?.mySharing || !pin || !lastFix) return
  const position = geoElement('geo-pos', {
    session: link.session,
    ...positionAttributes(lastFix, link.myIcon, pin.nick),
    alt: lastFix.altitude === undefined ? undefined : Math.round(lastFix.altitude),
    bat: battery,
    st: link.myStatus,
    mx: pin.maxSpeed,
  })
  await sendGeoControl(link.peer, position)
}

async function readBattery(): Promise<void> {
  const started = geoGeneration()
  const charge = await batteryPercent()
  if (geoGeneration() !== started) return
  battery = charge
  changeGeoPin(MY_PIN, { battery })
}

function watch(known: Fix): void {
  stopWatching()
  const stopFixes = watchFixes({
    maximumAge: MAX_FIX_AGE_MS,
    known,
    onFix: takeFix,
    onError(reason) {
      log.warn('ui', 'geo watch', reason)
      lastFix = undefined // it would go out as his place of this moment
    },
  })
  const timer = setInterval(() => {
    void readBattery()
      .then(sendMyGeoPosition)
      .catch(() => {}) // the next one comes soon
  }, SEND_EVERY_MS)
  stopWatching = () => {
    stopWatching = () => {}
    stopFixes?.()
    clearInterval(timer)
  }
}

async function turnOn(): Promise<void> {
  const asked = useGeoSession.getState()
  const started = geoGeneration()
  const { sameAccount } = captureSession()
  const fix = await currentFix()
  const link = useGeoSession.getState()
  const same = geoGeneration() === started && sameAccount() && link?.session === asked?.session
  if (!same || link?.peer !== asked?.peer) throw new Error('Аккаунт или карта сменились – GPS не включён')
  changeGeoSession({ mySharing: true })
  takeFix(fix)
  watch(fix)
  await readBattery()
  await sendMyGeoPosition()
}

async function turnOff(): Promise<void> {
  endLinkGps()
  changeGeoSession({ mySharing: false })
  changeGeoPin(MY_PIN, { sharing: false })
  const link = useGeoSession.getState()
  if (link) await sendGeoControl(link.peer, geoElement('geo-off', { session: link.session }))
}

/** Shows the user to the chat, or no longer. Throws with a text for the user; a failure to send keeps the GPS on. */
export const setMyGeoSharing = (on: boolean): Promise<void> => (on ? turnOn() : turnOff())
