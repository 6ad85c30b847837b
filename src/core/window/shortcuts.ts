/** Ctrl or Cmd with K, on a Russian keyboard too: leads to the services, and in the notes to their search. */
export function isSearchShortcut({ ctrlKey, metaKey, altKey, shiftKey, key, code }: KeyboardEvent): boolean {
  return (ctrlKey || metaKey) && !altKey && !shiftKey && (/^[kл]$/i.test(key) || code === 'KeyK')
}

/** For what lies in the page itself: an overlay above it takes the key first. The answer stops it. */
export function onEscape(act: () => void): () => void {
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && !event.defaultPrevented) act()
  }
  window.addEventListener('keydown', onKey)
  return () => window.removeEventListener('keydown', onKey)
}

export const isDialogOpen = (): boolean => document.querySelector('[aria-modal="true"], dialog[open]') !== null
