/*
 * Turns the workspace state into one short status text. The first check that fits wins, so blocked
 * storage hides a conflict.
 */
import { isStorageBlocked, type WorkspaceState } from '@/notes/screen/workspace'

/** How safe the notes are, in three words. */
export function saveStateText(state: WorkspaceState): string {
  const { saveState, writerState, titleEdit, pending } = state
  if (isStorageBlocked(state)) return 'Запись приостановлена'
  if (saveState === 'conflict') return 'Черновик только в этом окне'
  if (writerState === 'checking') return 'Проверяем доступ к записи…'
  // Both 'busy' and 'unavailable' end here; the texts below are for the writing window alone.
  if (writerState !== 'ready') return 'Только чтение'
  if (saveState !== 'ok') return saveState === 'quota' ? 'Не сохранено – мало места' : 'Не сохранено'
  if (titleEdit) return 'Название не сохранено'
  return pending ? 'Сохраняем…' : 'Сохранено на устройстве'
}
