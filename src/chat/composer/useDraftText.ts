import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useAutoGrow } from '@/chat/composer/useAutoGrow'
import { draftFollowed, draftKey, flushChatDrafts } from '@/chat/drafts/chatDrafts'
import {
  beforeTyped,
  openComposerDraft,
  placeKey,
  takeReturnedTexts,
  writeComposerDraft,
  type WritingPlace,
} from '@/chat/drafts/composerDraft'

/** All that the composer around the field shows of the text. */
type Filling = 'empty' | 'blank' | 'words'

const fillingOf = (text: string): Filling => (text.trim() ? 'words' : text ? 'blank' : 'empty')

/**
 * The text of a composer that lives as long as its place: begun with the draft, and kept as the draft. The field holds
 * it, so that not every letter draws the whole composer anew.
 */
export function useDraftText(place: WritingPlace) {
  const [draft] = useState(() => openComposerDraft(place))
  const [filling, setFilling] = useState(() => fillingOf(draft))
  const { field, show } = useAutoGrow()
  const read = () => field.current?.value ?? draft
  const writtenHere = useRef(false)

  /** `deferred` waits for a pause in typing before it stores. */
  function write(next: string, { deferred = false } = {}): void {
    show(next)
    setFilling(fillingOf(next))
    writeComposerDraft(place, next, deferred)
    writtenHere.current = true
  }

  const takeBack = useEffectEvent((from: WritingPlace, returned: string) => {
    if (placeKey(from) !== placeKey(place)) return false
    write(beforeTyped(returned, read()))
    return true
  })
  /** Two who write at once in two tabs keep both texts. */
  const follow = useEffectEvent((chat: string, former: string, text: string) => {
    if (place.mode || chat !== draftKey(place.chat)) return
    if (writtenHere.current) {
      if (!text && read()) writeComposerDraft(place, read())
    } else if (read() === former) {
      write(text)
      writtenHere.current = false
    }
  })
  useEffect(() => {
    const release = takeReturnedTexts((from, returned) => takeBack(from, returned))
    const stopFollowing = draftFollowed.subscribe((...change) => follow(...change))
    return () => {
      release()
      stopFollowing()
      flushChatDrafts()
    }
  }, [])

  return { field, draft, filling, read, write }
}
