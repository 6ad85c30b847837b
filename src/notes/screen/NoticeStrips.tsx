/*
 * Shows strips above the notes for what stands between the user and a saved text: storage that
 * didn't open, no right to write, a question about old notes, and a failed save. Each strip
 * follows from the workspace state at render, so it leaves when that state changes and not when
 * its button is pressed. Blocked storage hides the writer and save strips, and the save strip also
 * waits for a ready writer, so of these three only the first cause is named. The question about
 * old notes stands outside that order and can show beside any of them.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { Notice } from '@/look/controls/Notice'
import { answerLegacyQuestion, retrySave, retryStorage } from '@/notes/screen/vaultActions'
import { isStorageBlocked, isWritingBlocked, useShown, useWorkspace } from '@/notes/screen/workspace'
import { legacyNotes } from '@/notes/store/legacyNotes'

/**
 * Holds only the states that have words of their own. The loose key type lets any state be looked
 * up, and one without an entry gets the general text after ??.
 */
const STORAGE_TEXTS: Record<string, string> = {
  unsupported: 'Эта версия хранилища пока не поддерживается',
  unavailable: 'Хранилище недоступно',
}
/**
 * Has no general text to fall back on: its keys are the type of WriterStrip's prop. A new writer
 * state besides "ready" must get a text here, or the strip's use below no longer passes the type
 * check.
 */
const WRITER_TEXTS = {
  checking: 'Проверяем доступ к записи…',
  busy: 'Заметки открыты для записи в другом окне',
  unavailable: 'Безопасная запись недоступна',
}
/**
 * A state such as "error", which the note actions set when a change throws, has no entry and gets
 * the general text.
 */
const SAVE_TEXTS: Record<string, string> = {
  conflict: 'В другом окне изменились заметки. Текущая версия осталась здесь.',
  quota: 'Не сохранилось – мало места',
}

/** Usually over before anybody could read it: then the page would only jump. */
function Later({ children }: { children: ReactNode }) {
  const [due, setDue] = useState(false)
  // Nothing is drawn for the first 300 ms. If the state moves on before that, the cleanup stops
  // the timer and the strip was never seen. The empty list means one wait for each mount: new
  // children don't start it again.
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), 300)
    return () => clearTimeout(timer)
  }, [])
  return due ? children : null
}

/**
 * Only "checking" comes without a button, since its outcome is still open; "busy" and
 * "unavailable" let the user ask for the right to write again.
 */
function WriterStrip({ writerState }: { writerState: keyof typeof WRITER_TEXTS }) {
  const workspace = useWorkspace()
  const strip = (
    <Notice
      action={
        writerState !== 'checking' && (
          <Button small onClick={() => void workspace.requestWriter()}>
            Разрешить запись
          </Button>
        )
      }
    >
      {WRITER_TEXTS[writerState]}
      <HelpPopover title="Одно окно для записи">
        Чтение и выгрузка доступны. Для правок закройте другое окно заметок и повторите попытку. Если безопасная запись
        недоступна, обновите приложение или браузер.
      </HelpPopover>
    </Notice>
  )
  // Only the check is held back. When it turns into "busy", the root changes from Later to the
  // strip itself, so Later goes with its timer and the message shows at once.
  return writerState === 'checking' ? <Later>{strip}</Later> : strip
}

function LegacyStrip({ blocked }: { blocked: boolean }) {
  const workspace = useWorkspace()
  // Both answers take the same way and differ only in the flag. The strip isn't hidden here: it
  // stands for as long as legacyAsked does.
  const answer = (yes: boolean) => void answerLegacyQuestion(workspace, yes)
  return (
    <div role="group" aria-label="Старые заметки">
      <Notice
        action={
          <>
            <Button small disabled={blocked} onClick={() => answer(true)}>
              Да
            </Button>
            <Button small disabled={blocked} onClick={() => answer(false)}>
              Нет
            </Button>
          </>
        }
      >
        Эти заметки ваши?
        <HelpPopover title="Откуда заметки">
          <p>На устройстве нашлись заметки прежней версии ({legacyNotes().length}), без привязки к аккаунту.</p>
          <p>
            «Да» – они станут вашими, другие аккаунты их не увидят. «Нет» – останутся тому, чьи они; передумать можно в
            корзине.
          </p>
        </HelpPopover>
      </Notice>
    </div>
  )
}

/** What keeps notes from being saved, and the way out. */
export function NoticeStrips() {
  const workspace = useWorkspace()
  const storageState = useShown((state) => state.storageState)
  const writerState = useShown((state) => state.writerState)
  const saveState = useShown((state) => state.saveState)
  const legacyAsked = useShown((state) => state.legacyAsked)
  // The two flags have different work: storageBlocked decides which strips show, while blocked
  // only disables the answers about the old notes.
  const storageBlocked = useShown(isStorageBlocked)
  const blocked = useShown(isWritingBlocked)
  return (
    <div className="notes-strips">
      {storageBlocked && (
        <Notice
          tone="error"
          action={
            <Button small onClick={() => void retryStorage(workspace)}>
              Повторить
            </Button>
          }
        >
          {STORAGE_TEXTS[storageState] ?? 'Хранилище не открылось'}
          <HelpPopover title="Исходные данные">
            Исходные данные не заменены пустыми заметками. Запись остановлена. Не очищайте данные приложения; для
            восстановления нужна копия исходного хранилища.
          </HelpPopover>
        </Notice>
      )}
      {!storageBlocked && writerState !== 'ready' && <WriterStrip writerState={writerState} />}
      {legacyAsked && <LegacyStrip blocked={blocked} />}
      {saveState !== 'ok' && !storageBlocked && writerState === 'ready' && (
        <Notice
          tone="error"
          action={
            <Button small onClick={() => void retrySave(workspace)}>
              Повторить запись
            </Button>
          }
        >
          {SAVE_TEXTS[saveState] ?? 'Не сохранилось'}
          <HelpPopover title="Что делать">
            {saveState === 'conflict' ? (
              <>
                <p>«Повторить запись» соединит обе версии: ни один текст не пропадёт.</p>
                <p>
                  Выгрузите черновик, прежде чем закрывать окно. Другая версия не перезаписана. После сохранения копии
                  откройте заметки заново.
                </p>
              </>
            ) : (
              'Текст остался на экране. Освободите место: выгрузите заметки или удалите лишнее. Запись повторится при следующей правке.'
            )}
          </HelpPopover>
        </Notice>
      )}
    </div>
  )
}
