import { keepItemAnyway } from '@/core/keptStorage'
import { observableStore, readStoredState, storedForm } from '@/core/observableStore'
import { changedFields, followOtherTab, keepRecord } from '@/core/otherTab'
import { readStickerBlob } from '@/media/stickers/stickerBlobs'

const STORAGE_KEY = 'tremzorchat-stickers-meta'
/** Stands for a pack's id where the favourites are shown. */
export const FAVORITES_TAB_ID = 'fav'

export interface StickerEntry {
  id: string
  /** Under which its picture is kept. */
  blobKey: string
  mime: string
  name: string
}

export interface StickerPack {
  id: string
  title: string
  tgShortName?: string
  source: 'telegram' | 'files'
  createdAt: number
  /** Never empty. */
  stickers: readonly StickerEntry[]
  coverId: string
}

interface StoredStickers {
  version: 1
  packs: readonly StickerPack[]
  activePackId: string | null
  /** Ids of stickers, the latest first. */
  favorites: readonly string[]
}

interface StickerStore extends StoredStickers {
  /** Object URLs of pictures by their keys, for this run. */
  urlCache: Readonly<Record<string, string>>
  setActivePack: (id: string | null) => void
  toggleFavorite: (stickerId: string) => void
}

function readFields({ packs, activePackId, favorites }: Record<string, unknown>): StoredStickers {
  return {
    version: 1,
    packs: Array.isArray(packs) ? (packs as StickerPack[]) : [],
    activePackId: typeof activePackId === 'string' ? activePackId : null,
    favorites: Array.isArray(favorites) ? (favorites as string[]) : [],
  }
}

/** The user's packs. They live on this device only, whoever signs in. */
export const useStickerStore = observableStore<StickerStore>((set, get) => ({
  ...readFields(readStoredState(STORAGE_KEY) ?? {}),
  urlCache: {},
  setActivePack: (activePackId) => set({ activePackId }),
  toggleFavorite(stickerId) {
    const { favorites } = get()
    const others = favorites.filter((id) => id !== stickerId)
    set({ favorites: others.length < favorites.length ? others : [stickerId, ...favorites] })
  },
}))

const takeStored = keepRecord(useStickerStore, ({ version, packs, activePackId, favorites }, before) => {
  if (packs === before.packs && activePackId === before.activePackId && favorites === before.favorites) return
  keepItemAnyway(STORAGE_KEY, storedForm({ version, packs, activePackId, favorites }))
})

followOtherTab(STORAGE_KEY, (before, after) => {
  const changes = changedFields(before, after)
  const { packs, favorites } = readFields(after)
  if ('packs' in changes || 'favorites' in changes) takeStored({ packs, favorites })
})

export const coverOf = ({ stickers, coverId }: StickerPack): StickerEntry | undefined =>
  stickers.find(({ id }) => id === coverId) ?? stickers[0]

/** Makes object URLs of pictures. They show up together; those that are gone are left out. */
export async function ensurePreviewUrls(blobKeys: readonly string[], signal: AbortSignal): Promise<void> {
  const isMissing = (key: string) => !useStickerStore.getState().urlCache[key]
  const read: [key: string, picture: Blob][] = []
  for (const key of new Set(blobKeys.filter(isMissing))) {
    const picture = await readStickerBlob(key).catch(() => undefined)
    if (signal.aborted) return
    if (picture) read.push([key, picture])
  }
  const urls = read.filter(([key]) => isMissing(key)).map(([key, picture]) => [key, URL.createObjectURL(picture)])
  if (urls.length > 0)
    useStickerStore.setState(({ urlCache }) => ({ urlCache: { ...urlCache, ...Object.fromEntries(urls) } }))
}
