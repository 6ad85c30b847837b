import { makeId } from '@/core/ids'
import { deleteStickerBlobs, putStickerBlob } from '@/media/stickers/stickerBlobs'
import { type StickerEntry, type StickerPack, useStickerStore } from '@/media/stickers/stickerStore'

export interface StickerFile {
  blob: Blob
  /** Empty when the name decides. */
  mime: string
  name: string
}

interface PackOrigin {
  tgShortName?: string
  source?: StickerPack['source']
}

const MIME_BY_ENDING: [RegExp, string][] = [
  [/\.webp$/i, 'image/webp'],
  [/\.png$/i, 'image/png'],
  [/\.gif$/i, 'image/gif'],
  [/\.jpe?g$/i, 'image/jpeg'],
  [/\.webm$/i, 'video/webm'],
  [/\.tgs$/i, 'application/x-tgsticker'],
]
const stickerMimeFromName = (name: string): string =>
  MIME_BY_ENDING.find(([ending]) => ending.test(name))?.[1] ?? 'application/octet-stream'

const isStickerMime = (mime: string): boolean =>
  mime.startsWith('image/') || mime === 'video/webm' || mime === 'application/octet-stream'

const makeStickerId = (prefix: string): string => makeId(prefix, 6)

const sameName = (a: string | undefined, b: string): boolean => a?.toLowerCase() === b.toLowerCase()

/** Makes a pack of what can be shown, and shows it. A Telegram pack takes the place of its older copy. */
export async function importBlobsAsPack(
  title: string,
  files: readonly StickerFile[],
  { tgShortName, source = tgShortName ? 'telegram' : 'files' }: PackOrigin = {},
): Promise<StickerPack> {
  const stickers: StickerEntry[] = []
  try {
    for (const { blob, mime: declared, name } of files) {
      const mime = declared || stickerMimeFromName(name)
      if (!isStickerMime(mime)) continue
      const id = makeStickerId('s')
      const blobKey = `blob:${id}`
      await putStickerBlob(blobKey, blob)
      stickers.push({ id, blobKey, mime, name })
    }
  } catch (error) {
    await deleteStickerBlobs(stickers.map(({ blobKey }) => blobKey))
    throw error
  }
  const [cover] = stickers
  if (!cover) throw new Error('Нет подходящих файлов (webp/png/gif/jpg/webm)')

  const older = tgShortName && useStickerStore.getState().packs.find((pack) => sameName(pack.tgShortName, tgShortName))
  if (older) await removePack(older.id)
  const pack: StickerPack = {
    id: makeStickerId('pack'),
    title: title.trim() || 'Стикеры',
    tgShortName,
    source,
    createdAt: Date.now(),
    stickers,
    coverId: cover.id,
  }
  useStickerStore.setState(({ packs }) => ({ packs: [...packs, pack], activePackId: pack.id }))
  return pack
}

export const importFilesAsPack = (title: string, files: readonly File[], origin?: PackOrigin): Promise<StickerPack> =>
  importBlobsAsPack(
    title,
    files.map((file) => ({ blob: file, mime: file.type, name: file.name })),
    origin,
  )

/** Removes a pack with its pictures. */
export async function removePack(packId: string): Promise<void> {
  const pack = useStickerStore.getState().packs.find(({ id }) => id === packId)
  if (!pack) return
  const keys = pack.stickers.map(({ blobKey }) => blobKey)
  const ids = new Set(pack.stickers.map(({ id }) => id))
  await deleteStickerBlobs(keys)
  useStickerStore.setState(({ packs, favorites, activePackId, urlCache }) => {
    const left = packs.filter(({ id }) => id !== packId)
    const urls = { ...urlCache }
    for (const key of keys) {
      if (urls[key]) URL.revokeObjectURL(urls[key])
      delete urls[key]
    }
    return {
      packs: left,
      favorites: favorites.filter((id) => !ids.has(id)),
      activePackId: activePackId === packId ? (left[0]?.id ?? null) : activePackId,
      urlCache: urls,
    }
  })
}
