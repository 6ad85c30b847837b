const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
}

function extensionOf(type: string): string {
  if (type.startsWith('video/')) return 'mp4'
  if (type.startsWith('audio/')) return 'ogg'
  return EXTENSIONS[type] ?? 'bin'
}

/** Gives a nameless blob the fallback name, with an extension that fits its type. */
export function nameBlobFile(blob: Blob, fallbackName: string): File {
  if (blob instanceof File && blob.name) return blob
  const name = `${fallbackName.replace(/\.\w+$/, '')}.${extensionOf(blob.type)}`
  return new File([blob], name, { type: blob.type || 'application/octet-stream' })
}

const fileItems = (data: DataTransfer): File[] =>
  [...data.items].flatMap((item) => (item.kind === 'file' && item.getAsFile()) || [])

/** What was dropped; some sources fill only one of the two lists. */
export function filesFromDataTransfer(data: DataTransfer | null): File[] {
  if (!data) return []
  return data.files.length > 0 ? [...data.files] : fileItems(data)
}

/** Cells of a table come with a picture of themselves. */
const isWritten = (data: DataTransfer) => data.types.includes('text/html') && data.getData('text/plain').trim() !== ''

/** Files on the clipboard, named after the moment. */
export const pastedFiles = (data: DataTransfer): File[] =>
  (isWritten(data) ? [] : fileItems(data)).map((file, n) => nameBlobFile(file, `paste-${Date.now()}-${n}`))
