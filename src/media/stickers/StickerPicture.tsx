import type { StickerEntry } from '@/media/stickers/stickerStore'

/** A sticker's picture, or what stands in for it until it is read. */
export function StickerPicture({
  sticker,
  url,
  waiting,
}: {
  sticker: StickerEntry | undefined
  url: string | undefined
  waiting: string
}) {
  if (!url) return <span aria-hidden>{waiting}</span>
  if (sticker?.mime.startsWith('video/')) return <video src={url} muted loop playsInline autoPlay />
  return <img src={url} alt="" draggable={false} />
}
