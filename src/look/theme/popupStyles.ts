import { useSettings } from '@/core/settings/settingsStore'
import { applyLook } from '@/core/theme/applyLook'

/** Dresses a window of our own as the page is dressed, and keeps it so until the answer is called. */
export function followPageStyles(page: Document): () => void {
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
