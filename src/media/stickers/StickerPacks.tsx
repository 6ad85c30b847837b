/*
 * Shows the packs as a row of tabs above a grid of stickers, and hands a clicked sticker with its
 * image to the parent. The packs, active tab, favourites and preview URLs come from the sticker
 * store. From these the component works out which stickers to show, an effect requests their
 * previews together with the tab covers, and the pictures take their URLs from urlCache. The
 * import form opens above the grid and can remove the same current pack.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { charactersOf } from '@/core/charactersOf'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { Chip } from '@/look/controls/Chip'
import { Icon } from '@/look/icons/Icon'
import { bringIntoView } from '@/look/controls/bringIntoView'
import { ImportForm } from '@/media/stickers/ImportForm'
import { readStickerBlob } from '@/media/stickers/stickerBlobs'
import { StickerPicture } from '@/media/stickers/StickerPicture'
import {
  coverOf,
  ensurePreviewUrls,
  FAVORITES_TAB_ID,
  type StickerEntry,
  type StickerPack,
  useStickerStore,
} from '@/media/stickers/stickerStore'
import { TELEGRAM_LINK_HOST } from '@/media/stickers/telegramPacks'

/**
 * Counted in the pieces that charactersOf returns. The tooltip keeps the full title.
 */
const MAX_TITLE_LENGTH = 14
/**
 * One shared array, since a fresh [] would differ each time the memo below is recomputed and would
 * restart the preview effect.
 */
const NONE: readonly StickerEntry[] = []

/**
 * The result keeps the order of favorites, not of the packs. Ids that no pack holds are dropped:
 * favorites c, x, a without a sticker x give c, a. If two packs hold the same id, the later pack's
 * sticker is used.
 */
function favoriteStickers(packs: readonly StickerPack[], favorites: readonly string[]): StickerEntry[] {
  const all = new Map(packs.flatMap(({ stickers }) => stickers.map((sticker) => [sticker.id, sticker])))
  return favorites.flatMap((id) => all.get(id) ?? [])
}

/** The user's packs: one of them, or the favourites of all. */
export function StickerPacks({ onSticker }: { onSticker: (sticker: StickerEntry, image: Blob) => void }) {
  const { packs, activePackId, favorites, urlCache, setActivePack, toggleFavorite } = useStickerStore()
  const [importing, setImporting] = useState(false)
  const adder = useRef<HTMLButtonElement>(null)
  const showsFavorites = activePackId === FAVORITES_TAB_ID
  // Falls back to the first pack when the active id matches none, as after a removal or on the
  // favourites tab. It is undefined only when there are no packs.
  const current = packs.find(({ id }) => id === activePackId) ?? packs[0]
  // The favourites list is a new array on each call, so without the memo every render would abort
  // the preview request and start it again.
  const shown = useMemo(
    () => (showsFavorites ? favoriteStickers(packs, favorites) : (current?.stickers ?? NONE)),
    [showsFavorites, packs, favorites, current],
  )
  useEffect(() => {
    const view = new AbortController()
    // Covers are needed for all tabs, not just the open one. A pack without a cover adds nothing.
    const covers = packs.flatMap((pack) => coverOf(pack) ?? [])
    void ensurePreviewUrls(
      [...covers, ...shown].map(({ blobKey }) => blobKey),
      view.signal,
    )
    // A change of packs or of the shown stickers, or leaving the view, cancels the earlier
    // request.
    return () => view.abort()
  }, [packs, shown])

  async function choose(sticker: StickerEntry): Promise<void> {
    const { id, blobKey, mime } = sticker
    // A failed read is treated like a missing image: the user gets the toast, and onSticker isn't
    // called.
    const image = await readStickerBlob(blobKey).catch(() => undefined)
    if (!image) return showToast('Стикер не найден в кэше – переимпортируйте пак')
    log.info('media', 'sticker click', { id, mime, type: image.type, size: image.size })
    onSticker(sticker, image)
  }

  // The form disappears along with whatever had focus inside it, so keyboard focus returns to the
  // button that opened it.
  function endImport(): void {
    setImporting(false)
    adder.current?.focus()
  }

  return (
    <div className="sticker-packs">
      <div className="sticker-bar">
        {/* A mouse has no wheel for sideways. */}
        <div className="sticker-tabs" onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}>
          {favorites.length > 0 && (
            <Chip title="Избранные стикеры" selected={showsFavorites} onClick={() => setActivePack(FAVORITES_TAB_ID)}>
              ⭐ Избранное
            </Chip>
          )}
          {packs.map((pack) => {
            // May be undefined, and then no URL is looked up and the waiting sign is passed
            // without a sticker.
            const cover = coverOf(pack)
            // Compared with current rather than the active id, so the fallback pack is marked too.
            // As current is also set on the favourites tab, that case is excluded.
            const selected = pack === current && !showsFavorites
            return (
              <Chip
                key={pack.id}
                ref={selected ? bringIntoView : undefined}
                title={`${pack.title} (${pack.stickers.length})`}
                selected={selected}
                onClick={() => setActivePack(pack.id)}
              >
                <StickerPicture
                  sticker={cover}
                  url={cover && urlCache[cover.blobKey]}
                  waiting={pack.tgShortName ? '✈️' : '📁'}
                />
                {charactersOf(pack.title).slice(0, MAX_TITLE_LENGTH).join('')}
              </Chip>
            )
          })}
        </div>
        <Chip
          ref={adder}
          title="Добавить пак"
          aria-label="Добавить пак"
          selected={importing}
          onClick={() => setImporting(!importing)}
        >
          <Icon name="plus" size={16} />
        </Chip>
      </div>
      <div className="sticker-page">
        {importing && <ImportForm current={current} onImported={endImport} />}
        {shown.length > 0 ? (
          <ul className="sticker-grid">
            {shown.map((sticker) => {
              // Favourites go by sticker id, the key that favoriteStickers looks up. On the
              // favourites tab a sticker therefore leaves the grid as soon as its id leaves the
              // list.
              const isFavorite = favorites.includes(sticker.id)
              // The button holds just a picture, so a nameless sticker is announced by its id.
              const label = sticker.name || sticker.id
              return (
                <li key={sticker.id}>
                  <button type="button" title={label} aria-label={label} onClick={() => void choose(sticker)}>
                    <StickerPicture sticker={sticker} url={urlCache[sticker.blobKey]} waiting="…" />
                  </button>
                  <button
                    type="button"
                    className="sticker-star"
                    aria-pressed={isFavorite}
                    title={isFavorite ? 'Убрать из избранного' : 'В избранное'}
                    onClick={() => toggleFavorite(sticker.id)}
                  >
                    {isFavorite ? '★' : '☆'}
                  </button>
                </li>
              )
            })}
          </ul>
        ) : (
          !importing && (
            <p className="sticker-empty">
              {current || showsFavorites
                ? 'Нет избранных. Наведи на стикер и нажми ★'
                : `Нет стикеров. Нажмите + и вставьте ссылку ${TELEGRAM_LINK_HOST}/addstickers/…`}
            </p>
          )
        )}
      </div>
    </div>
  )
}
