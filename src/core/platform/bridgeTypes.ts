import type { Bytes } from '@/core/bytes'
import type { ChatMessage } from '@/core/session/chatMessage'

/** What every shell call answers: it never raises into its caller. */
export interface BridgeResult {
  ok: boolean
  error?: string
}

/** Only GET requests are made. */
export interface FetchRequest {
  url: string
  responseType?: 'arrayBuffer' | 'text' | 'json'
}

export interface FetchResult {
  ok: boolean
  /** HTTP status, when a response arrived. */
  status?: number
  /** The body, by the asked response type: that of an array buffer is base64 from a shell, bytes from the page. */
  base64?: string
  bytes?: Bytes
  text?: string
  json?: unknown
  contentType?: string
  error?: string
}

/** The stored key state of one account: plain data whose contents belong to the crypto worker. */
export type StoredSnapshot = Record<string, unknown>

export interface SavedAccountRecord {
  user: string
  domain: string
  /** Only while it is to be remembered. */
  password?: string
  rememberPassword: boolean
  autoLogin: boolean
}

/** A screen or window that can be shown. */
export interface DisplaySource {
  id: string
  name: string
  kind?: 'screen' | 'window'
  /** The address of a small picture of it. */
  thumbnail?: string
  /** The address of its program's icon. */
  appIcon?: string | null
}

/** Everything but this program, or up to four programs. */
export type DisplayAudioSelection = { mode: 'system' } | { mode: 'apps'; appTokens: string[] }

/** The programs whose sound the shell can capture by itself. */
export interface DisplayAudioApps {
  supported: boolean
  apps: { token: string; label: string }[]
}

/** Why the shell's capture of sound didn't start, or what it captures: "system" is everything. */
interface DisplayAudioStart {
  ok: boolean
  reason?: string
  route?: string
}

/** 48,000 frames a second, each of two 16-bit samples. */
interface DisplayAudioChunk {
  id: string
  /** Which of four sources it belongs to; 0 without it. */
  channel?: number
  pcm: ArrayBuffer | ArrayBufferView
}

/** A monitor of this computer; the bounds are in pixels of its whole desktop and may be negative. */
export interface LinkScreen {
  /** "screen:" and the shell's own id. */
  id: string
  name: string
  bounds?: { x: number; y: number; width: number; height: number }
  displayId?: string
}

/** What somebody else does at this computer. Points are pixels of its whole desktop. */
export type LinkInput =
  | { op: 'move'; x: number; y: number; b: 0 }
  /** 1 and 2: the left button goes down, up; 3 and 4 the right one, 5 and 6 the middle one. */
  | { op: 'click'; x: number; y: number; b: number }
  | { op: 'wheel'; x: number; y: number; dx: number; dy: number }
  /** `vk`: the system's number of the key. */
  | { op: 'key'; vk: number; down: boolean }
  | { op: 'text'; text: string }

/** The shell itself keeps somebody who entered by a grant within it. */
interface TrustedControl {
  expiresAt: number
  sourceId: string
  displayId: string
}

/** What the command that starts a service said. */
interface TunnelStart {
  text: string
  error: string
  code: number | null
}

interface DesktopCompanion {
  enabled: boolean
  corner: 'left' | 'right'
  reducedMotion: boolean
  busy: boolean
  colors: { primary: string; secondary: string }
}

export interface SaveFileRequest {
  dataBase64: string
  fileName: string
  mime?: string
}

export interface SavedFile extends BridgeResult {
  path?: string
  bytes?: number
  /** The user closed the dialog. The page's own saving says so with the error "canceled". */
  canceled?: boolean
  /** The file went to the browser's downloads, which may still refuse it. */
  browserHandoff?: boolean
}

/** A file that a shell is ready to write. */
export interface OpenedFileStream extends BridgeResult {
  streamId?: string
  path?: string
}

export interface FinishedFileStream extends BridgeResult {
  path?: string
  /** What the file holds. */
  bytes?: number
}

/** Where an update of the program stands. */
export interface UpdateState {
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'none' | 'error'
  version?: string
  notes?: string
  percent?: number
  /** KiB a second. */
  speed?: number
  message?: string
}

export type Unsubscribe = () => void

/** One failure of the shell's file tool. */
export interface FileToolFailure {
  at: number
  operation: string
  code: string
}

interface FileTool {
  journal?: () => Promise<FileToolFailure[]>
}

/**
 * The object through which every shell serves the program, `window.tremzorchat`. The desktop shell brings its own;
 * elsewhere the program installs one. All members are optional: a missing one is a shell without that service.
 */
export interface PlatformBridge {
  platform?: string
  version?: string
  logWrite?(line: string): unknown
  logOpenFolder?(): void | Promise<void>
  notifyShow?(notification: { title: string; body: string; peerJid?: string }): Promise<{ ok: boolean }>
  windowFocus?(): unknown
  /** Gives the window the keyboard focus, which a press into a text field doesn't always bring. */
  windowFocusInput?(): unknown
  windowFlash?(on: boolean): unknown
  windowIsFocused?(): boolean | Promise<boolean>
  setOpenAtLogin?(on: boolean): unknown
  setCloseToTray?(on: boolean): Promise<{ ok: boolean; closeToTray: boolean }>
  takeInstallerPrefs?(): Promise<Record<string, unknown> | null>
  profileLoad?(): Promise<{ path?: string; account?: unknown; settings?: unknown }>
  profileSaveSettings?(settings: Record<string, unknown>): Promise<unknown>
  profileSaveAccount?(account: SavedAccountRecord): Promise<unknown>
  profileClearAccount?(): Promise<unknown>
  profileOpenFolder?(): unknown
  historyGetAll?(account: string): Promise<BridgeResult & { chats?: Record<string, ChatMessage[]> }>
  historyPut?(account: string, chatKey: string, messages: ChatMessage[]): Promise<BridgeResult>
  historyDelete?(account: string, chatKey: string): Promise<BridgeResult>
  omemoLoad?(account: string): Promise<BridgeResult & { snapshot?: StoredSnapshot | null; path?: string }>
  omemoSave?(account: string, snapshot: StoredSnapshot): Promise<BridgeResult & { path?: string; bytes?: number }>
  /** What was saved for this pair of bare JIDs. */
  avatarCacheLoad?(owner: string, contact: string): unknown
  avatarCacheSave?(owner: string, contact: string, record: { id: string; dataUrl: string | null }): unknown
  saveFile?(file: SaveFileRequest): Promise<SavedFile>
  /** The page's own saving, which needs no text made of the file. Shells don't have it. */
  saveBlob?(file: Blob, fileName: string): Promise<SavedFile>
  /** The next four write one large file piece by piece, where the user wants it. */
  p2pFileOpen?(file: { fileName: string; size: number }): Promise<OpenedFileStream & { canceled?: boolean }>
  p2pFileWrite?(streamId: string, bytes: Bytes): Promise<BridgeResult>
  p2pFileFinish?(streamId: string, expectedBytes: number): Promise<FinishedFileStream>
  p2pFileAbort?(streamId: string): Promise<unknown>
  netFetch?(request: FetchRequest): Promise<FetchResult>
  linkReferenceTime?(): Promise<number | null>
  /** Encrypts this computer's password for the account; empty when it can't. */
  linkSealPassword?(owner: string, password: string): Promise<string>
  linkOpenPassword?(owner: string, sealed: string): Promise<string>
  linkScreens?(): Promise<LinkScreen[]>
  /** The monitor that the next inputs go to. */
  linkUseScreen?(sourceId: string): Promise<unknown>
  linkInput?(input: LinkInput): unknown
  /** Lets inputs through, or stops them. Only "true" means that they pass. */
  linkArm?(on: boolean, trusted?: TrustedControl): Promise<boolean>
  /** What the system tells of SSH and Tailscale; outside input. */
  linkTunnels?(): Promise<unknown>
  linkTunnelStart?(service: 'ssh' | 'tailscale'): Promise<TunnelStart>
  /** Opens a login page; false when it didn't. */
  linkTunnelOpen?(url: string): Promise<boolean>
  onWindowMode?(listener: (mode: string) => void): Unsubscribe
  windowIsMaximized?(): boolean | Promise<boolean>
  onWindowMaximized?(listener: (maximized: boolean) => void): Unsubscribe
  windowMinimize?(): unknown
  windowToggleMaximize?(): unknown
  /** Hides the window; the program goes on in the tray. */
  windowClose?(): unknown
  /** How the frameless window's own title bar looks. */
  windowTitleBar?(mode: 'login' | 'space'): unknown
  /** The computer woke up. */
  onOsResume?(listener: () => void): Unsubscribe
  onNotifyClick?(listener: (click: { peerJid?: string }) => void): Unsubscribe
  /** The shell waits for the answer before it ends the program. */
  onAppFlush?(save: () => Promise<void>): void
  bay?: FileTool
  listDisplaySources?(): Promise<DisplaySource[]>
  /** Sets a source and its sound aside: the next display capture returns it. False: it is gone. */
  prepareDisplayCapture?(source: {
    sourceId: string
    audio: boolean
    requireOwnAudioRestriction?: boolean
    audioSelection?: DisplayAudioSelection
    /** Only if the source is this monitor: a grant names it. */
    trustedDisplayId?: string
  }): Promise<boolean | undefined>
  listDisplayAudioApps?(): Promise<DisplayAudioApps>
  /** Whether the shell can capture the sound without this program's, or only all of it. */
  displayAudioCapabilities?(): Promise<{ isolated: boolean; system: boolean }>
  /** What older shells say of `isolated`. */
  displayAudioSupported?(): Promise<boolean>
  displayAudioStart?(capture: { id: string; sourceId: string }): Promise<DisplayAudioStart>
  displayAudioStop?(id: string): Promise<unknown>
  onDisplayAudioPcm?(listener: (chunk: DisplayAudioChunk) => void): Unsubscribe
  onDisplayAudioEnd?(listener: (end: { id: string }) => void): Unsubscribe
  /** Captures the sound of one program, as `token` of `listDisplayAudioApps` names it. */
  appSoundStart?(capture: { id: string; token: string }): Promise<{ ok: boolean; reason?: string }>
  appSoundStop?(id: string): Promise<unknown>
  onAppSoundPcm?(listener: (chunk: Omit<DisplayAudioChunk, 'channel'>) => void): Unsubscribe
  onAppSoundEnd?(listener: (end: { id: string }) => void): Unsubscribe
  /** A capture runs until the token that this answers is released. */
  treDesktopHoldCapture?(): Promise<unknown>
  treDesktopReleaseCapture?(token: unknown): Promise<unknown>
  /** The assistant's figure on the desktop, outside of the window. */
  treDesktopSet?(companion: DesktopCompanion): unknown
  onTreDesktopOpen?(listener: () => void): Unsubscribe
  onTreDesktopEnabled?(listener: (enabled: boolean) => void): Unsubscribe
  /** The microphone must rest: the computer locks or sleeps. */
  onTreVoicePause?(listener: () => void): Unsubscribe
  /** Whether the program has voices to play or to send. */
  setCallMediaActive?(on: boolean): unknown
  clipboardWriteText?(text: string): boolean | Promise<boolean>
  clipboardReadText?(): string | Promise<string>
  /** Where the profile and the log are, each a file. */
  profilePath?(): string | Promise<string>
  logPath?(): string | Promise<string>
  /** The shell's own network radar; its answers are outside input. */
  radarSetEnabled?(on: boolean): unknown
  radarGetStatus?(): Promise<unknown>
  radarProbe?(): Promise<unknown>
  radarSetAccount?(account: string): unknown
  updateGetState?(): UpdateState | null | Promise<UpdateState | null>
  updateCheck?(): Promise<BridgeResult>
  updateDownload?(): Promise<BridgeResult>
  updateInstall?(): Promise<BridgeResult>
  onUpdateState?(listener: (state: UpdateState) => void): Unsubscribe
}

declare global {
  interface Window {
    tremzorchat?: PlatformBridge
  }
}

/** The shell's bridge, if the page has one. */
export const platformBridge = (): PlatformBridge | undefined =>
  typeof window === 'undefined' ? undefined : window.tremzorchat

export const shellHas = (member: keyof PlatformBridge): boolean => platformBridge()?.[member] !== undefined
