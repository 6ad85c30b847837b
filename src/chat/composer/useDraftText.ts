import { useEffect, useEffectEvent, useState } from 'react'
import { flushChatDrafts } from '@/chat/drafts/chatDrafts'
import {
  beforeTyped,
  placeKey,
  readComposerDraft,
  takeReturnedTexts,
  writeComposerDraft,
  type WritingPlace,
} from '@/chat/drafts/composerDraft'

/** The text of a composer that lives as long as its place: begun with the draft, and kept as the draft. */
export function useDraftText(place: WritingPlace) {
  const [text, setText] = useState(() => readComposerDraft(place))

  /** `deferred` waits for a pause in typing before it stores. */
  function write(next: string, { deferred = false } = {}): void {
    setText(next)
    writeComposerDraft(place, next, deferred)
  }

  const takeBack = useEffectEvent((from: WritingPlace, returned: string) => {
    if (placeKey(from) !== placeKey(place)) return false
    write(beforeTyped(returned, text))
    return true
  })
  useEffect(() => {
    const release = takeReturnedTexts((from, returned) => takeBack(from, returned))
    return () => {
      release()
      flushChatDrafts()
    }
  }, [])

  return { text, write }
}
