import { createElement, type ReactNode } from 'react'
import { showToast } from '@/core/notify/toast'
import { port } from '@/core/ports'

/*
 * Places for what other parts bring to the chat screens. `shell/wiring.ts` connects them before anything is drawn;
 * a place is a component or a hook, so it must not change later.
 */

const place = <P extends object>() => port((_props: P): ReactNode => null)

// Attachments

export const players = {
  VoicePlayer: port(({ src }: { src: string }): ReactNode => createElement('audio', { src, controls: true })),
  VideoNotePlayer: port(({ src }: { src: string }): ReactNode => createElement('video', { src, controls: true })),
}

export interface SaveResult {
  ok: boolean
  canceled?: boolean
  error?: string
  traceId?: string
  path?: string
  browserHandoff?: boolean
}

/** One running download. */
export interface DownloadJob<Progress> {
  update: (progress: Progress) => void
  /** False when the job was dropped meanwhile. */
  finish: () => boolean
}

interface AttachmentInfo {
  fileName?: string
  mime?: string
}

export const downloads = {
  /** A hook: how far the download with this key is; nothing while none runs. */
  useProgress: port((_key: string | undefined): { label: string; percent?: number } | undefined => undefined),
  /** Nothing when one with this key runs already. */
  start: port((_key: string, _label: string): DownloadJob<unknown> | undefined => undefined),
  save: port((_url: string, _info: AttachmentInfo & { onProgress: (progress: unknown) => void }): Promise<SaveResult> =>
    Promise.resolve({ ok: false }),
  ),
  fetchAsFile: port((_url: string, _info: AttachmentInfo): Promise<File> =>
    Promise.reject(new Error('Вложения пока недоступны')),
  ),
  showTrace: port((_traceId: string, _account: string): void => {}),
}

// Around the messages

export const chatPlaces = {
  /** Chooses the way of encryption, where there is a choice. */
  SignalModeSlot: place<{ account: string; peer: string }>(),
  GeoMiniButton: place<{ peer: string }>(),
  CallButtons: place<{ peer: string }>(),
  /** Files that go directly from device to device. */
  TransferTray: place<{ peer: string; onOpenChat: (jid: string) => void }>(),
  /** Where a call shrinks to. */
  CallDock: place<object>(),
}

// Chat menus

/** Drops what still waits to be sent to a chat in its own way of encryption; false when that failed. */
export const cancelSignalQueue = port((_account: string, _peer: string): Promise<boolean> => Promise.resolve(true))
/** Opens the map on which two people see each other. */
export const openGeoMap = port((_peer: string): void => showToast('Связь GPS пока недоступна'))
