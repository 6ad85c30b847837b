/*
 * Turns notes into one file, a ZIP with a Markdown file for each note or a single joined Markdown
 * text, and hands it to the platform to save. `saveExport` is the way in: it fixes the current
 * time, has the bytes built in memory, then picks the bridge or a browser download. For a ZIP, the
 * file names are settled before any body is written, because links are rewritten to those names.
 */
import { type Bytes, toBase64 } from '@/core/bytes'
import { platformBridge, type SavedFile } from '@/core/platform/bridgeTypes'
import { downloadBlob } from '@/core/platform/webSaveFile'
import { archiveNames } from '@/notes/export/archiveNames'
import { zipStored } from '@/notes/export/zipStored'
import type { Note } from '@/notes/store/vaultFormat'
import { titleOf } from '@/notes/text/noteContext'
import { factsOf } from '@/notes/text/noteFacts'
import { buildTitleIndex, resolveNoteTarget } from '@/notes/text/titleIndex'
import { rewriteLinkTargets } from '@/notes/text/wikiLinks'

export type ExportFormat = 'zip' | 'md'

/**
 * A number that is NaN or out of range gives an invalid Date, on which `toISOString` throws;
 * callers get undefined and choose their own fallback.
 */
const validTime = (time: number): Date | undefined => {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? undefined : date
}

/** What an archive can say. */
function clampZipTime(time: Date): Date {
  // A ZIP date keeps its year in seven bits counted from 1980, so 2107 is the last one that fits.
  if (time.getFullYear() < 1980) return new Date(1980, 0, 1)
  return time.getFullYear() > 2107 ? new Date(2107, 11, 31, 23, 59, 58) : time
}

/**
 * `text` lets the ZIP put in a body with rewritten links while the header still comes from the
 * note. `JSON.stringify` escapes quotes and line breaks, so a title stays on its one header line.
 */
export function noteToMarkdown({ title, id, folder, updated, body }: Note, text = body): string {
  const time = updated ? validTime(updated) : undefined
  const lines = [
    '---',
    `title: ${JSON.stringify(title)}`,
    `id: ${JSON.stringify(id)}`,
    ...(folder ? [`folder: ${JSON.stringify(folder)}`] : []),
    ...(time ? [`updated: ${time.toISOString()}`] : []),
    '---',
    '',
    text,
  ]
  return lines.join('\n')
}

/** All notes one after the other. */
export const bundleMarkdown = (notes: readonly Note[]): string =>
  `${notes.map((note) => `# ${titleOf({ title: note.title.trim() })}\n\n${note.body}`.trimEnd()).join('\n\n---\n\n')}\n`

/** One file for each note, in its folders; links lead to the files. */
function notesZip(notes: readonly Note[], now: number): Bytes {
  // The map is keyed by the note objects themselves, so lookups need these same objects and not
  // copies.
  const names = archiveNames(notes)
  const byId = new Map(notes.map((note) => [note.id, note]))
  const index = buildTitleIndex(notes)
  const exportTime = validTime(now) ?? new Date(0)
  // A target that doesn't resolve to one note yields undefined instead of a file name.
  const newTarget = (target: string) => {
    const resolution = resolveNoteTarget(index, target)
    return resolution.kind === 'resolved' ? names.get(byId.get(resolution.id)!) : undefined
  }
  return zipStored(
    notes.map((note) => ({
      name: names.get(note)!,
      data: new TextEncoder().encode(
        noteToMarkdown(note, rewriteLinkTargets(note.body, factsOf(note).links, newTarget).body),
      ),
      time: clampZipTime((note.updated && validTime(note.updated)) || exportTime),
    })),
  )
}

/**
 * The date in the name is the UTC day, which near midnight can differ from the local one.
 */
function exportFile(notes: readonly Note[], format: ExportFormat, now: number) {
  const name = `zozazud-${(validTime(now) ?? new Date(0)).toISOString().slice(0, 10)}`
  return format === 'zip'
    ? { name: `${name}.zip`, mime: 'application/zip', data: notesZip(notes, now) }
    : { name: `${name}.md`, mime: 'text/markdown', data: new TextEncoder().encode(bundleMarkdown(notes)) }
}

export async function saveExport(notes: readonly Note[], format: ExportFormat): Promise<SavedFile> {
  const { name, mime, data } = exportFile(notes, format, Date.now())
  const bridge = platformBridge()
  // The bridge takes the bytes as base64 text. Without it, `ok` means only that the download was
  // handed over.
  if (bridge?.saveFile) return bridge.saveFile({ dataBase64: toBase64(data), fileName: name, mime })
  downloadBlob(name, new Blob([data], { type: mime }))
  return { ok: true }
}
