/*
 * Toggles full screen in the element's own document, which may be that of a separate window. Where
 * the standard request is missing, it tries the video's webkitEnterFullscreen; failure to enter
 * ends in a toast, not a rejection.
 */
import { filmIn } from '@/callui/viewer/viewerState'
import { showToast } from '@/core/notify/toast'

/** Fills the screen with the element, or leaves it. */
export async function toggleFullscreen(element: Element): Promise<void> {
  const page = element.ownerDocument
  if (page.fullscreenElement) return page.exitFullscreen().catch(() => {}) // it has left already
  try {
    if (typeof element.requestFullscreen === 'function')
      return await element.requestFullscreen({ navigationUI: 'hide' })
    const enter = filmIn(element)?.webkitEnterFullscreen
    if (!enter) throw new Error('no full screen')
    enter.call(filmIn(element))
  } catch {
    showToast('Полный экран недоступен – разверните отдельное окно')
  }
}
