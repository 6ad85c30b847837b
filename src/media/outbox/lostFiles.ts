import { chatName } from '@/core/chatprefs/chatName'
import { recordOf } from '@/core/json'
import { keepItem } from '@/core/keptStorage'
import { showToast } from '@/core/notify/toast'
import { parseItem } from '@/core/storedItem'
import type { WaitingFile } from '@/media/outbox/keptFiles'

/*
 * What isn't on the disk is gone with the program, which phones end as they like, and no bubble tells. So the next start
 * does: of a film that was being uploaded, since reading it twice at once could take a phone's memory, of a forwarded
 * file that was being fetched, and of whatever the disk had no room for.
 */

type GoingFile = Pick<WaitingFile, 'owner' | 'to' | 'name' | 'messageId'>

const keyOf = (owner: string) => `tremzorchat-films:${owner}`

/** Those of this run. */
const going = new Set<string>()

const filesOf = (owner: string) => recordOf(parseItem(keyOf(owner))) as Record<string, string[]>

function note(owner: string, files: Record<string, string[]>): void {
  keepItem(keyOf(owner), Object.keys(files).length > 0 ? JSON.stringify(files) : null)
}

export function noteFileGoes({ owner, to, name, messageId }: GoingFile): void {
  going.add(messageId)
  note(owner, { ...filesOf(owner), [messageId]: [to, name] })
}

/** It has left, or lies on the disk, or the user knows. */
export function noteFileSafe({ owner, messageId }: Pick<GoingFile, 'owner' | 'messageId'>): void {
  going.delete(messageId)
  const { [messageId]: file, ...others } = filesOf(owner)
  if (file) note(owner, others)
}

/** The account signs out. */
export const forgetGoingFiles = (owner: string): void => note(owner, {})

/** To be called when this page gets the keys: then no other tab is sending. What goes right now may still be lost. */
export function tellLostFiles(owner: string, isSafe: (file: GoingFile) => boolean): void {
  for (const [messageId, [to = '', name = '']] of Object.entries(filesOf(owner))) {
    const file = { owner, to, name, messageId }
    if (going.has(messageId)) continue
    noteFileSafe(file)
    if (!isSafe(file))
      showToast(`${chatName(to)}: «${name}» не ушёл – программа закрылась раньше. Отправьте файл ещё раз.`, {
        sticky: true,
      })
  }
}
