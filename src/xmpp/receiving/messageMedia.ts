/* XEP-0066: Out of Band Data */

import type { Element } from '@xmpp/client-core'
import { MAX_LINK_LENGTH, withoutMarkPiles } from '@/core/incomingBounds'
import { NS } from '@/core/namespaces'
import { cutFileName } from '@/core/platform/safeFileName'
import type { ChatMessage, MediaKind } from '@/core/session/chatMessage'
import { detectMediaKind } from '@/core/session/mediaKind'
import type { MediaDescriptor } from '@/xmpp/receiving/mediaDescriptor'

const FILE_LINK = /^aesgcm:\/\/|\.(png|jpe?g|gif|webp|bmp|ogg|mp3|wav|m4a|mp4|webm|mov|mkv|pdf|zip|apk)(?=$|[?#])/i
/** With these, the name of a program can be displayed as that of a picture. */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g
const DECLARED_KINDS: readonly string[] = ['image', 'video', 'audio', 'file', 'sticker', 'videonote']

/** Any other scheme could make the shell contact a host of the sender's choice. */
const isWebLink = (url: string) => /^(https?|aesgcm):\/\/\S+$/i.test(url)

/** Whether a text is only the address of a file, and not a sentence that contains one. */
export const isFileLink = (text: string): boolean => isWebLink(text) && FILE_LINK.test(text)

function fileNameOf(url: string): string | undefined {
  const segment = url.split(/[?#]/, 1)[0]!.split('/').at(-1)
  if (!segment) return undefined
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}

type MessageMedia = Pick<ChatMessage, 'mediaKind' | 'mediaUrl' | 'fileName' | 'mime'>

interface MediaSource {
  text: string
  descriptor?: MediaDescriptor
  /** The unencrypted parts of an encrypted message prove nothing and are ignored. */
  encrypted: boolean
  failed: boolean
}

/** What the message shows besides text: given by its decrypted descriptor, else by the plain elements around a link. */
export function messageMedia(message: Element, { text, descriptor, encrypted, failed }: MediaSource): MessageMedia {
  const oob = encrypted ? undefined : message.getChild('x', NS.OOB)
  const declared = encrypted ? undefined : (message.getChild('media', NS.TREMZOR_MEDIA) ?? message.getChild('media'))
  const oobUrl = oob?.getChildText('url')?.trim() ?? ''
  const trimmed = text.trim()
  const address = isWebLink(oobUrl) ? oobUrl : !failed && isFileLink(trimmed) ? trimmed : ''
  const link = address && address.length <= MAX_LINK_LENGTH ? address : undefined
  const mime = descriptor?.mime || declared?.attrs.mime || undefined
  const name = descriptor?.name || declared?.attrs.name || oob?.getChildText('desc') || (link && fileNameOf(link))
  const kind = descriptor?.kind ?? declared?.attrs.kind ?? ''

  let mediaKind: MediaKind = link ? detectMediaKind(link, mime, name || undefined) : 'text'
  if (link && DECLARED_KINDS.includes(kind)) mediaKind = kind as MediaKind
  if (link && /sticker/i.test(name ?? '')) mediaKind = 'sticker'
  return {
    mediaKind,
    ...(link && { mediaUrl: link }),
    ...(link && name && { fileName: withoutMarkPiles(cutFileName(name.replace(DIRECTION_MARKS, ''))) }),
    ...(mime && { mime }),
  }
}
