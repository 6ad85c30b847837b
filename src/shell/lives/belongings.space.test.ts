import type { NamedTimer } from '@/assistant/timers/namedTimers'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import type { Workspace } from '@/notes/screen/workspace'
import type { NotesVault } from '@/notes/store/vaultFormat'
import type { TestDevice } from '@/shell/testing/device'
import { type Belongings, loadBelongings } from '@/shell/testing/belongings'
import { Disk } from '@/shell/testing/disk'
import { Family, nameOf } from '@/shell/testing/family'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import type { Program } from '@/shell/testing/program'
import { inTime, pass, settle, succeeds } from '@/shell/testing/simulation'
import { makePeople } from '@/xmpp/testing/people'

/*
 * What people make and choose for themselves stays: notes, drafts, names, folders, settings, timers and the like. It is
 * there after a crash, in the other tab too, and nobody else sees what belongs to an account.
 *
 * Anna has two tabs in the family's browser, and a computer of her own. Boris uses that browser, too, and another one.
 *
 * A step is tried by its name: STORY="anna1 notes 1, anna1 is killed 5, quiet" npx vitest run src/shell/lives/belongings --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

const HOUR = 3_600_000
/** More than local storage takes of an account's notes. */
const BOOK = 'Жили-были дед да баба. '.repeat(30_000)

/** What must be there, by name. Several: it may be any of these. Nothing: it is gone. */
type Things = Map<string, (string | undefined)[]>
/** What somebody sees, by the same names. */
type Seen = Map<string, string>

/** Whose things they are: the browser's, or an account's in that browser. */
class Owner {
  readonly things: Things = new Map()
  put = (name: string, ...values: (string | undefined)[]) => void this.things.set(name, values)
}

interface Deadline {
  owner: Owner
  at: number
  /** It rests. */
  leftMs?: number
}
/** Whoever marks timers looks once a minute at least. */
const LATEST_RING_MS = 61_000

class Household extends Family {
  /** Who left his account waits at the login form. */
  readonly signedOut = new Set<TestDevice>()

  override async comesTogether(): Promise<void> {
    for (const device of this.signedOut) if (device.isOpen) this.signsIn(device)
    this.signedOut.clear()
    await super.comesTogether()
  }

  signsIn(device: TestDevice): void {
    const { name, password } = device.person
    this.signedOut.delete(device)
    device.does(({ connectXmpp }) => void connectXmpp({ user: name, password, verified: false }).catch(() => {}))
  }
}

async function begin(): Promise<Life> {
  const family = new Household(await makePeople('anna', 'boris', 'clara'))
  const browser = new Disk()
  const belongings = new WeakMap<TestDevice, Belongings>()
  const of = <T>(device: TestDevice, work: (own: Belongings) => T): T =>
    device.does(() => work(belongings.get(device)!))
  const owners = new Map<Disk, Map<string, Owner>>()
  /** How often each timer rang. */
  const rings = new Map<string, number>()
  const screens = new Map<TestDevice, { program: Program; workspace: Workspace; close: () => void }>()
  /** The notes that are on the screen. */
  const screenOf = (device: TestDevice) => {
    const screen = screens.get(device)
    return screen?.program === device.program && screen.program.isOpen && screen.workspace.isOpen ? screen : undefined
  }

  function ownerOf({ disk, person }: TestDevice, scope: 'browser' | 'account'): Owner {
    const ofDisk = owners.get(disk) ?? new Map<string, Owner>()
    owners.set(disk, ofDisk)
    const name = scope === 'browser' ? '' : person.jid
    const owner = ofDisk.get(name) ?? new Owner()
    ofDisk.set(name, owner)
    return owner
  }
  const friendsOf = ({ person }: TestDevice) => family.people.filter((other) => other !== person).map(nameOf)
  const jidOf = (friend: string) => family.people.find((person) => nameOf(person) === friend)!.jid
  const tabsOf = ({ disk }: TestDevice) => family.devices.filter((other) => other.disk === disk)

  /** The assistant follows the timers of whoever is signed in, and looks for the note that he was dictating. */
  function startAssistant(device: TestDevice): void {
    const { drafts, timers } = belongings.get(device)!
    device.does(({ useSession }) => {
      let account: string | null | undefined
      const follow = () => {
        const now = useSession.getState().jid?.split('/')[0] ?? null
        if (now === account) return
        account = now
        drafts.getChatDraft('tre-note-1')
        timers.watchTimers(now, (due: readonly NamedTimer[]) => {
          for (const { name } of due) rings.set(name, (rings.get(name) ?? 0) + 1)
        })
      }
      useSession.subscribe(follow)
      follow()
    })
  }

  /** The screen of the notes closes with the account that it belongs to. */
  async function openNotes(device: TestDevice): Promise<Workspace> {
    const open = screenOf(device)
    if (open) return open.workspace
    const { program } = device
    const { notes } = belongings.get(device)!
    const workspace = await device.does(async ({ useSession }) => {
      const account = notes.accountOf(useSession.getState().jid)
      await notes.plugNotesVault(account)
      const opened = new notes.Workspace(account)
      const end = notes.openWorkspaceVault(opened)
      let isOpen = true
      const close = () => {
        if (isOpen) end()
        isOpen = false
      }
      useSession.subscribe(({ jid }) => notes.accountOf(jid) !== account && close())
      screens.set(device, { program, workspace: opened, close })
      return opened
    })
    await settle()
    return workspace
  }

  /** The notes of whoever may write now. */
  async function notesToWrite(device: TestDevice, { pick }: Choice): Promise<Workspace> {
    const workspace = await openNotes(device)
    if (workspace.blocked) pick([]) // and he reads why
    return workspace
  }

  /** What he does there changes some notes; the others stay as they were. */
  function changeNotes(device: TestDevice, workspace: Workspace, work: (notes: Belongings['notes']) => void): void {
    const texts = () => {
      const { notes, trash } = workspace.state.vault
      return new Map([
        ...notes.map((note) => [note.id, noteText(note)] as const),
        ...trash.map((note) => [note.id, `trash ${noteText(note)}`] as const),
      ])
    }
    const before = texts()
    of(device, (own) => work(own.notes))
    const after = texts()
    for (const id of new Set([...before.keys(), ...after.keys()])) {
      if (before.get(id) === after.get(id)) continue
      ownerOf(device, 'account').put(`note ${id}`, after.get(id))
      if (after.get(id)?.startsWith('trash')) trashed.set(id, Date.now())
      else trashed.delete(id)
    }
  }
  /** When notes were deleted: after 30 days they go. */
  const trashed = new Map<string, number>()
  /** One of the first: a story calls it by the number in its title. */
  const pickTitled = <T extends { title: string }>({ pick }: Choice, list: readonly T[]) =>
    pick(list.slice(0, 5), ({ title }) => /\d+/.exec(title)![0])

  /** A book by its length. */
  const inShort = (text: string) =>
    text.length < 200 ? text : `${text.slice(0, 20)}… ${text.slice(-20)} ${text.length}`
  const noteText = ({ title, body, folder = '' }: { title: string; body: string; folder?: string }) =>
    `${folder}/${title}: ${inShort(body)}`

  function seenIn(device: TestDevice): { browser: Seen; account: Seen } {
    const own = belongings.get(device)!
    return device.does(({ useChatPrefs, useSession, useSettings }) => {
      const inBrowser: Seen = new Map()
      const account: Seen = new Map()
      const { byJid, folders } = useChatPrefs.getState()
      for (const person of family.people) {
        const name = byJid[person.jid]?.nickname
        if (name) inBrowser.set(`name of ${nameOf(person)}`, name)
      }
      for (const { name, jids } of folders)
        inBrowser.set(
          `folder ${name}`,
          family.people.flatMap((one) => (jids.includes(one.jid) ? nameOf(one) : [])).join(),
        )
      inBrowser.set('volume', String(useSettings.getState().msgVolume))
      for (const { title, stickers } of own.stickers.useStickerStore.getState().packs)
        inBrowser.set(`stickers ${title}`, String(stickers.length))

      const jid = useSession.getState().jid?.split('/')[0] ?? ''
      for (const person of family.people) {
        const draft = own.drafts.openComposerDraft({ owner: jid, chat: person.jid, mode: null })
        if (draft) account.set(`draft for ${nameOf(person)}`, draft)
      }
      for (const timer of own.timers.readTimers(own.timers.timerStorageKey(jid)!) ?? [])
        account.set(`timer ${timer.name}`, timer.kind)
      for (const { text } of own.memory.readMemoryItems(jid) ?? []) account.set(`memory ${text}`, 'yes')
      const { notes, trash }: NotesVault = own.notes.readCurrentVault(jid)
      for (const note of notes) account.set(`note ${note.id}`, noteText(note))
      for (const note of trash) account.set(`note ${note.id}`, `trash ${noteText(note)}`)
      for (const { name, pin } of catalogs.get(device) ?? []) account.set(`cabin ${name}`, pin ?? '')
      return { browser: inBrowser, account }
    })
  }
  const catalogs = new Map<TestDevice, readonly { name: string; pin?: string }[]>()

  /** Timers go on by themselves. */
  const deadlines = new Map<string, Deadline>()
  function followTime(): void {
    const now = Date.now()
    for (const [id, at] of trashed)
      if (now - at > 30 * 24 * HOUR - 1000)
        for (const owner of [...owners.values()].flatMap((each) => [...each.values()])) {
          const values = owner.things.get(`note ${id}`)
          if (values && !values.includes(undefined)) values.push(undefined)
        }
    for (const [name, { owner, at, leftMs }] of deadlines)
      if (leftMs === undefined)
        owner.put(`timer ${name}`, ...(now < at + LATEST_RING_MS ? ['running'] : []), ...(now < at ? [] : ['due']))
  }

  function compare(who: string, things: Things, seen: Seen): string[] {
    const faults: string[] = []
    for (const [name, values] of things)
      if (!values.includes(seen.get(name)))
        faults.push(`${who} sees ${name} as "${seen.get(name)}", not "${values.join('" or "')}"`)
    // What a restored backup says otherwise lies in the trash.
    for (const [name, value] of seen)
      if (!things.has(name) && !name.includes(':conflict:')) faults.push(`${who} sees ${name}: "${value}"`)
    return faults
  }
  function faultsOf(device: TestDevice): string[] {
    const seen = seenIn(device)
    return [
      ...compare(device.name, ownerOf(device, 'browser').things, seen.browser),
      ...compare(device.name, ownerOf(device, 'account').things, seen.account),
    ]
  }

  const timersOf = (device: TestDevice) =>
    of(device, ({ timers }) => timers.readTimers(timers.timerStorageKey(device.person.jid)!) ?? [])
  const pickTimer = ({ pick }: Choice, timers: readonly NamedTimer[]) =>
    pick(timers, ({ name }) => /\d+/.exec(name)![0])
  function endTimer(owner: Owner, { name }: { name: string }): void {
    owner.put(`timer ${name}`, undefined)
    deadlines.delete(name)
  }

  /** What somebody did last in a browser, and what was there before. */
  interface LastDeed {
    things: Things
    name: string
    values: (string | undefined)[]
    former: (string | undefined)[] | undefined
  }
  const mayBeLost = ({ things, name, values, former }: LastDeed) =>
    things.set(name, [...values, ...(former ?? ['']), undefined]) // '': an empty folder
  /** Typed right before a page closed: only local storage has it until he is back, for its second copy is encrypted. */
  const lastWords = new Map<TestDevice, { at: number; drafts: LastDeed[] }>()

  /** A killed browser takes all its tabs along. */
  async function killBrowser(device: TestDevice, forgottenMs: number): Promise<void> {
    for (const [tab, { at, drafts }] of lastWords)
      if (tab.disk === device.disk && !tab.isOpen && Date.now() - at < forgottenMs)
        for (const draft of drafts) if (draft.things.get(draft.name) === draft.values) mayBeLost(draft)
    const others = tabsOf(device).filter((tab) => tab !== device && tab.isOpen)
    // At once: what is there after one of them would count as written down.
    await Promise.all([device.close('killed', forgottenMs), ...others.map((tab) => tab.close('killed'))])
  }

  const isOnline = (device: TestDevice) => device.isReady && !family.signedOut.has(device)
  const hasAccount = (device: TestDevice) =>
    device.isOpen && device.does(({ useSession }) => useSession.getState().jid !== null)

  const cast: [string, 'desktop' | 'web', Disk?][] = [
    ['anna1', 'desktop'],
    ['anna2', 'web', browser],
    ['anna3', 'web', browser],
    ['boris1', 'web', browser],
    ['boris2', 'web'],
  ]
  for (const [name, platform, disk] of cast) {
    const device = family.add(name, platform)
    if (disk) device.disk = disk
    device.wireMore = async () => belongings.set(device, await loadBelongings())
    device.onStarted = () => startAssistant(device)
    await device.open()
    await pass(3000)
  }
  await settle()
  function learnBrowser(device: TestDevice): void {
    for (const [name, value] of seenIn(device).browser) ownerOf(device, 'browser').put(name, value)
  }
  family.devices.forEach(learnBrowser)
  const backups = new Map<TestDevice, { file: BackupEnvelope; notes: Things }>()

  const draftFor = ({ person }: TestDevice, friend: string) => ({
    owner: person.jid,
    chat: jidOf(friend),
    mode: null,
  })

  /** What takes a moment, also somebody's last one there. */
  const deeds: Record<string, Step> = {
    names: {
      often: 4,
      does: (device, { pick, number }) => {
        const friend = pick(friendsOf(device))
        const name = `Имя ${number()}`
        device.does(({ useChatPrefs }) => useChatPrefs.getState().setNickname(jidOf(friend), name))
        ownerOf(device, 'browser').put(`name of ${friend}`, name)
      },
    },
    'makes a folder': {
      often: 1,
      does: (device, { pick, number }) => {
        const friend = pick(friendsOf(device))
        const name = `Папка ${number()}`
        device.does(({ useChatPrefs }) => {
          const { addToFolder, createFolder } = useChatPrefs.getState()
          addToFolder(createFolder(name), jidOf(friend))
        })
        ownerOf(device, 'browser').put(`folder ${name}`, friend)
      },
    },
    'chooses a volume': {
      often: 3,
      does: (device, { number }) => {
        const msgVolume = number() % 100
        device.does(({ useSettings }) => useSettings.getState().patch({ msgVolume }))
        ownerOf(device, 'browser').put('volume', String(msgVolume))
      },
    },
    'adds stickers': {
      often: 1,
      does: async (device, { number }) => {
        const title = `Коты ${number()}`
        const cat = { blob: new Blob(['cat']), mime: 'image/png', name: 'cat.png' }
        await of(device, (own) => own.stickers.importBlobsAsPack(title, [cat]))
        ownerOf(device, 'browser').put(`stickers ${title}`, '1')
      },
    },
    'begins a message to': {
      often: 6,
      does: (device, { pick, number }) => {
        const friend = pick(friendsOf(device))
        const text = `Ещё не всё ${number()}`
        of(device, (own) => own.drafts.writeComposerDraft(draftFor(device, friend), text, true))
        ownerOf(device, 'account').put(`draft for ${friend}`, text)
      },
    },
    'sends the message to': {
      often: 3,
      does: (device, { pick }) => {
        const read = (friend: string) => of(device, (own) => own.drafts.readComposerDraft(draftFor(device, friend)))
        const friend = pick(friendsOf(device).filter(read))
        const text = read(friend)
        of(device, ({ drafts }) => drafts.writeComposerDraft(draftFor(device, friend), ''))
        device.does(({ sendChatMessage }) => {
          sendChatMessage(jidOf(friend), text).catch(() => {}) // the text shows what went wrong
        })
        ownerOf(device, 'account').put(`draft for ${friend}`, undefined)
      },
    },
    notes: {
      often: 10,
      does: async (device, choice) => {
        const workspace = await notesToWrite(device, choice)
        const title = `Заметка ${choice.number()}`
        const [other] = workspace.state.vault.notes
        changeNotes(device, workspace, (notes) => {
          notes.createNote(workspace)
          workspace.show({ titleEdit: { id: workspace.state.selectedId, value: title } })
          workspace.commitTitle()
          notes.updateOpenNote(workspace, `Текст${other ? `, см. [[${other.title}]]` : ''}`)
        })
      },
    },
    'writes on at note': {
      often: 5,
      does: async (device, choice) => {
        const workspace = await notesToWrite(device, choice)
        const { id, body } = pickTitled(choice, workspace.state.vault.notes)
        const text = choice.pick(['words', 'words', 'words', 'a-book']) === 'words' ? `${body.slice(0, 60)} и ` : BOOK
        const count = choice.number()
        changeNotes(device, workspace, (notes) => {
          notes.openNote(workspace, id)
          notes.updateOpenNote(workspace, text + count)
        })
      },
    },
    'begins to rename note': {
      often: 1,
      does: async (device, choice) => {
        const workspace = await notesToWrite(device, choice)
        const { notes } = workspace.state.vault
        const isLinked = ({ title }: { title: string }) => notes.some(({ body }) => body.includes(`[[${title}]]`))
        const free = notes.filter((note) => !isLinked(note))
        const { id } = pickTitled(choice, free)
        const title = `Запись ${choice.number()}`
        of(device, (own) => {
          own.notes.openNote(workspace, id)
          workspace.show({ titleEdit: { id, value: title } })
        })
        // It counts once he does something else, or goes: until then he reads that it isn't saved.
        const now = workspace.state.vault.notes.find((note) => note.id === id)!
        ownerOf(device, 'account').put(`note ${id}`, noteText({ ...now, title }), noteText(now))
      },
    },
    'deletes note': {
      often: 2,
      does: async (device, choice) => {
        const workspace = await notesToWrite(device, choice)
        const { id } = pickTitled(choice, workspace.state.vault.notes)
        changeNotes(device, workspace, (notes) => {
          notes.openNote(workspace, id)
          notes.trashOpenNote(workspace)
        })
      },
    },
    'takes back note': {
      often: 1,
      does: async (device, choice) => {
        const workspace = await notesToWrite(device, choice)
        const { id } = pickTitled(choice, workspace.state.vault.trash)
        changeNotes(device, workspace, (notes) => notes.restoreFromTrash(workspace, id))
      },
    },
    'dictates a note': {
      often: 1,
      does: async (device, { number }) => {
        const title = `Заметка ${number()}`
        const made = await of(device, (own) =>
          own.dictated.createNoteFromTre(device.person.jid, title, 'Сказано', () => true),
        )
        if ('id' in made) ownerOf(device, 'account').put(`note ${made.id}`, noteText({ title, body: 'Сказано' }))
      },
    },
    'has something remembered': {
      often: 3,
      does: (device, { number }) => {
        const text = `Код ${number()}`
        const { ok } = of(device, (own) => own.memory.saveMemory(device.person.jid, text))
        if (ok) ownerOf(device, 'account').put(`memory ${text}`, 'yes')
      },
    },
    'has it forgotten': {
      often: 1,
      does: (device, { pick }) => {
        const items = of(device, (own) => own.memory.readMemoryItems(device.person.jid)) ?? []
        const item = pick(items, ({ text }) => /\d+/.exec(text)![0])
        if (of(device, (own) => own.memory.removeMemoryItem(device.person.jid, item)))
          ownerOf(device, 'account').put(`memory ${item.text}`, undefined)
      },
    },
    'types the PIN of a cabin': {
      often: 3,
      does: async (device, { number }) => {
        const count = number()
        const [room, name, pin] = [`music-${count}@groups.kavinta.test`, `Каюта ${count}`, `${1000 + (count % 9000)}`]
        const owner = ownerOf(device, 'account')
        const isKept = await succeeds(of(device, (own) => own.catalog.rememberRoom(room, name, undefined, pin)))
        owner.put(`cabin ${name}`, pin, ...(isKept ? [] : [undefined]))
      },
    },
  }

  const steps: Record<string, Step> = {
    ...deeds,
    'starts a timer': {
      often: 4,
      does: async (device, { pick, number }) => {
        const seconds = pick([20, 600, 7200, 50_000])
        const name = `Чай ${number()}`
        const owner = ownerOf(device, 'account')
        const before = timersOf(device)
        const { ok } = await of(device, (own) => own.timers.startNamedTimer(device.person.jid, seconds, name))
        if (!ok) return // he reads why
        const after = timersOf(device)
        for (const gone of before.filter(({ id }) => after.every((timer) => timer.id !== id))) endTimer(owner, gone)
        deadlines.set(name, { owner, at: Date.now() + seconds * 1000 })
      },
    },
    'holds or goes on with timer': {
      often: 2,
      does: async (device, choice) => {
        const waiting = timersOf(device).filter(({ kind }) => kind !== 'due')
        const { id, name, kind } = pickTimer(choice, waiting)
        const change = kind === 'paused' ? 'resume' : 'pause'
        const { ok } = await of(device, (own) => own.timers.changeNamedTimer(device.person.jid, id, change))
        if (!ok) return
        const known = deadlines.get(name)!
        if (change === 'pause') {
          known.leftMs = known.at - Date.now()
          known.owner.put(`timer ${name}`, 'paused')
        } else {
          known.at = Date.now() + known.leftMs!
          known.leftMs = undefined
        }
      },
    },
    'ends timer': {
      often: 3,
      does: async (device, choice) => {
        const timer = pickTimer(choice, timersOf(device))
        const change = timer.kind === 'due' ? 'dismiss' : 'cancel'
        const { ok } = await of(device, (own) => own.timers.changeNamedTimer(device.person.jid, timer.id, change))
        if (ok) endTimer(ownerOf(device, 'account'), timer)
      },
    },

    'looks into the notes': { often: 2, does: openNotes },
    'leaves the notes': {
      often: 4,
      may: (device) => screenOf(device) !== undefined,
      does: (device) => device.does(() => screenOf(device)!.close()),
    },
    'asks to write notes': {
      often: 2,
      may: (device) => screenOf(device) !== undefined,
      does: (device) => device.does(() => screenOf(device)!.workspace.requestWriter()),
    },

    'signs out': {
      often: 1,
      may: (device) => hasAccount(device) && tabsOf(device).every(({ isOpen, isAwake }) => isAwake || !isOpen),
      does: async (device) => {
        const { things } = ownerOf(device, 'account')
        for (const name of things.keys()) if (name.startsWith('draft')) things.set(name, [undefined])
        for (const tab of tabsOf(device)) if (tab.person === device.person && tab.isOpen) family.signedOut.add(tab)
        await inTime(device.does(({ logoutXmpp }) => logoutXmpp()))
      },
    },
    'signs in again': {
      often: 3,
      may: (device) => device.isOpen && family.signedOut.has(device),
      does: (device) => family.signsIn(device),
    },
    'leaves the seat to': {
      often: 2,
      may: (device) => device.isOpen && family.signedOut.has(device) && device.disk === browser,
      does: (device, { pick }) => {
        const others = family.people.filter((person) => person !== device.person && nameOf(person) !== 'clara')
        device.person = pick(others, nameOf)
        family.signsIn(device)
      },
    },

    'is gone after he': {
      often: 12,
      does: async (device, choice) => {
        const how = choice.pick(['closed', 'reloaded', 'killed', 'left'] as const)
        if (how === 'left' && !steps['signs out']!.may!(device)) choice.pick([])
        const deed = deeds[choice.pick(Object.keys(deeds), (name) => name.replaceAll(' ', '-'))]!
        const owned = [ownerOf(device, 'account'), ownerOf(device, 'browser')]
        const before = owned.map(({ things }) => new Map(things))
        await deed.does(device, choice)
        await pass(choice.pick([0, 30, 350]))
        if (how === 'left') {
          await steps['signs out']!.does(device, choice)
          return
        }
        const changes = owned.flatMap(({ things }, at) =>
          [...things]
            .map(([name, values]): LastDeed => ({ things, name, values, former: before[at]!.get(name) }))
            .filter(({ values, former }) => values !== former),
        )
        // What a full storage refuses is encrypted for the second copy, and that takes a moment.
        if (how === 'killed' || device.disk.local.isFull) changes.forEach(mayBeLost)
        const drafts = changes.filter(({ name, values: [text] }) => name.startsWith('draft') && text)
        lastWords.set(device, { at: Date.now(), drafts })
        if (how === 'killed') await killBrowser(device, choice.pick([0, 5, 60]) * 1000)
        else await device.close('closed')
        if (how === 'reloaded') await device.open({ isReload: true })
      },
    },
    'makes a backup': {
      often: 1,
      may: (device) => device.disk !== browser && isOnline(device),
      does: async (device) => {
        const notes = new Map([...ownerOf(device, 'account').things].filter(([name]) => name.startsWith('note')))
        const file = await device.makesBackup()
        backups.set(device, { file, notes })
      },
    },
    'restores its backup': {
      often: 1,
      may: (device) => backups.has(device) && isOnline(device),
      does: async (device) => {
        const { file, notes } = backups.get(device)!
        const outcome = await device.restores(file)
        if (outcome === 'ok' || outcome === 'older') takeBack(device, notes)
      },
    },
    'begins on another computer with its backup': {
      often: 0.5,
      may: (device) => backups.has(device) && isOnline(device),
      does: async (device) => {
        const { file, notes } = backups.get(device)!
        await device.beginsAnewWith(file)
        learnBrowser(device)
        takeBack(device, notes)
      },
    },
  }

  const { 'has a full storage': full, 'hours go by': hours } = family.troubles
  const troubles: Record<string, Step> = {
    ...family.troubles,
    ...family.naps,
    'falls asleep': { ...family.naps['falls asleep']!, may: ({ disk, isAwake }) => isAwake && disk === browser },
    // There a tab can't tell the others what was chosen.
    'has a full storage': { ...full!, may: (device) => full!.may!(device) && device.disk !== browser },
    'hours go by': { ...hours!, often: 1.5 },
    'is killed': { often: 2, does: (device, { pick }) => killBrowser(device, pick([0, 0, 5, 60]) * 1000) },
    reloads: {
      often: 4,
      does: async (device) => {
        await device.close('closed')
        await device.open({ isReload: true })
      },
    },
  }

  /** Notes that are there are newer than those of the file. */
  function takeBack(device: TestDevice, saved: Things): void {
    const { things } = ownerOf(device, 'account')
    for (const [name, values] of saved)
      if (!things.get(name) || things.get(name)!.includes(undefined))
        things.set(name, [
          ...values,
          ...(things.get(name) ?? []),
          ...(values[0]?.startsWith('trash') ? [undefined] : []),
        ])
  }

  return {
    family,
    steps: {
      ...troubles,
      ...Object.fromEntries(
        Object.entries(steps).map(([name, step]) => [
          name,
          { ...step, may: (device: TestDevice) => device.isAwake && (step.may ?? hasAccount)(device) },
        ]),
      ),
    },
    gather: async () => {
      for (const device of family.devices) device.does(() => screenOf(device)?.workspace.commitTitle())
      for (const device of family.devices) {
        await inTime(of(device, ({ notes }) => notes.openVaultOnce(device.person.jid)))
        const { rooms } = await inTime(of(device, ({ catalog }) => catalog.loadRoomCatalog()))
        catalogs.set(device, rooms)
        seenIn(device) // the first look at the drafts stores them once more
      }
      await settle()
    },
    faults: () => {
      followTime()
      const online = family.devices.filter(isOnline)
      // An account's timers wait for it where they were started: no other account there rings them, and no backup has them.
      const present = new Set(online.map((device) => ownerOf(device, 'account')))
      const isOver = ({ owner, at, leftMs }: Deadline) =>
        present.has(owner) && leftMs === undefined && at + LATEST_RING_MS < Date.now()
      const silent = [...deadlines].filter(([name, timer]) => isOver(timer) && !rings.has(name))
      return [
        ...online.flatMap(faultsOf),
        ...silent.map(([name]) => `the timer ${name} never rang`),
        ...[...rings].flatMap(([name, times]) => (times > 1 ? [`the timer ${name} rang ${times} times`] : [])),
      ]
    },
  }
}

lives('what people made and chose is there, and nobody else sees what is theirs alone', begin)
