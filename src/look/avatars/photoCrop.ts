import { AvatarError, validateAvatarPng } from '@/look/avatars/avatarImage'
import { canReadCanvas } from '@/look/canvas/canReadCanvas'

const PHOTO_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
const PHOTO_MAX_BYTES = 5 * 1024 * 1024
const PHOTO_MAX_PIXELS = 36_000_000
/** In base64, with all around it, such an avatar stays within `ONE_FRAME_BYTES`. */
const OWN_AVATAR_MAX_BYTES = 48_000

/** The square of a photo that becomes the avatar. */
export interface AvatarCrop {
  /** 1, the largest square that fits, to 4. */
  zoom: number
  /** Where it lies, from -1 at the left edge to 1 at the right. */
  x: number
  /** The same from top to bottom. */
  y: number
}

/** A photo in memory until it is disposed of. */
export interface LoadedPhoto {
  image: HTMLImageElement
  url: string
  width: number
  height: number
  dispose: () => void
}

/** A crop within its bounds; what isn't a number becomes the default. */
export function normalizeAvatarCrop({ zoom, x, y }: Partial<AvatarCrop> = {}): AvatarCrop {
  const within = (value: number | undefined, least: number, most: number, otherwise: number) =>
    Number.isFinite(value) ? Math.min(most, Math.max(least, value!)) : otherwise
  return { zoom: within(zoom, 1, 4, 1), x: within(x, -1, 1, 0), y: within(y, -1, 1, 0) }
}

/** The source square in the photo's pixels. */
export function cropSquare(
  width: number,
  height: number,
  crop?: Partial<AvatarCrop>,
): { sx: number; sy: number; size: number } {
  if (!(width > 0 && height > 0 && Number.isFinite(width * height)))
    throw new AvatarError('Не удалось определить размер фото.')
  const { zoom, x, y } = normalizeAvatarCrop(crop)
  const size = Math.min(width, height) / zoom
  return { size, sx: ((width - size) * (x + 1)) / 2, sy: ((height - size) * (y + 1)) / 2 }
}

async function open(image: HTMLImageElement, url: string, signal?: AbortSignal): Promise<void> {
  const settled = new AbortController()
  const listener = { signal: settled.signal }
  try {
    await new Promise((resolve, reject) => {
      image.addEventListener('load', resolve, listener)
      image.addEventListener('error', reject, listener)
      signal?.addEventListener('abort', reject, listener)
      image.src = url
    })
  } finally {
    settled.abort()
  }
}

/** Opens a picture file that the user chose. */
export async function loadPhotoFile(file: File, signal?: AbortSignal): Promise<LoadedPhoto> {
  const refuseAborted = () => {
    if (signal?.aborted) throw new DOMException('Выбор фото отменён.', 'AbortError')
  }
  refuseAborted()
  if (!PHOTO_TYPES.includes(file.type) || file.size === 0 || file.size > PHOTO_MAX_BYTES)
    throw new AvatarError('Выберите PNG, JPEG, WebP или GIF до 5 МБ.')
  if (!canReadCanvas())
    throw new AvatarError(
      'Браузер прячет картинки от страниц, поэтому фото здесь не подготовить. Разрешите это странице в его настройках или добавьте фото с другого устройства.',
    )

  const url = URL.createObjectURL(file)
  const image = new Image()
  const dispose = () => {
    image.removeAttribute('src')
    URL.revokeObjectURL(url)
  }
  try {
    // Only the header is read so far: a picture that is too large is never unpacked.
    await open(image, url, signal)
    const { naturalWidth: width, naturalHeight: height } = image
    if (!width || !height || width * height > PHOTO_MAX_PIXELS)
      throw new AvatarError('Выберите фото до 36 мегапикселей.')
    return { image, url, width, height, dispose }
  } catch (error) {
    dispose()
    refuseAborted()
    throw error instanceof AvatarError
      ? error
      : new AvatarError('Не удалось открыть фото. Выберите другое изображение.', { cause: error })
  }
}

/** The cropped photo as an avatar, as large as the limit of bytes allows. */
export async function renderAvatarPng(file: File, crop?: Partial<AvatarCrop>): Promise<string> {
  const photo = await loadPhotoFile(file)
  const canvas = document.createElement('canvas')
  try {
    const { sx, sy, size } = cropSquare(photo.width, photo.height, crop)
    for (const side of [256, 192, 160, 128, 96]) {
      canvas.width = canvas.height = side
      const context = canvas.getContext('2d')
      if (!context) break
      context.imageSmoothingQuality = 'high'
      context.drawImage(photo.image, sx, sy, size, size, 0, 0, side, side)
      const dataUrl = canvas.toDataURL('image/png')
      if ((validateAvatarPng(dataUrl)?.length ?? Infinity) <= OWN_AVATAR_MAX_BYTES) return dataUrl
    }
    throw new Error('No size fits')
  } catch (error) {
    throw error instanceof AvatarError
      ? error
      : new AvatarError('Не удалось подготовить фото. Выберите другое изображение.', { cause: error })
  } finally {
    photo.dispose()
    canvas.width = canvas.height = 0
  }
}
