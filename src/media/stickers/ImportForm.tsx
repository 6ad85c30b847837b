/*
 * A form that imports stickers from a Telegram link or from chosen files, and can delete the pack
 * on view. Both imports go through closeWhen, which tells the parent only after a true result, so
 * a failed one leaves the form open with its input. The busy flag, progress and error come from
 * useStickerImport, while the component itself holds just the two text fields.
 */
import { useRef, useState } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { bringIntoView } from '@/look/controls/bringIntoView'
import { importStickerFiles, importTelegramPack, useStickerImport } from '@/media/stickers/stickerImport'
import { removePack } from '@/media/stickers/stickerPacks'
import type { StickerPack } from '@/media/stickers/stickerStore'
import { TELEGRAM_LINK_HOST } from '@/media/stickers/telegramPacks'

/**
 * This only filters the file dialog, and a user can still pick something else, so the import can
 * receive other types.
 */
const ACCEPTED = 'image/*,video/webm,.webp,.png,.gif,.jpg,.jpeg,.webm'

interface ImportFormProps {
  /** The pack on view, which can be removed here. */
  current: StickerPack | undefined
  /** A new pack is there. */
  onImported: () => void
}

export function ImportForm({ current, onImported }: ImportFormProps) {
  const { busy, progress, error } = useStickerImport()
  const [link, setLink] = useState('')
  const [title, setTitle] = useState('')
  const chooser = useRef<HTMLInputElement>(null)

  // Callers drop the returned promise with void, so a failed import has to resolve to false: a
  // rejection would surface as unhandled.
  const closeWhen = async (imported: Promise<boolean>) => {
    if (await imported) onImported()
  }
  // The pack comes as an argument, so the one named in the question is the one removed, even if
  // current changes while the dialog is open.
  async function remove(pack: StickerPack): Promise<void> {
    if (await confirmAction(`Удалить пак «${pack.title}»?`, 'Удалить', { danger: true })) await removePack(pack.id)
  }

  return (
    <form
      className="sticker-import"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and reload the page.
        event.preventDefault()
        void closeWhen(importTelegramPack(link, title))
      }}
    >
      <p>
        <strong>Из Telegram:</strong> вставь ссылку <code>{`${TELEGRAM_LINK_HOST}/addstickers/ИмяПака`}</code> или short
        name. Нужен токен своего бота в Параметры → Стикеры: встроенного нет. Скачивается через прокси Tremzor, если он
        не отвечает – напрямую.
      </p>
      <Field
        label="Ссылка на пак"
        hideLabel
        placeholder={`https://${TELEGRAM_LINK_HOST}/addstickers/PackName`}
        value={link}
        disabled={busy}
        onChange={({ target }) => setLink(target.value)}
      />
      <Field
        label="Название"
        hideLabel
        placeholder="Название (опционально)"
        value={title}
        disabled={busy}
        onChange={({ target }) => setTitle(target.value)}
      />
      <div className="ui-buttons">
        <Button type="submit" busy={busy} disabled={!link.trim()}>
          {busy ? progress || 'Импорт…' : '⬇️ Скачать из Telegram'}
        </Button>
        <Button disabled={busy} onClick={() => chooser.current?.click()}>
          Файлы…
        </Button>
        {current && (
          <Button kind="danger" disabled={busy} onClick={() => void remove(current)}>
            Удалить пак
          </Button>
        )}
      </div>
      <p>
        Числовые id (owner/pack) Bot API не принимает – нужна ссылка addstickers. Анимированные .tgs кладутся как превью
        webp.
      </p>
      {error && (
        <p ref={bringIntoView} className="ui-field-error" role="alert">
          {error}
        </p>
      )}
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        accept={ACCEPTED}
        onChange={({ target }) => {
          // Copied into an array first, because clearing the input's value also empties its file
          // list.
          const files = [...(target.files ?? [])]
          // With the old value kept, choosing the same file again would fire no change event.
          target.value = ''
          // An empty choice starts no import. The typed title and link go along with the files.
          if (files.length > 0) void closeWhen(importStickerFiles(files, link, title))
        }}
      />
    </form>
  )
}
