import { type MouseEvent, useEffect, useEffectEvent } from 'react'
import { useSession } from '@/core/session/sessionStore'

/** The chat's field stands below the card, and one may write on there. */
const isFieldVisible = () => matchMedia('(min-width: 600px) and (min-height: 720px)').matches

const SCREENS = '.rail-button'
/** Whoever doesn't take the call, or writes while he talks, may mean somebody else. */
const CHATS_BESIDE = `button.chat-row, .chat-list-tools input, .composer textarea, .composer [type="submit"], ${SCREENS}`

/** What can be used beside a call's card, as the overlay wants it; undefined where the card covers all. */
export const chatsBeside = (): string | undefined => (isFieldVisible() ? CHATS_BESIDE : undefined)

/** Whoever turns to another chat or screen wants to see it: the card makes way. */
export function useMakeWay(shrink: () => void): void {
  const onPress = useEffectEvent(({ target }: Event) => {
    if (target instanceof Element && target.closest(SCREENS)) shrink()
  })
  const onChat = useEffectEvent(shrink)
  useEffect(() => {
    document.addEventListener('click', onPress)
    const ignore = useSession.subscribe((now, before) => {
      if (now.activeJid && now.activeJid !== before.activeJid) onChat()
    })
    return () => {
      document.removeEventListener('click', onPress)
      ignore()
    }
  }, [])
}

/** A button that is pressed with the mouse doesn't keep the focus: the next space would switch the microphone on again. */
export function leaveFocus(event: MouseEvent<HTMLElement>): void {
  if (!(event.target instanceof Element) || !event.target.closest('button, [role="button"]')) return
  event.preventDefault()
  if (event.currentTarget.contains(document.activeElement)) event.currentTarget.focus({ preventScroll: true })
}
