/** What a session gives its remote desktop. */
export interface DeskStartRequest {
  /** Signals of another session are ignored. */
  sid: string
  peerKind: string
  /** This side sent the request. */
  caller: boolean
  /** Host: shows its first monitor and switches control on by itself. */
  auto: boolean
  trusted?: TrustedDeskContext
}

export interface TrustedDeskContext {
  mode: 'view' | 'control'
  /** On the host, from the grant: the only monitor to show, and until when. */
  sourceId?: string
  displayId?: string
  expiresAt?: number
  /** Whether grant, pair and permission still hold. */
  authorized: () => boolean
}

export type DeskSignalAction = 'offer' | 'answer' | 'ice'

/** Starts the one transport of the program, in the place of any earlier one. */
export async function startDeskTransport(_request: DeskStartRequest): Promise<void> {}

export function stopDeskTransport(): void {}

/** Applies a packet of the other side. Never rejects. */
export async function applyDeskSignal(_packet: {
  action: DeskSignalAction
  sid: string
  body: string
}): Promise<void> {}

/** Looks for another way to the other side; false when that isn't up to this side, or failed. */
export const restartDeskIce = (): Promise<boolean> => Promise.resolve(false)

export const hasDeskTransport = (): boolean => false

/** Whether a transport runs in which this side makes the offers. */
export const isDeskOfferer = (): boolean => false

/** Who carries this side's signals; false: not sent. */
export function setDeskSignalSender(_send: (action: DeskSignalAction, body: string) => boolean): void {}

/** Who hears that the connection is lost and that it is back. */
export function setDeskLinkHook(_hook: (event: 'down' | 'up') => void): void {}

/** Where the picture is shown. */
export function attachDeskVideo(_video: HTMLVideoElement | null): void {}
