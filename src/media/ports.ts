import type { ReactNode } from 'react'
import { port } from '@/core/ports'

/* Places for what higher folders bring to attachments. `shell/wiring.ts` connects them before anything is drawn. */

interface DeveloperReport {
  kind: 'media' | 'omemo' | 'call' | 'video-call'
  title: string
  /** Read at the press: a report may grow while it shows. */
  getText: () => string
  extra?: Record<string, string>
  /** The program's log goes along. */
  withAppLog?: boolean
}

/** The button that sends a report to the developers. */
export const SendToDevelopersButton = port((_report: DeveloperReport): ReactNode => null)

/** Leads an element's sound to the chosen output device. */
export const applyAudioOutput = port((_element: HTMLMediaElement): void => {})

/** The cabin that the user is in, and who is there. */
export interface CurrentCabin {
  room: string
  /** `jid`: the real bare one, where the room reveals it. */
  members: readonly { nick: string; jid?: string; isMe: boolean }[]
}
export const currentCabin = port((): CurrentCabin | null => null)

/** The servers that help two devices to reach each other directly. Without any, only one network leads there. */
export const transferIceServers = port((): Promise<RTCIceServer[]> => Promise.resolve([]))

/** Asks an Android phone for its camera and microphone; true when both are granted, and everywhere else. */
export const ensureAndroidCamPermission = port((): Promise<boolean> => Promise.resolve(true))
/** Android stops other apps' music when a microphone opens; this lets it play on. */
export const keepMusicPlaying = port((): Promise<void> => Promise.resolve())
