/** Ctrl or Cmd with K, on a Russian keyboard too: leads to the services, and in the notes to their search. */
export function isSearchShortcut({ ctrlKey, metaKey, altKey, shiftKey, key, code }: KeyboardEvent): boolean {
  return (ctrlKey || metaKey) && !altKey && !shiftKey && (/^[kл]$/i.test(key) || code === 'KeyK')
}

export const isDialogOpen = (): boolean => document.querySelector('[aria-modal="true"], dialog[open]') !== null
