import { port } from '@/core/ports'
import type { PointerMark } from '@/domvara/state/records'
import { NOT_ACTIVE, type ShuttleResult } from '@/domvara/state/shuttleResult'

/*
 * What a host of the household's rooms would plug: other windows, storage, a server and the devices. Nobody does, so
 * the rooms sleep.
 */

const asleep = <A extends unknown[]>() => port((..._args: A): Promise<ShuttleResult> => Promise.resolve(NOT_ACTIVE))
const silence = <A extends unknown[]>() => port((..._args: A): void => {})

export const joinChannel = asleep<[channelId: string, password?: string]>()
/**
 * Opens the camera: that of the settings, or the one on that side. Whatever opens after the user left the channel is to
 * be closed at once.
 */
export const startCamera = asleep<[facing?: 'user' | 'environment']>()
/** Without options: 720p at 30 pictures a second, for motion, without sound. */
export const shareShuttleScreen = asleep<[options?: ShareOptions]>()
/** Without a text it copies the invitation into the household. */
export const copyShuttleText = asleep<[text?: string]>()
/** The separate program for texts and calls between two. */
export const openDomvaraClient = asleep<[]>()
export const openProposal = asleep<[url: string]>()
/** Opens the microphone into `held`. */
export const openMicrophone = asleep<[]>()

/** Whether all that must last is on the device. */
export const saveShuttle = port((): Promise<boolean> => Promise.resolve(false))

export const announcePresence = silence<[]>()
export const announceLobby = silence<[]>()
export const announceQueue = silence<[]>()
export const sendInvitation =
  silence<[peerId: string, invitation: { channelId: string; channel: string; from: string }]>()
export const sendModeration = silence<[peerId: string, request: { kind?: string; channelId: string | null }]>()
export const sendPointerMark = silence<[mark: Pick<PointerMark, 'owner' | 'x' | 'y'>]>()
export const sendProposal = silence<[url: string, from: string]>()
export const sendQuizPress = silence<[roundId: string]>()
export const sendQuizResult = silence<[roundId: string, winner: string | null]>()
/** One exchange of times with the DJ's window; its answer sets `clock`. */
export const exchangeTimes = silence<[]>()

interface ShareOptions {
  resolution?: '720p' | '1080p' | 'source'
  frameRate?: number
  contentHint?: 'motion' | 'detail'
  audio?: boolean
  sourceId?: string
}
