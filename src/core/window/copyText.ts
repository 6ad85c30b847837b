import { showToast } from '@/core/notify/toast'

async function writeClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return false
  }
}

/** For pages that may not use the clipboard directly: copies what is selected in a field nobody sees. */
function copyThroughField(text: string): boolean {
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.style.cssText = 'position: fixed; left: -9999px'
  const focused = document.activeElement
  document.body.append(field)
  try {
    field.select()
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    field.remove()
    if (focused instanceof HTMLElement) focused.focus()
  }
}

/** For a screen that shows by itself whether it worked. */
export const copyTextQuietly = async (text: string): Promise<boolean> =>
  (await writeClipboard(text)) || copyThroughField(text)

/** Copies a text and says in a toast whether it worked. */
export async function copyText(text: string, message = 'Скопировано'): Promise<boolean> {
  const copied = await copyTextQuietly(text)
  showToast(copied ? message : 'Не вышло скопировать – выделите текст вручную')
  return copied
}
