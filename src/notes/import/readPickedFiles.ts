import {
  IMPORT_MAX_FILE_BYTES,
  IMPORT_MAX_FILES,
  IMPORT_MAX_TOTAL_BYTES,
  type ImportSource,
  isMarkdownFile,
} from '@/notes/import/mergeMarkdownImport'

/** Something to tell the user; nothing was read. */
export class ImportRefusal extends Error {}

async function readText(file: File): Promise<string | undefined> {
  const bytes = await file.arrayBuffer()
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return undefined // in another encoding: as UTF-8 it would be full of "�"
  }
}

/** Reads the Markdown files of a picked set, one after the other. `check` throws once nobody waits any more. */
export async function readPickedFiles(
  picked: readonly File[],
  { fromFolder, keepName, check }: { fromFolder: boolean; keepName: boolean; check: () => void },
): Promise<ImportSource[]> {
  const files = picked.filter(({ name }) => isMarkdownFile(name))
  if (files.length === 0) throw new ImportRefusal('В выбранном наборе нет Markdown-файлов')
  const total = files.reduce((sum, { size }) => sum + size, 0)
  if (
    files.length > IMPORT_MAX_FILES ||
    total > IMPORT_MAX_TOTAL_BYTES ||
    files.some(({ size }) => size > IMPORT_MAX_FILE_BYTES)
  )
    throw new ImportRefusal('Набор слишком большой. Выберите несколько папок по очереди.')
  if (fromFolder && files.some(({ webkitRelativePath }) => !webkitRelativePath.includes('/')))
    throw new ImportRefusal(
      'Устройство не передало пути папок. Можно выбрать отдельные файлы или импортировать папку на компьютере.',
    )
  const sources: ImportSource[] = []
  for (const file of files) {
    const body = await readText(file)
    check()
    const inside = file.webkitRelativePath
    const path = !fromFolder ? file.name : keepName ? inside : inside.slice(inside.indexOf('/') + 1)
    sources.push({ path, body, updated: file.lastModified })
  }
  return sources
}
