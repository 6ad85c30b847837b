import { asWebUrl } from '@/media/transport/encryptedLink'

const EXTENSIONS: Record<string, string> = {
  'audio/webm': 'webm',
  'audio/ogg': 'webm',
  'audio/mp4': 'm4a',
  'audio/aac': 'm4a',
  'audio/m4a': 'm4a',
}

function extensionFor(mime: string): string {
  const [kind, subtype] = mime.toLowerCase().split(';', 1)[0]!.split('/')
  if (kind === 'image') return subtype || 'img'
  if (kind === 'video') return subtype?.includes('webm') ? 'webm' : 'mp4'
  return EXTENSIONS[`${kind}/${subtype}`] ?? 'bin'
}

function nameInUrl(url: string): string | undefined {
  const address = asWebUrl(url)
  const segment = URL.canParse(address) ? new URL(address).pathname.split('/').findLast(Boolean) : undefined
  if (!segment?.includes('.')) return undefined
  try {
    return decodeURIComponent(segment)
  } catch {
    return undefined
  }
}

/** The name under which an attachment is saved. */
export function attachmentFileName(url: string, name?: string, mime = ''): string {
  return name?.trim() ? name : (nameInUrl(url) ?? `tremzor-${Date.now()}.${extensionFor(mime)}`)
}
