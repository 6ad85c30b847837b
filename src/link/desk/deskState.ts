import { observableStore } from '@/core/observableStore'
import type { DeskRole } from '@/link/desk/deskRole'

/** One screen as the other side may know it. */
export interface DeskMonitor {
  /** A screen source id, "screen:…". */
  id: string
  name: string
}

/** One screen of this computer. */
export interface LinkMonitor extends DeskMonitor {
  /** In the shell's desktop pixels, negative left of the main screen; null when the shell doesn't know them. */
  bounds: { x: number; y: number; width: number; height: number } | null
  /** The shell's own id of the display. */
  displayId: string
}

export type DeskQuality = 'auto' | 'sharp' | 'fast'

export interface DeskChatLine {
  from: 'me' | 'peer'
  text: string
  at: number
}

/** What screens show of the running remote desktop. A new object at each change. */
export interface DeskState {
  /** Empty while no session runs. */
  role: DeskRole | ''
  /** What a trusted session allows; absent in an ordinary one. */
  trusted?: 'view' | 'control'
  /** The channel is open. */
  open: boolean
  /** Host: a monitor is shown. Viewer: the host said so. */
  sharing: boolean
  /** One was shown in this session: from then on the viewer may ask for others. */
  hasShown: boolean
  /** Host: control is on. */
  armed: boolean
  /** Viewer: the host said that control is on. */
  peerArmed: boolean
  monitors: readonly DeskMonitor[]
  /** The id of the monitor shown. */
  watching: string
  /** Host: the id of the monitor that the viewer asks for. */
  wanted: string
  /** The status lines of the session, of files and of the clipboard. */
  note: string
  fileNote: string
  clipNote: string
  quality: DeskQuality
  /** The last lines. */
  chat: readonly DeskChatLine[]
  /** How many lines have come and gone in this session: `chat` drops its oldest. */
  chatCount: number
  /** The own microphone is heard over there. */
  micOn: boolean
  /** The peer's voice is silent here. */
  audioMuted: boolean
  /** The peer said that its microphone is on. */
  peerVoice: boolean
  /** The connection can carry voices. */
  voiceReady: boolean
}

const NO_DESK: DeskState = {
  role: '',
  open: false,
  sharing: false,
  hasShown: false,
  armed: false,
  peerArmed: false,
  monitors: [],
  watching: '',
  wanted: '',
  note: '',
  fileNote: '',
  clipNote: '',
  quality: 'auto',
  chat: [],
  chatCount: 0,
  micOn: false,
  audioMuted: true,
  peerVoice: false,
  voiceReady: false,
}

/** For screens. */
export const useDeskState = observableStore<DeskState>(() => NO_DESK)

export const getDeskState = useDeskState.getState

export const patchDeskState = (fields: Partial<DeskState>): void => useDeskState.setState(fields)

/** Begins anew, for the next session or for none. */
export const resetDeskState = (fields: Partial<DeskState> = {}): void =>
  useDeskState.setState({ ...NO_DESK, ...fields }, true)
