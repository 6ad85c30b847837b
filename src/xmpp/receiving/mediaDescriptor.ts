import { recordOf } from '@/core/json'

/** The decrypted text of an attachment: the link to the file and how to show it. */
export interface MediaDescriptor {
  /** An encrypted media link. */
  body: string
  name: string
  mime: string
  kind: string
}

const MEDIA_DESCRIPTOR_PREFIX = 'urn:tremzor:media:1\n'
const MAX_DESCRIPTOR = 32_768
const FIELD_LIMITS = { body: Infinity, name: 4096, mime: 256, kind: 32 } as const

export const encodeMediaDescriptor = ({ body, name, mime, kind }: MediaDescriptor): string =>
  MEDIA_DESCRIPTOR_PREFIX + JSON.stringify({ body, name, mime, kind })

/** Undefined for an ordinary text; throws for an invalid descriptor. */
export function parseMediaDescriptor(text: string): MediaDescriptor | undefined {
  if (!text.startsWith(MEDIA_DESCRIPTOR_PREFIX)) return undefined
  if (text.length > MAX_DESCRIPTOR) throw new Error('Encrypted media descriptor is too large')
  const record = recordOf(JSON.parse(text.slice(MEDIA_DESCRIPTOR_PREFIX.length)))
  const valid = Object.entries(FIELD_LIMITS).every(([key, limit]) => {
    const field = Object.hasOwn(record, key) ? record[key] : undefined
    return typeof field === 'string' && field.length <= limit
  })
  if (!valid || !(record.body as string).startsWith('aesgcm://')) throw new Error('Invalid encrypted media descriptor')
  const { body, name, mime, kind } = record as unknown as MediaDescriptor
  return { body, name, mime, kind }
}
