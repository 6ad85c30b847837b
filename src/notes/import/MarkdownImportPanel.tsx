import { type ChangeEvent, useEffect, useRef, useState } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { showToast } from '@/core/notify/toast'
import { requestGeneration } from '@/core/requestGeneration'
import { Button } from '@/look/controls/Button'
import { Switch } from '@/look/controls/Switch'
import { importConflictTexts, type ImportResult, mergeMarkdownImport } from '@/notes/import/mergeMarkdownImport'
import { ImportRefusal, readPickedFiles } from '@/notes/import/readPickedFiles'
import type { NotesVault } from '@/notes/store/vaultFormat'

interface ImportPanelProps {
  getVault: () => NotesVault
  /** False: the notes are others by now, or can't be written. */
  onApply: (base: NotesVault, next: NotesVault) => boolean
  disabled: boolean
}

interface Preview {
  base: NotesVault
  result: ImportResult
}

const SHOWN_CONFLICTS = 8

function ImportPreview({ result }: { result: ImportResult }) {
  const { added, placed, unchanged, skipped, conflicts } = result
  const others = conflicts.length - SHOWN_CONFLICTS
  return (
    <div className="notes-import-preview" role="group" aria-label="Итог импорта">
      <p>
        Новые: {added} · Найдены папки: {placed} · Уже есть: {unchanged}
      </p>
      {skipped > 0 && <p>Без совпадения: {skipped}</p>}
      {conflicts.length > 0 && (
        <>
          <p>Требуют внимания: {conflicts.length}</p>
          <ul>
            {conflicts.slice(0, SHOWN_CONFLICTS).map(({ path, reason }, index) => (
              <li key={index}>
                {path && `${path} · `}
                {importConflictTexts[reason]}
              </li>
            ))}
          </ul>
          {others > 0 && <p>Ещё {others}</p>}
        </>
      )}
    </div>
  )
}

export function MarkdownImportPanel({ getVault, onApply, disabled }: ImportPanelProps) {
  const [open, setOpen] = useState(false)
  const [keepName, setKeepName] = useState(false)
  const [existingOnly, setExistingOnly] = useState(false)
  const [reading, setReading] = useState(false)
  const [message, setMessage] = useState('')
  const [preview, setPreview] = useState<Preview>()
  const [readings] = useState(requestGeneration)
  const folderInput = useRef<HTMLInputElement>(null)
  const filesInput = useRef<HTMLInputElement>(null)
  useEffect(() => readings.retire, [readings])

  const read = async (picked: readonly File[], fromFolder: boolean) => {
    if (disabled || picked.length === 0) return
    const isWanted = readings.begin()
    setReading(true)
    setMessage('')
    setPreview(undefined)
    try {
      const check = () => {
        if (!isWanted()) throw new ImportRefusal('')
      }
      const sources = await readPickedFiles(picked, { fromFolder, keepName, check })
      check()
      const base = getVault()
      setPreview({ base, result: mergeMarkdownImport(base, sources, { existingOnly }) })
    } catch (error) {
      if (!isWanted()) return
      const refused = error instanceof ImportRefusal
      if (!refused) reportLocalError('zozazud', 'import')
      setMessage(refused ? error.message : 'Не удалось прочитать Markdown. Выберите файлы ещё раз.')
    }
    if (isWanted()) setReading(false)
  }

  const onPick = (fromFolder: boolean) => (event: ChangeEvent<HTMLInputElement>) => {
    const files = [...(event.target.files ?? [])]
    event.target.value = '' // the same set can be picked again
    void read(files, fromFolder)
  }

  const toggle = () => {
    readings.retire()
    setReading(false)
    setMessage('')
    setPreview(undefined)
    setOpen(!open)
  }

  const apply = ({ base, result }: Preview) => {
    if (onApply(base, result.vault)) {
      toggle() // a phone has room for it or for the notes
      showToast('Импорт применён. Состояние сохранения видно в заметках.')
      return
    }
    setPreview(undefined)
    setMessage('Заметки изменились или запись недоступна. Выберите тот же набор ещё раз.')
  }

  const choose = (set: (value: boolean) => void) => (value: boolean) => {
    set(value)
    setPreview(undefined)
  }

  return (
    <>
      <Button small kind="plain" aria-expanded={open} disabled={disabled && !open} onClick={toggle}>
        Импорт Markdown
      </Button>
      {open && (
        <section className="notes-import" aria-label="Импорт Markdown">
          <p>
            Выберите папку исходных заметок. Zozazud сохранит вложенные папки и сопоставит точные совпадения с вашими
            заметками.
          </p>
          <Switch
            label="Сохранить имя выбранной папки"
            checked={keepName}
            disabled={reading}
            onChange={choose(setKeepName)}
          />
          <Switch
            label="Только восстановить папки"
            checked={existingOnly}
            disabled={reading}
            onChange={choose(setExistingOnly)}
          />
          <div className="ui-buttons">
            <Button small disabled={disabled || reading} onClick={() => folderInput.current?.click()}>
              Выбрать папку
            </Button>
            <Button small disabled={disabled || reading} onClick={() => filesInput.current?.click()}>
              Выбрать файлы
            </Button>
          </div>
          <input
            ref={folderInput}
            type="file"
            hidden
            multiple
            // Only this name makes it a picker of folders.
            {...{ webkitdirectory: '' }}
            aria-label="Папка с заметками"
            onChange={onPick(true)}
          />
          <input
            ref={filesInput}
            type="file"
            hidden
            multiple
            accept=".md,.markdown"
            aria-label="Файлы Markdown"
            onChange={onPick(false)}
          />
          {reading && <p role="status">Читаем файлы…</p>}
          {message && <p role="status">{message}</p>}
          {preview && (
            <>
              <ImportPreview result={preview.result} />
              {preview.result.vault !== preview.base && (
                <Button disabled={disabled} onClick={() => apply(preview)}>
                  Применить импорт
                </Button>
              )}
            </>
          )}
        </section>
      )}
    </>
  )
}
