import { port } from '@/core/ports'
import type { MediaKind } from '@/core/session/chatMessage'

export interface QueuedFile {
  owner: string
  to: string
  file: Blob
  name: string
  mime: string
  mediaKind?: MediaKind
  /** Why it didn't go at once. */
  error: string
}

/** Files that wait for the connection. */
export const fileOutbox = {
  /** The entry's id; null when another account signed in. */
  enqueue: port((_file: QueuedFile): string | null => null),
  drop: port((_id: string): void => {}),
  flush: port((): Promise<void> => Promise.resolve()),
  /** The entry that is on its way right now. */
  sendingId: port((): string | null => null),
}

/** Offers a file to the other device without a server in between; settles once the offer is sent. */
export const offerFile = port((_to: string, _file: Blob, _name: string): Promise<void> =>
  Promise.reject(new Error('Прямая передача пока недоступна')),
)
