// What the desktop shell does for the program: one function for each member of its bridge.
import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import {
  appendFileSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join, parse } from 'node:path'
import type { FetchRequest, SavedAccountRecord } from '../src/core/platform/bridgeTypes'
import { netFetch, type ShellNetwork } from './netFetch'
import { fileNameFor, readJson, secretBox, writeWhole } from './shellFolder'

/** Tells the page of an event of the shell. */
export type Tell = (
  event:
    | 'windowMode'
    | 'windowMaximized'
    | 'notifyClick'
    | 'osResume'
    | 'updateState'
    | 'treVoicePause'
    | 'treDesktopOpen'
    | 'treDesktopEnabled',
  value?: unknown,
) => void

/**
 * Derived from the object the function below returns, so adding, renaming or retyping a member
 * there changes this type for its users too.
 */
export type ShellMembers = ReturnType<typeof shellMembers>

/**
 * Each group of members gets the same folder and keeps its own state in a closure, so open
 * streams, the radar's last probe and the window's state live as long as one returned object and
 * start anew with the next call. The groups are spread into one flat object: if two used the same
 * member name, the later one would win.
 */
export function shellMembers(folder: string, network: ShellNetwork, tell: Tell) {
  // Must come before the members are used: the log writer appends without creating a folder, and
  // would throw in a missing one.
  mkdirSync(folder, { recursive: true })
  return {
    ...profileMembers(folder),
    ...historyMembers(folder),
    ...keyMembers(folder),
    ...passwordMembers(folder),
    ...avatarMembers(folder),
    ...fileMembers(folder),
    ...windowMembers(tell),
    ...updateMembers,
    ...radarMembers(),
    profilePath: () => join(folder, 'profile.json'),
    logPath: () => join(folder, 'log.txt'),
    logWrite: logWriter(folder),
    netFetch: (request: FetchRequest) => netFetch(request, network),
    linkReferenceTime: () => Date.now(),
  }
}

/**
 * One shared object is the answer of many members, so nobody may add fields to it or change it.
 */
const ok = { ok: true }

/**
 * 10 × 1024 × 1024 = 10,485,760 bytes.
 */
const LOG_LIMIT = 10 * 1024 ** 2

/** The log of a full file goes on in a new one; the one before stays beside it. */
function logWriter(folder: string) {
  const path = join(folder, 'log.txt')
  return (line: string) => {
    // A log that doesn't exist yet counts as 0 bytes. The size is taken before the line is added,
    // so a file may pass the limit by its last line and is moved at the next one.
    const isFull = (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LOG_LIMIT
    // The rename replaces an earlier log.before.txt, so no more than two logs are kept.
    if (isFull) renameSync(path, join(folder, 'log.before.txt'))
    appendFileSync(path, `${line}\n`)
  }
}

/** This shell is always up to date. */
const updateMembers = {
  updateGetState: () => ({ status: 'none' }),
  updateCheck: () => ok,
  updateDownload: () => ok,
  updateInstall: () => ok,
}

/** Measures nothing: whatever it is asked, the network is open. */
function radarMembers() {
  let enabled = true
  let account = ''
  // Zero means not probed yet; the status then gives an empty verdict instead of BS_OFF.
  let lastProbeAt = 0
  return {
    radarSetEnabled: (on: boolean) => void (enabled = on),
    radarSetAccount: (name: string) => void (account = name),
    radarGetStatus: () => ({
      enabled,
      account,
      lastProbeAt,
      lastVerdict: lastProbeAt ? 'BS_OFF' : '',
      lastOperator: 'devshell',
      lastReport: '',
      history: '',
      queued: 0,
    }),
    radarProbe() {
      lastProbeAt = Date.now()
      return {
        who: account,
        timestamp: new Date().toISOString(),
        operator: 'devshell',
        isCellular: false,
        isWifi: false,
        isVpn: false,
        verdictCode: 'BS_OFF',
        verdictLabel: 'БС ВЫКЛ (заграница открыта)',
        targets: [{ label: 'A messenger ', hit: { ok: true, ms: 12, detail: 'HTTPS ok' } }],
        rawReport: '',
      }
    },
  }
}

/** Every answer about files is a record: the page sees no exception. */
function answered<A extends unknown[], T extends object>(work: (...args: A) => T) {
  // Catches only what is thrown while the work runs. A promise that failed later would pass
  // through unseen, so the work given here has to be synchronous.
  return (...args: A): T | { ok: false; error: string } => {
    try {
      return work(...args)
    } catch (error) {
      return { ok: false, error: error instanceof Error ? error.message : String(error) }
    }
  }
}

interface ProfileFile {
  settings?: unknown
  /** Sealed, because it may hold a password. */
  account?: string
}

/**
 * Settings and account share one file. Each save reads the file, replaces its own half and writes
 * the whole again, so the other half survives.
 */
function profileMembers(folder: string) {
  const path = join(folder, 'profile.json')
  const secrets = secretBox(folder)
  const read = () => (readJson(path) ?? {}) as ProfileFile
  const write = (profile: ProfileFile) => {
    writeWhole(path, JSON.stringify(profile))
    return ok
  }
  return {
    profileLoad() {
      const { settings = {}, account } = read()
      // An account that was never saved, or was cleared, is told as null; the sealed text itself
      // doesn't leave this function.
      return { path, settings, account: account === undefined ? null : secrets.open(account) }
    },
    profileSaveSettings: (settings: unknown) => write({ ...read(), settings }),
    profileSaveAccount({ password, ...account }: SavedAccountRecord) {
      // The password is split off first and joins the sealed record only if rememberPassword is
      // set. With { rememberPassword: false, password: 'x' }, no 'x' is written, sealed or not.
      return write({ ...read(), account: secrets.seal(account.rememberPassword ? { ...account, password } : account) })
    },
    // Leaving the account out is what removes it, as the file is written whole.
    profileClearAccount: () => write({ settings: read().settings }),
  }
}

const historyFolder = (folder: string, account: string) => join(folder, 'history', fileNameFor(account))

/**
 * An account without a folder simply has no chats. Files with other endings are passed over.
 */
function chatFiles(folder: string, account: string): string[] {
  const place = historyFolder(folder, account)
  const names = existsSync(place) ? readdirSync(place) : []
  return names.filter((name) => name.endsWith('.json')).map((name) => join(place, name))
}

/**
 * `historyGetAll` for the socket: each chat leaves as the bytes of its file. Years of texts in one answer would hold up
 * first the shell and then the page, just when it starts.
 */
export const handOverChats = answered((folder: string, account: string, send: (chatJson: Buffer) => void) => {
  for (const path of chatFiles(folder, account)) {
    const file = readFileSync(path)
    // Latin-1 makes one character of each byte, and the JSON syntax itself is plain ASCII, so the
    // structure is checked correctly though the texts come out garbled. The result is thrown away.
    JSON.parse(file.toString('latin1')) // throws over a damaged one; as UTF-8 it takes several times as long
    // Broken UTF-8 passes the check above; decoding puts replacement characters for the bad bytes,
    // so what is sent is valid UTF-8 either way.
    send(isUtf8(file) ? file : Buffer.from(file.toString('utf8')))
  }
  // The chats have already left through send, hence the empty record. If a file throws, those
  // before it have been sent all the same, and the answer is an error.
  return { ok: true, chats: {} }
})

function historyMembers(folder: string) {
  const fileOf = (account: string, chat: string) => join(historyFolder(folder, account), `${fileNameFor(chat)}.json`)
  return {
    historyGetAll: answered((account: string) => {
      const chats = chatFiles(folder, account).map((path) => readJson(path) as { key: string; messages: unknown[] })
      return { ok: true, chats: Object.fromEntries(chats.map(({ key, messages }) => [key, messages])) }
    }),
    historyPut: answered((account: string, chat: string, messages: unknown[]) => {
      // The chat's key goes into the file, because historyGetAll takes it from there and not from
      // the file name.
      writeWhole(fileOf(account, chat), JSON.stringify({ key: chat, messages }))
      return ok
    }),
    historyDelete: answered((account: string, chat: string) => {
      // With force, deleting a chat that has no file is a success too.
      rmSync(fileOf(account, chat), { force: true })
      return ok
    }),
  }
}

/** This computer's own password, which only its account can read. */
function passwordMembers(folder: string) {
  const secrets = secretBox(folder)
  return {
    linkSealPassword: (owner: string, password: string) => secrets.seal({ owner, password }),
    linkOpenPassword(account: string, sealed: string) {
      const { owner, password } = secrets.open(sealed) as { owner: string; password: string }
      // The owner is sealed together with the password, so a text sealed for one account and
      // opened for another gives an empty string.
      return owner === account ? password : ''
    },
  }
}

function keyMembers(folder: string) {
  const secrets = secretBox(folder)
  const fileOf = (account: string) => join(folder, 'keys', `${fileNameFor(account)}.json`)
  return {
    omemoLoad: answered((account: string) => {
      const path = fileOf(account)
      const sealed = readJson(path) as string | undefined
      // Null tells that no snapshot was saved for this account.
      return { ok: true, path, snapshot: sealed === undefined ? null : secrets.open(sealed) }
    }),
    omemoSave: answered((account: string, snapshot: unknown) => {
      const path = fileOf(account)
      // Holds only while the sealed text needs no JSON escapes, as base64 doesn't. The length
      // reported below includes the two quotes.
      const text = `"${secrets.seal(snapshot)}"` // JSON, without a pass over megabytes of base64
      writeWhole(path, text)
      return { ok: true, path, bytes: text.length }
    }),
  }
}

function avatarMembers(folder: string) {
  // The owner has a folder of its own, so two accounts can keep different records of the same
  // contact.
  const fileOf = (owner: string, contact: string) =>
    join(folder, 'avatars', fileNameFor(owner), `${fileNameFor(contact)}.json`)
  return {
    avatarCacheLoad: (owner: string, contact: string) => readJson(fileOf(owner, contact)) ?? null,
    avatarCacheSave: (owner: string, contact: string, record: unknown) =>
      writeWhole(fileOf(owner, contact), JSON.stringify(record)),
  }
}

/** Files for the person. The shell would ask where to save; here it is always the folder "saved". */
function fileMembers(folder: string) {
  const saved = join(folder, 'saved')
  const freePath = (fileName: string) => {
    mkdirSync(saved, { recursive: true })
    // Separators and other special characters become underscores before the name is parsed:
    // "a/b:c.txt" gives "a_b_c.txt". Cutting from the front keeps the extension of a long name.
    const { name, ext } = parse(fileName.replaceAll(/[/\\:*?"<>|\p{Cc}]/gu, '_').slice(-120))
    let path = join(saved, (name || 'file') + ext)
    // With report.pdf and report (2).pdf present, the loop ends at report (3).pdf.
    for (let n = 2; existsSync(path); n++) path = join(saved, `${name} (${n})${ext}`)
    return path
  }
  // Transfers between p2pFileOpen and their finish or abort. An entry owns an open file handle, so
  // it may be removed only together with closing that.
  const streams = new Map<string, { path: string; handle: number; bytes: number }>()
  const streamOf = (id: string) => {
    const stream = streams.get(id)
    if (!stream) throw new Error('no such stream')
    return stream
  }
  return {
    saveFile: answered(({ fileName }: { fileName: string }, base64: Buffer) => {
      const path = freePath(fileName)
      // The buffer holds base64 as text, not the content: the four bytes "aGk=" become two bytes
      // here.
      const content = Buffer.from(base64.toString('latin1'), 'base64')
      writeWhole(path, content)
      return { ok: true, path, bytes: content.length }
    }),
    p2pFileOpen: answered(({ fileName }: { fileName: string; size: number }) => {
      const path = freePath(fileName)
      const streamId = randomUUID()
      // Content gathers in a .part file, and the final name appears only when the transfer is
      // finished.
      streams.set(streamId, { path, handle: openSync(`${path}.part`, 'w'), bytes: 0 })
      return { ok: true, streamId, path }
    }),
    p2pFileWrite: answered((streamId: string, content: Uint8Array) => {
      const stream = streamOf(streamId)
      // Writing to a handle goes on from its current position, so pieces must arrive in their
      // order.
      writeFileSync(stream.handle, content)
      stream.bytes += content.length
      return ok
    }),
    p2pFileFinish: answered((streamId: string, expected: number) => {
      const { path, handle, bytes } = streamOf(streamId)
      // A wrong count leaves the stream open and registered, so p2pFileAbort can still close and
      // remove it.
      if (bytes !== expected) return { ok: false, error: `${bytes} bytes instead of ${expected}` }
      closeSync(handle)
      renameSync(`${path}.part`, path)
      streams.delete(streamId)
      return { ok: true, path, bytes }
    }),
    p2pFileAbort: answered((streamId: string) => {
      const { path, handle } = streamOf(streamId)
      closeSync(handle)
      rmSync(`${path}.part`)
      streams.delete(streamId)
      return ok
    }),
  }
}

/** There is no real window to steer: what matters is what the program hears about it. */
function windowMembers(tell: Tell) {
  let maximized = false
  return {
    windowIsMaximized: () => maximized,
    windowToggleMaximize() {
      maximized = !maximized
      // Told after the flip, so the page hears the new state, the same that windowIsMaximized now
      // gives.
      tell('windowMaximized', maximized)
    },
    windowMinimize: () => tell('windowMode', 'minimized'),
    // Closing ends nothing here: the page only hears that it is hidden, and windowFocus tells it
    // that it is shown again.
    windowClose: () => tell('windowMode', 'hidden'),
    windowFocus: () => tell('windowMode', 'shown'),
    setCloseToTray: (closeToTray: boolean) => ({ ok: true, closeToTray }),
    takeInstallerPrefs: () => null,
    notifyShow: () => ok,
    bayJournal: () => [],
    ...Object.fromEntries(
      [
        'logOpenFolder',
        'profileOpenFolder',
        'windowFlash',
        'windowFocusInput',
        'windowTitleBar',
        'setOpenAtLogin',
        'treDesktopSet',
      ].map((name) => [name, () => undefined]),
    ),
  }
}
