import { toBase64Url } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import type { BridgeResult, SavedFile, SaveFileRequest } from '@/core/platform/bridgeTypes'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import { safeDownloadName, splitFileName } from '@/core/platform/safeFileName'
import type { ChatMessage } from '@/core/session/chatMessage'
import { taskQueue } from '@/core/taskQueue'

interface Place {
  path: string
  /** The app's private files, or its folder that other apps can see. */
  directory: 'DATA' | 'EXTERNAL'
}

/** The Android app's file plugin. Every call rejects when it fails. */
export interface Filesystem {
  readdir(folder: Place): Promise<{ files: { name: string }[] }>
  mkdir(folder: Place & { recursive: boolean }): Promise<unknown>
  readFile(file: Place & { encoding: 'utf8' }): Promise<{ data: string }>
  /** Without an encoding the data is base64. */
  writeFile(file: Place & { data: string; encoding?: 'utf8' }): Promise<{ uri: string }>
  /** Replaces a file that has the new name already. */
  rename(files: { from: string; to: string; directory: Place['directory'] }): Promise<unknown>
  deleteFile(file: Place): Promise<unknown>
}

const MAX_NAME_BYTES = 255

/** Two changes of one chat must not meet half-way, nor two files that want the same free name. */
const historyTasks = taskQueue()
const saveTasks = taskQueue()

function filesystem(): Filesystem {
  const plugin = nativePlugin<Filesystem>('Filesystem')
  if (!plugin) throw new Error('Filesystem unavailable')
  return plugin
}

const utf8 = (text: string) => new TextEncoder().encode(text)

/** Letters, digits, "-" and "_" only. Stored chats are found by it. */
export const historyFileName = (text: string): string => toBase64Url(utf8(text))

const accountFolder = (account: string) => `history/${historyFileName(account)}`
const chatFile = (account: string, chatKey: string) => `${accountFolder(account)}/${historyFileName(chatKey)}.json`

const draftOf = (path: string) => `${path}.tmp`

/** It fails for a folder that exists; one that can't be made shows in the next call. */
const makeFolder = (folder: Place) =>
  filesystem()
    .mkdir({ ...folder, recursive: true })
    .catch(() => {})

type StoredChat = [key: string, messages: ChatMessage[]]

async function readChat(folder: string, name: string): Promise<StoredChat[]> {
  try {
    const { data } = await filesystem().readFile({ path: `${folder}/${name}`, directory: 'DATA', encoding: 'utf8' })
    const { key, messages } = JSON.parse(data) as { key?: unknown; messages?: unknown }
    return typeof key === 'string' && key && Array.isArray(messages) ? [[key, messages as ChatMessage[]]] : []
  } catch (error) {
    log.warn('history', 'android read chat failed', { name, error: errorText(error) })
    return []
  }
}

/** Reads every stored chat of an account, leaving out those that can't be read. */
export async function historyGetAll(account: string): Promise<BridgeResult & { chats: Record<string, ChatMessage[]> }> {
  try {
    const folder: Place = { path: accountFolder(account), directory: 'DATA' }
    await makeFolder(folder)
    const { files } = await filesystem().readdir(folder)
    const names = files.map(({ name }) => name).filter((name) => name.endsWith('.json'))
    const chats = await Promise.all(names.map((name) => readChat(folder.path, name)))
    return { ok: true, chats: Object.fromEntries(chats.flat()) }
  } catch (error) {
    return { ok: false, chats: {}, error: errorText(error) }
  }
}

async function answered(task: () => Promise<unknown>): Promise<BridgeResult> {
  try {
    await historyTasks(task)
    return { ok: true }
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}

export function historyPut(account: string, chatKey: string, messages: ChatMessage[]): Promise<BridgeResult> {
  return answered(async () => {
    await makeFolder({ path: accountFolder(account), directory: 'DATA' })
    const path = chatFile(account, chatKey)
    const data = JSON.stringify({ key: chatKey, messages })
    // The app may be killed while it writes: the chat stays whole until its new file is.
    const draft = draftOf(path)
    await filesystem().writeFile({ path: draft, directory: 'DATA', data, encoding: 'utf8' })
    await filesystem().rename({ from: draft, to: path, directory: 'DATA' })
  })
}

export function historyDelete(account: string, chatKey: string): Promise<BridgeResult> {
  return answered(async () => {
    const path = chatFile(account, chatKey)
    const leftover = filesystem().deleteFile({ path: draftOf(path), directory: 'DATA' })
    await leftover.catch(() => {}) // there is one only after a kill
    await filesystem().deleteFile({ path, directory: 'DATA' })
  })
}

/** The name, or with " (2)", " (3)" before its extension; short enough in bytes, of which Cyrillic needs two each. */
function unusedName(fileName: string, used: ReadonlySet<string>): string {
  const [stem, extension] = splitFileName(fileName)
  const letters = Array.from(stem)
  for (let copy = 1; ; copy++) {
    const ending = copy === 1 ? extension : ` (${copy})${extension}`
    while (utf8(letters.join('') + ending).length > MAX_NAME_BYTES) letters.pop()
    const name = letters.join('') + ending
    if (!used.has(name.toLowerCase())) return name
  }
}

/** Saves a file into the folder that the user sees. */
export async function saveFile({ fileName, dataBase64 }: SaveFileRequest): Promise<SavedFile> {
  try {
    return await saveTasks(async () => {
      const folder: Place = { path: 'TremzorChat', directory: 'EXTERNAL' }
      await makeFolder(folder)
      const { files } = await filesystem().readdir(folder)
      const used = new Set(files.map(({ name }) => name.toLowerCase()))
      const path = `${folder.path}/${unusedName(safeDownloadName(fileName, Date.now()), used)}`
      const { uri } = await filesystem().writeFile({ path, directory: 'EXTERNAL', data: dataBase64 })
      const bytes = Math.floor((dataBase64.length * 3) / 4)
      log.info('ui', 'android file saved', { uri, bytes })
      return { ok: true, path: uri, bytes }
    })
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}
