import { useChatPrefs } from '@/core/chatprefs/chatPrefs'

/** From then on he is no stranger. Old messages, as those of an archive, don't undo that the user removed him. */
export function noteWritten(peer: string, live: boolean): void {
  const { get, patch } = useChatPrefs.getState()
  const { wroteTo } = get(peer)
  if (live || wroteTo === undefined) patch(peer, { wroteTo: true })
}
