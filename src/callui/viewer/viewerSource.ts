import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'

/** The volume of a viewing whose sound the video element doesn't play itself. 1 is the usual level. */
export interface ViewerAudio {
  readVolume: () => number
  readMuted?: () => boolean
  setMuted?: (muted: boolean) => void
  setVolume: (volume: number) => void
  /** From 1 to 3. */
  maxVolume?: number
}

/** What a screen tells the viewer about the video that it shows. Read anew at each use. */
export interface MediaViewerSource {
  title: string
  kind: 'call' | 'camera' | 'screen'
  /** The stream that is shown: another one ends the detached window. */
  identity: unknown
  /** False: it can't be detached now. */
  active?: boolean
  /** Before it is detached or fills the screen. */
  onPresent?: () => void
  viewerAudio?: ViewerAudio
  /** Ends the viewing. */
  close?: () => void
  readConnection?: () => Promise<MediaDiagnosticsSample | null | undefined>
  /** What really plays the sound. */
  readAudioElement?: () => HTMLMediaElement | null | undefined
}

export type ReadVideo = () => HTMLVideoElement | null
export type ReadSource = () => MediaViewerSource

/** Whether the viewing has a volume of its own. */
export const hasOwnSound = ({ viewerAudio, kind }: MediaViewerSource): boolean =>
  viewerAudio !== undefined || kind === 'screen'
