import { russianOrder } from '@/core/russianOrder'
import type { Note } from '@/notes/store/vaultFormat'

export interface FolderEntry {
  path: string
  /** Its last part. */
  title: string
  /** Empty at the top. */
  parent: string
  /** The notes in it and below. */
  count: number
}

export const parentFolder = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')))

/** The empty filter means the notes without a folder. */
export const inFolder = (filter: string, folder = ''): boolean =>
  filter ? folder === filter || folder.startsWith(`${filter}/`) : !folder

export function listFolders(notes: readonly Note[]): FolderEntry[] {
  const counts = new Map<string, number>()
  for (const { folder } of notes)
    for (let path = folder ?? ''; path; path = parentFolder(path)) counts.set(path, (counts.get(path) ?? 0) + 1)
  return [...counts]
    .map(([path, count]) => ({ path, title: path.slice(path.lastIndexOf('/') + 1), parent: parentFolder(path), count }))
    .toSorted((a, b) => russianOrder.compare(a.path, b.path))
}
