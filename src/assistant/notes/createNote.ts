import { isAssistantAccountActive } from '@/assistant/account'
import { TRE_NOTE_MAX_BODY, TRE_NOTE_MAX_TITLE } from '@/assistant/notes/noteDraft'
import { newNote } from '@/notes/store/noteChanges'
import { flushVault } from '@/notes/store/noteSaver'
import { accountOf, acquireVaultWriter, readVaultState, writeVault } from '@/notes/store/vaultStore'
import { buildTitleIndex, resolveNoteTarget } from '@/notes/text/titleIndex'

type CreatedNote = { id: string } | { error: string }

export const NOTE_NOT_SAVED = 'Не удалось сохранить заметку. Черновик остался в ТРЕ.'

const refuse = (error: string): CreatedNote => ({ error })

/** Saves a new note with a title of its own; the error is for the user, who keeps his draft. */
export async function createNoteFromTre(
  jid: string | null,
  wantedTitle: string,
  body: string,
  isCurrent: () => boolean,
): Promise<CreatedNote> {
  const title = wantedTitle.trim()
  if (!title || title.length > TRE_NOTE_MAX_TITLE || /[[\]\p{Cc}]/u.test(title))
    return refuse('Укажите название заметки без квадратных скобок.')
  if (body.length > TRE_NOTE_MAX_BODY) return refuse('Текст заметки слишком длинный.')
  const isOurs = () => isCurrent() && isAssistantAccountActive(jid)
  const outdated = () => refuse('Откройте черновик в текущем аккаунте.')
  if (!isOurs()) return outdated()
  const account = accountOf(jid)
  const writer = await acquireVaultWriter(account)
  if (writer.status === 'busy') return refuse('Dodizo открыт для записи в другом окне.')
  if (writer.status !== 'ready') return refuse('Хранилище Dodizoа недоступно для записи.')
  try {
    if (!isOurs()) return outdated()
    if (flushVault(account) !== 'ok') return refuse('Завершите сохранение открытой заметки в Dodizoе.')
    const { status, vault } = readVaultState(account)
    if (status !== 'ok' && status !== 'missing') return refuse('Не удалось открыть хранилище Dodizoа.')
    if (resolveNoteTarget(buildTitleIndex(vault.notes), title).kind !== 'missing')
      return refuse('Такое название уже есть. Уточните название.')
    const note = { ...newNote(), title, body }
    const written = writeVault(account, { ...vault, notes: [note, ...vault.notes] })
    if (written === 'ok') return { id: note.id }
    return refuse(written === 'quota' ? 'На устройстве не хватает места. Черновик остался в ТРЕ.' : NOTE_NOT_SAVED)
  } finally {
    writer.release()
  }
}
