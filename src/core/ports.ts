import { joinList } from '@/core/joinList'
import type {
  BridgeResult,
  DisplayAudioSelection,
  DisplaySource,
  Unsubscribe,
  UpdateState,
} from '@/core/platform/bridgeTypes'

/** A typed slot for a call that must go up to a higher folder. */
export type Port<A extends unknown[], R> = ((...args: A) => R) & {
  /** Plugs the real function in; the answer unplugs it again. */
  connect(real: (...args: A) => R): () => void
}

/** Makes a port that answers neutrally until `shell/wiring.ts` connects it. */
export function port<A extends unknown[], R>(neutral: (...args: A) => R): Port<A, R> {
  let target = neutral
  return Object.assign((...args: A) => target(...args), {
    connect(real: (...args: A) => R) {
      target = real
      return () => {
        if (target === real) target = neutral
      }
    },
  })
}

type Answers = Record<string, (...args: never[]) => unknown>
type PortsOf<T extends Answers> = { [Name in keyof T]: Port<Parameters<T[Name]>, ReturnType<T[Name]>> }

/** Ports that one feature plugs together, by their neutral answers. */
export const ports = <T extends Answers>(neutral: T): PortsOf<T> =>
  Object.fromEntries(Object.entries(neutral).map(([name, answer]) => [name, port(answer)])) as PortsOf<T>

/** Plugs several of them in. */
export function connectPorts<T extends Record<string, { connect(real: never): unknown }>>(
  slots: T,
  real: { [Name in keyof T]?: Parameters<T[Name]['connect']>[0] },
): void {
  for (const [name, call] of Object.entries(real)) slots[name]!.connect(call as never)
}

/** Removes the stored permissions to recover messages; false defers the deletion that asked for it. */
export const forgetMessageRecoveryAuthorization = port(
  (_account: string, _peer: string, _messageIds?: readonly string[]): boolean => true,
)
/** Room messages that waited for a sender's real address may open now. */
export const retryPendingMucDecrypt = port((_room: string): void => {})
export const leaveMuc = port((_room: string, _nick?: string): Promise<void> => Promise.resolve())
export const removeBookmark = port((_room: string): Promise<void> => Promise.resolve())
/** Hear who isn't in the user's roster any more. */
export const formerContactHearers = joinList<(isFormer: (person: string) => boolean) => void>()
export const dropQueuedText = port((_messageId: string): void => {})
/** `isLeft`: the user isn't in that group, so that nothing can leave for it. */
export const dropQueuedChat = port((_peer: string, _isLeft: boolean): void => {})
/** Whether a message will be sent again, although the server may have it from an earlier attempt. */
export const leavesAgain = port((_messageId: string): boolean => false)
/** Whether another tab has the keys: this one can't show what comes encrypted. */
export const areKeysElsewhere = port((): boolean => false)

/** Whether some of what was missed in a chat is still to come: it will stand above what is there already. */
export const isCatchingUp = port((_chat: string): boolean => false)

/** A toast came or went. */
export const toastsChanged = port((): void => {})

/** The network radar: whether it runs, and for which account it reports. */
export const setRadarEnabled = port((_on: boolean): void => {})
export const syncRadarAccount = port((_account: string): void => {})

/** Shrinks the shown one-to-one call to its small view; false when there is none, or it is small already. */
export const minimizeCall = port((): boolean => false)
/** The audio output that call tones may use, but only while it runs. */
export const setToneAudioContext = port((_context: AudioContext): void => {})

/** The Android app's updater, which the bridge offers to the update screens. */
export const getApkUpdateState = port((): UpdateState | Promise<UpdateState> => ({ status: 'none' }))
const noUpdater = (): Promise<BridgeResult> => Promise.resolve({ ok: false })
export const checkApkUpdate = port(noUpdater)
export const downloadApkUpdate = port(noUpdater)
export const installApkUpdate = port(noUpdater)
export const onApkUpdateState = port((_listener: (state: UpdateState) => void): Unsubscribe => () => {})
export const startApkUpdater = port((): void => {})

export interface DisplayCaptureOptions {
  /** The chosen source; without one the system asks the user. */
  sourceId?: string
  /** The device's sound too. */
  audio: boolean
  /** That sound comes from this input. */
  audioInputId?: string
  /** Which programs are heard, where the shell can tell them apart. */
  audioSelection?: DisplayAudioSelection
  /** What this program plays itself must not be in it. */
  requireOwnAudioRestriction?: boolean
  frameRate: number
  /** Of the picture, in pixels; without one the source's own. */
  height?: number
  /** What the system offers to choose from. */
  surface?: 'monitor' | 'window'
  contentHint?: 'motion' | 'detail'
}

export const displayCaptureSupported = port((): boolean => false)
export const startDisplayCapture = port((_options: DisplayCaptureOptions): Promise<MediaStream> =>
  Promise.reject(new Error('screen capture unavailable')),
)
/** Stops a display capture, the shell's part of it too. */
export const stopStreamTracks = port((_stream: MediaStream): void => {})
export const androidScreenCaptureAvailable = port((): boolean => false)
export const androidDisplaySources = port((): Promise<DisplaySource[]> => Promise.resolve([]))
