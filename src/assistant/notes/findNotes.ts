import { useEffect, useState } from 'react'
import { stripQuotes } from '@/assistant/commands/spokenForms'
import type { Note } from '@/notes/store/vaultFormat'
import { accountOf, openVaultOnce, readCurrentVault } from '@/notes/store/vaultStore'
import { type NoteHit, searchNotes } from '@/notes/text/noteSearch'

export const noteTitleOrDefault = ({ title }: Pick<Note, 'title'>): string => title.trim() || 'Без названия'

export const notesNow = (account: string | null): readonly Note[] => readCurrentVault(accountOf(account)).notes

/** The newest notes lie in a database, which this window may not have opened yet. */
export const openNotes = (account: string | null): Promise<void> => openVaultOnce(accountOf(account)).catch(() => {}) // what can't be read counts as none

/** True once they can be read. Without an account there is nothing to open. */
export function useOpenedNotes(account: string | null): boolean {
  const [opened, setOpened] = useState(false)
  useEffect(() => {
    if (!account) return undefined
    let wanted = true
    void openNotes(account).then(() => wanted && setOpened(true))
    return () => void (wanted = false)
  }, [account])
  return opened
}

/** As the notes' own search, but "рыбалку" finds "Рыбалка" too. */
export function findNotes(notes: readonly Note[], text: string): { hits: NoteHit[]; error?: string } {
  const query = stripQuotes(text)
  if (!query.trim()) return { hits: [] }
  const found = searchNotes(notes, query)
  if (found.hits.length > 0 || found.error || !/[а-яё][ую]$/iu.test(query)) return found
  const ending = 'уУ'.includes(query.at(-1)!) ? 'а' : 'я'
  return searchNotes(notes, query.slice(0, -1) + ending)
}
