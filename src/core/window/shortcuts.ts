/** Ctrl or Cmd with a letter, on a Russian keyboard too. */
const isShortcut =
  (letter: RegExp, place: string) =>
  ({ ctrlKey, metaKey, altKey, shiftKey, key, code }: KeyboardEvent): boolean =>
    (ctrlKey || metaKey) && !altKey && !shiftKey && (letter.test(key) || code === place)

/** Leads to the services, and in the notes to their search. */
export const isSearchShortcut = isShortcut(/^[kл]$/i, 'KeyK')
/** Finds words in the open chat. */
export const isFindShortcut = isShortcut(/^[fа]$/i, 'KeyF')

/** For what lies in the page itself: an overlay above it takes the key first. The answer stops it. */
export function onEscape(act: () => void): () => void {
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && !event.defaultPrevented) act()
  }
  window.addEventListener('keydown', onKey)
  return () => window.removeEventListener('keydown', onKey)
}

export const isDialogOpen = (): boolean => document.querySelector('[aria-modal="true"], dialog[open]') !== null
