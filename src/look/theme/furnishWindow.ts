import { useSettings } from '@/core/settings/settingsStore'
import { applyLook } from '@/core/theme/applyLook'
import { keepDroppedFilesOut } from '@/core/window/droppedFiles'
import { takeDoublePressesAsOne } from '@/core/window/meantPresses'
import { takeSlowPresses } from '@/core/window/slowPresses'

/** Makes a window of our own look and take presses as the page does. It follows the page's look until the answer is called. */
export function furnishWindow(win: Window): () => void {
  const page = win.document
  page.head.querySelectorAll('style, link').forEach((old) => old.remove())
  keepDroppedFilesOut(win)
  takeSlowPresses(win)
  takeDoublePressesAsOne(win)
  const copied = new Set<Element>()
  const copy = () => {
    for (const sheet of document.head.querySelectorAll('style, link[rel="stylesheet"]')) {
      if (copied.has(sheet)) continue
      copied.add(sheet)
      const twin = page.importNode(sheet, true)
      if (sheet instanceof HTMLLinkElement) (twin as HTMLLinkElement).href = sheet.href // its own address is another
      page.head.append(twin)
    }
  }
  const dress = () => {
    const { look, motion } = useSettings.getState()
    applyLook(page.documentElement, look, motion)
  }
  copy()
  dress()
  const additions = new MutationObserver(copy) // screens that load later bring theirs
  additions.observe(document.head, { childList: true })
  const unsubscribe = useSettings.subscribe((now, before) => {
    if (now.look !== before.look || now.motion !== before.motion) dress()
  })
  return () => {
    additions.disconnect()
    unsubscribe()
  }
}
