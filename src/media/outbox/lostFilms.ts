import { chatName } from '@/core/chatprefs/chatName'
import { isRecord } from '@/core/json'
import { keepItem } from '@/core/keptStorage'
import { showToast } from '@/core/notify/toast'
import { parseItem } from '@/core/storedItem'
import type { WaitingFile } from '@/media/outbox/keptFiles'

/*
 * A film isn't on the disk while it is uploaded: reading it twice at once could take a phone's memory. It is gone with
 * the program, which phones end as they like, and no bubble tells. So the next start does.
 */

type Film = Pick<WaitingFile, 'owner' | 'to' | 'name' | 'messageId'>

const keyOf = (owner: string) => `tremzorchat-films:${owner}`

function filmsOf(owner: string): Record<string, string[]> {
  const stored = parseItem(keyOf(owner))
  return isRecord(stored) ? (stored as Record<string, string[]>) : {}
}

function note(owner: string, films: Record<string, string[]>): void {
  keepItem(keyOf(owner), Object.keys(films).length > 0 ? JSON.stringify(films) : null)
}

export const noteFilmGoes = ({ owner, to, name, messageId }: Film): void =>
  note(owner, { ...filmsOf(owner), [messageId]: [to, name] })

/** It has left, or lies on the disk, or the user knows. */
export function noteFilmSafe({ owner, messageId }: Pick<Film, 'owner' | 'messageId'>): void {
  const { [messageId]: film, ...others } = filmsOf(owner)
  if (film) note(owner, others)
}

/** To be called once this page has the keys: then no other tab is sending. What goes right now may still be lost. */
export function tellLostFilms(owner: string, isGoing: (film: Film) => boolean, hasLeft: (film: Film) => boolean): void {
  for (const [messageId, [to = '', name = '']] of Object.entries(filmsOf(owner))) {
    const film = { owner, to, name, messageId }
    if (isGoing(film)) continue
    noteFilmSafe(film)
    if (!hasLeft(film))
      showToast(`${chatName(to)}: «${name}» не ушёл – программа закрылась раньше. Отправьте файл ещё раз.`, {
        sticky: true,
      })
  }
}
