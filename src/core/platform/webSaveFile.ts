import { fromBase64 } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import type { SavedFile, SaveFileRequest } from '@/core/platform/bridgeTypes'
import { safeDownloadName } from '@/core/platform/safeFileName'

interface FilePicker {
  showSaveFilePicker?(options: { suggestedName: string }): Promise<FileSystemFileHandle>
}

export const canPickSaveFile = (): boolean => 'showSaveFilePicker' in window

/** Asks the user where to save; none when he closed the picker. Throws where the page may not use it. */
export async function pickSaveFile(suggestedName: string): Promise<FileSystemFileHandle | undefined> {
  try {
    return await (window as FilePicker).showSaveFilePicker!({ suggestedName })
  } catch (error) {
    if ((error as Error).name === 'AbortError') return undefined
    throw error
  }
}

/** The name of the file the user chose, or none when he closed the picker. */
async function saveThroughPicker(suggestedName: string, blob: Blob): Promise<string | undefined> {
  const file = await pickSaveFile(suggestedName)
  if (!file) return undefined
  const writer = await file.createWritable()
  await writer.write(blob)
  await writer.close()
  return file.name || suggestedName
}

/** Puts a file among the user's downloads. `linkMs`: how long the browser may take to begin with it. */
export function downloadBlob(name: string, blob: Blob, linkMs = 2000): void {
  const link = document.createElement('a')
  // For one without a type the browser guesses, and adds an ending to the name.
  link.href = URL.createObjectURL(blob.type ? blob : blob.slice(0, blob.size, 'application/octet-stream'))
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(link.href), linkMs)
}

/** Saves a file from a plain page: where the user picks, or among his downloads. */
export async function webSaveBlob(blob: Blob, fileName: string): Promise<SavedFile> {
  try {
    const name = safeDownloadName(fileName, Date.now())
    if ('showSaveFilePicker' in window) {
      try {
        const path = await saveThroughPicker(name, blob)
        return path ? { ok: true, path, bytes: blob.size } : { ok: false, error: 'canceled' }
      } catch {
        // Some pages may not use the picker at all: a download still works there.
      }
    }
    downloadBlob(name, blob)
    return { ok: true, path: name, bytes: blob.size, browserHandoff: true }
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}

/** The same for a file that comes as text, as every shell takes it. */
export async function webSaveFile({ dataBase64, fileName, mime }: SaveFileRequest): Promise<SavedFile> {
  try {
    const blob = new Blob([fromBase64(dataBase64)], { type: mime || 'application/octet-stream' })
    return await webSaveBlob(blob, fileName)
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}
