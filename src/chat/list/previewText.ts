import type { IconName } from '@/look/icons/Icon'

/** Message previews are stored with an emoji for what isn't text. */
const PREVIEW_ICONS: readonly [emoji: string, icon: IconName][] = [
  ['🖼', 'image'],
  ['🎤', 'mic'],
  ['📎', 'attach'],
  ['🎬', 'video'],
  ['🎟', 'emoji'],
  ['💩', 'poop'],
  ['🔒', 'lock'],
  ['🗑', 'trash'],
  ['📞', 'phone'],
  ['📇', 'contact'],
]

interface PreviewParts {
  /** With its colon and space. */
  author: string
  icon?: IconName
  text: string
}

/** Splits a stored preview so that its kind can be drawn as an icon. A plain text stays whole. */
export function parsePreviewText(preview: string): PreviewParts {
  const author = /^[^:]{1,120}: /.exec(preview)?.[0] ?? ''
  const body = preview.slice(author.length)
  const kind = PREVIEW_ICONS.find(([emoji]) => body.startsWith(emoji))
  if (!kind) return { author: '', text: preview }
  return { author, icon: kind[1], text: body.slice(kind[0].length).replace(/^\uFE0F?\s*/, '') }
}
