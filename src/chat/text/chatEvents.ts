import { focusWindowForInput } from '@/chat/text/windowInputFocus'
import { typesOnScreen } from '@/core/platform/detect'

/** Window events by which the screens of a chat ask each other for something. */
export const SCROLL_TO_BOTTOM = 'tc-scroll-bottom'
export const COMPOSER_FOCUS = 'composer:focus-request'
export const COMPOSER_ATTACH = 'tremzorchat:composer-attach'

const announce = (name: string) => void window.dispatchEvent(new Event(name))

/** The message list goes to the newest message and stays there. */
export const requestScrollToBottom = (): void => announce(SCROLL_TO_BOTTOM)

export function requestComposerFocus(): void {
  focusWindowForInput()
  announce(COMPOSER_FOCUS)
}

/** For whoever has finished something beside the field. On a phone it would open the keyboard over what he sees. */
export function writeOn(): void {
  if (!typesOnScreen()) requestComposerFocus()
}

/** The composer opens its file chooser. */
export const requestComposerAttach = (): void => announce(COMPOSER_ATTACH)
