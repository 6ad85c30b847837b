import { keepWallpaper } from '@/chat/menus/keptWallpapers'
import { showToast } from '@/core/notify/toast'
import { canReadCanvas } from '@/look/canvas/canReadCanvas'

const MAX_BYTES = 2_500_000
/** Longest side in px: no window shows more of it. */
const MAX_SIDE = 1920

/** GIF and WebP may move, so they stay as they are. */
async function shrinkPicture(file: Blob): Promise<Blob> {
  if ((file.type !== 'image/jpeg' && file.type !== 'image/png') || !canReadCanvas()) return file
  const picture = await createImageBitmap(file)
  const scale = Math.min(1, MAX_SIDE / Math.max(picture.width, picture.height))
  const canvas = new OffscreenCanvas(Math.round(picture.width * scale), Math.round(picture.height * scale))
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  const smaller = await canvas.convertToBlob({ type: 'image/webp', quality: 0.82 })
  return smaller.size < file.size ? smaller : file
}

function pickPicture(): Promise<File | undefined> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = 'image/*,image/gif,image/webp'
  return new Promise((resolve) => {
    input.addEventListener('change', () => resolve(input.files?.[0]))
    input.addEventListener('cancel', () => resolve(undefined))
    input.click()
  })
}

/** Lets the user choose the picture behind a chat. */
export async function chooseWallpaper(jid: string): Promise<void> {
  const file = await pickPicture()
  if (!file) return
  if (file.size > MAX_BYTES) {
    showToast('Файл фона до ~2.5 МБ (сжимайте картинку)')
    return
  }
  const picture = await shrinkPicture(file).catch(() => file)
  try {
    await keepWallpaper(jid, picture)
  } catch {
    showToast('Не хватило места для фона. Выберите картинку поменьше.')
  }
}
