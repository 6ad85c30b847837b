import { useEffect, useState } from 'react'
import { deleteSelectedForEveryone, deleteSelectedForMe } from '@/chat/actions/deleteMessages'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'
import { onEscape } from '@/core/window/shortcuts'

const NOTHING: ReadonlySet<string> = new Set()

/** The messages that the user picked out to delete together. */
export function useSelection(peer: string, isRoom: boolean, messages: readonly ChatMessage[]) {
  const [keys, setKeys] = useState<ReadonlySet<string>>()
  const [progress, setProgress] = useState<string>()
  const selecting = keys !== undefined

  useEffect(() => (selecting ? onEscape(() => setKeys(undefined)) : undefined), [selecting])

  const selected = () => messages.filter((message) => keys?.has(messageIdentity(message)))
  const stop = () => setKeys(undefined)
  return {
    selecting,
    keys: keys ?? NOTHING,
    progress,
    stop,
    start: (message: ChatMessage) => setKeys(new Set([messageIdentity(message)])),
    toggle: (message: ChatMessage) =>
      setKeys((chosen) => {
        const next = new Set(chosen)
        if (!next.delete(messageIdentity(message))) next.add(messageIdentity(message))
        return next
      }),
    selectAll: () => setKeys(new Set(messages.filter((message) => !isSignalModeMessage(message)).map(messageIdentity))),
    async deleteForMe() {
      if (await deleteSelectedForMe({ peer, selected: selected() })) stop()
    },
    async deleteForEveryone() {
      try {
        if (await deleteSelectedForEveryone({ peer, isRoom, selected: selected(), onProgress: setProgress })) stop()
      } finally {
        setProgress(undefined)
      }
    },
  }
}
