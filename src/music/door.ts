import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import { type MusicRoomSnapshot, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { NS } from '@/core/namespaces'
import { loadPart } from '@/core/partMissing'
import type { CurrentCabin } from '@/media/ports'
import type { MusicEngine } from '@/music/engine'
import type { Element } from '@/xmpp/client/createXmppClient'

let loaded: MusicEngine | undefined
let loading: Promise<MusicEngine> | undefined

/** The cabin session and its music, which come with the first cabin. */
export function loadMusicEngine(): Promise<MusicEngine> {
  loading ??= loadPart(Promise.all([import('@/music/engine'), loadRoomCalls()])).then(
    ([{ engine }]) => (loaded = engine),
  )
  loading.catch(() => (loading = undefined)) // the server connection was gone: the next one tries again
  return loading
}

/** Nothing is open before it is there. */
export const musicEngine = (): MusicEngine | undefined => loaded

export const cabinSnapshot = (): MusicRoomSnapshot => loaded?.snapshot() ?? NO_CABIN

export function currentCabin(): CurrentCabin | null {
  const { room, members } = cabinSnapshot()
  return room ? { room, members } : null
}

/** Every message of the program passes here. */
export function takeMusicMessage(message: Element): boolean {
  if (!message.getChild('music', NS.MUSIC)) return false
  return loaded?.takeMusic(message) ?? true // without a cabin nobody listens
}
