import { MUJI_NS } from '@/cabinmedia/presence/cabinElement'
import { readScreenRef } from '@/cabinmedia/screen/screenRef'
import type { RoomScreenManager } from '@/cabinmedia/screen/roomScreenManager'
import { setCabinScreenRoom } from '@/cabinmedia/state/cabinMediaState'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { NS } from '@/core/namespaces'
import { loadPart } from '@/core/partMissing'
import { signal } from '@/core/signal'
import type { Element } from '@/xmpp/client/createXmppClient'

let loaded: RoomCallManager | undefined
let loading: Promise<RoomCallManager> | undefined
const voiceListeners = signal()

/** The voices of rooms, which the first load leaves out. */
export function loadRoomCalls(): Promise<RoomCallManager> {
  loading ??= loadPart(import('@/cabinmedia/voice/roomCallManager')).then(({ roomCallManager }) => {
    roomCallManager.on(() => {
      voiceListeners.tell()
    })
    return (loaded = roomCallManager)
  })
  loading.catch(() => (loading = undefined)) // the server connection was gone: the next one tries again
  return loading
}

/** Whoever isn't in a room's voice ignores its offers, so that they don't ring as calls. */
export function takeMeshIq(iq: Element): boolean {
  if (loaded) return loaded.handleIq(iq)
  const jingle = iq.getChild('jingle', NS.JINGLE)
  const muji = jingle?.getChild('muji', MUJI_NS) ?? iq.getChild('muji', MUJI_NS)
  return jingle?.attrs.action === 'session-initiate' && Boolean(muji?.attrs.room)
}

export async function leaveWithCabin(): Promise<void> {
  await loaded?.leaveWithCabin()
}
export const leaveForPersonalCall = async (): Promise<void> => loaded?.leaveForPersonalCall()

/** Whether the user is in the voice of a room, or on his way into it. */
export const isInRoomVoice = (): boolean => Boolean(loaded?.currentRoom ?? loaded?.joiningRoom)

/** Whether the people there hear the user. */
export const isRoomMicOn = (): boolean => loaded?.isMicOn ?? false
export const isRoomCameraOn = (): boolean => loaded?.isCameraOn() ?? false
/** The room in whose voice the user is. */
export const voiceRoom = (): string | null => loaded?.currentRoom ?? null

/** Calls back at each step of a room's voice. The answer ends that. */
export const onRoomVoiceChange = voiceListeners.subscribe

let screens: RoomScreenManager | undefined
let loadingScreens: Promise<RoomScreenManager> | undefined

export function loadRoomScreens(): Promise<RoomScreenManager> {
  loadingScreens ??= loadPart(import('@/cabinmedia/screen/roomScreenManager')).then(
    ({ roomScreenManager }) => (screens = roomScreenManager),
  )
  loadingScreens.catch(() => (loadingScreens = undefined))
  return loadingScreens
}

/** Whoever asks for a screen gets his answer, also when there is none. */
export function takeScreenIq(iq: Element): boolean {
  if (screens) return screens.handleIq(iq)
  const jingle = iq.getChild('jingle', NS.JINGLE)
  if (jingle?.attrs.action !== 'session-initiate' || !readScreenRef(jingle)) return false
  void loadRoomScreens()
    .then((manager) => manager.handleIq(iq))
    .catch(() => {}) // he asks again
  return true
}

/** What the user watches goes on. */
export const stopOwnScreen = async (): Promise<void> => screens?.stopSharing()
export const stopRoomScreens = async (): Promise<void> => (screens ? screens.stopAll() : setCabinScreenRoom(null))
