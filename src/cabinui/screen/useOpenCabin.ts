import { useSyncExternalStore } from 'react'
import { cabinRoomPeople, cabinScreenState, onCabinScreenState, tresicNicks } from '@/cabinmedia/state/cabinMediaState'
import { isTresicSource, onTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { isSpaceHeadUnlocked, onSpaceHeadChange } from '@/cabins/head/masterPassword'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { cabinModerationState, onCabinModerationChange } from '@/cabins/moderation/moderationState'
import { onTresicStatus, tresicStatus } from '@/cabins/tresicStatus'
import { useTresicSnapshot } from '@/cabinui/useTresicSnapshot'
import { bareJid } from '@/core/jid'
import { isMobileShell } from '@/core/platform/detect'
import { onResize } from '@/core/platform/useMobileShell'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'

const COMPACT_PX = 1000

const isCompact = () => isMobileShell() || innerWidth <= COMPACT_PX

/** On phones, and wherever people and chat don't fit beside each other. */
const useCompactLayout = () => useSyncExternalStore(onResize, isCompact)

const hasComputerSound = () => tresicStatus().sending || tresicStatus().hearing

/** Everything that the screen of the open cabin tells. */
export function useOpenCabin() {
  const { current, rows, voice, groupRevision } = useCabinSnapshot()
  const music = useTresicSnapshot()
  const media = useSyncExternalStore(onCabinScreenState, cabinScreenState)
  const moderation = useSyncExternalStore(onCabinModerationChange, cabinModerationState)
  const computerSound = useSyncExternalStore(onTresicStatus, hasComputerSound)
  const sendsSound = useSyncExternalStore(onTresicSource, isTresicSource)
  const isHead = useSyncExternalStore(onSpaceHeadChange, isSpaceHeadUnlocked)
  const account = useSession(({ jid }) => bareJid(jid))
  const room = current ?? ''
  const cabin = useSession(({ contacts }) => contactByJid(contacts, room))
  const compact = useCompactLayout()

  const row = rows.find(({ jid }) => jid === room)
  const { people, sharers } = cabinRoomPeople(room)
  const playsQueue = music.nowPlaying !== null && music.state?.paused !== true && (music.musicRoom ?? room) === room
  return {
    room,
    name: row?.name ?? music.roomName,
    mine: row?.mine === true,
    isCircle: isCircleCabin(room),
    groupRevision,
    account,
    cabin,
    voice,
    music,
    media,
    /** Of this cabin. */
    people,
    /** The others who show their screens. */
    sharers: sharers.filter((nick) => nick !== cabin?.mucNick),
    moderation: moderation.room === room ? moderation : null,
    isHead,
    affiliation: myMucAffiliation(room),
    /** From the cabin's queue, and not only heard of. */
    playsQueue,
    /** Also from somebody's computer, whether or not his presence says so yet. */
    musicLive: playsQueue || sendsSound || computerSound || tresicNicks(room).length > 0,
    compact,
  }
}

export type OpenCabin = ReturnType<typeof useOpenCabin>
