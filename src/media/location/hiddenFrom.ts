import { perAccount, perAccountStore } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { keepStoredList, readStoredList } from '@/core/storedList'
import { taskQueue } from '@/core/taskQueue'
import { tellOwnDevicesOfExceptions } from '@/media/location/ownDevices'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { deleteNode, forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'
import { openSealed, publishSealed, waitForKeys } from '@/xmpp/client/sealedNotes'
import { encryption } from '@/xmpp/ports'

/*
 * Whom the user hides his place from, on all of his devices. Each leaves what it knows in his account, encrypted for
 * the others; about each person the last decision counts.
 */

/** One item for each device, under its number. */
const NODE = 'urn:tremzor:geo:people:1'
/**
 * Where earlier versions name people unencrypted. Anybody with the password can write there: it hides, and never shows.
 */
const OPEN_NODE = 'urn:tremzor:geo:people:0'
const OPTIONS = forOwnDevices('max')
/** Until then an own device may be of such a version. */
const EARLIER_UNTIL = Date.UTC(2027, 2, 1)
/** What a clock may be ahead. */
const EARLY_MS = 300_000

interface Decision {
  hidden: boolean
  at: number
  /** Decided here, and no other device can know it yet. */
  unsent?: boolean
}
type Decided = [person: string, Decision]

/** What an account decided; its name is from when only unsent decisions were kept. */
const storedKey = (account: string) => `tremzor.geoUnsent.${account}`
/** Whose the exceptions are that stayed on this device: of who signed in first since then; and that he has them. */
const EARLIER_KEY = 'tremzor.geoEarlier'

const ownJid = () => bareJid(useSession.getState().jid)

function earlierExceptions(): Decided[] {
  const [owner = ownJid(), isTaken] = readStoredList(EARLIER_KEY)
  if (isTaken || owner !== ownJid()) return []
  keepStoredList(EARLIER_KEY, [owner, 'taken'])
  return useSettings.getState().geoDeny.map((person) => [bareJid(person), { hidden: true, at: 1, unsent: true }])
}

const lineOf = ([person, { at, hidden, unsent }]: Decided) =>
  `${person} ${at} ${hidden ? 'hidden' : 'seen'}${unsent ? '' : ' sent'}`

function readLine(line: string): Decided[] {
  const [person = '', time, word, sent] = line.split(' ')
  const at = Number(time)
  const isWhole = person !== '' && Number.isSafeInteger(at) && (word === 'hidden' || word === 'seen')
  return isWhole ? [[person, { hidden: word === 'hidden', at, unsent: !sent }]] : []
}

const storedDecisions = () => readStoredList(storedKey(ownJid())).flatMap(readLine)

/** The newest decision about each person, by bare JID. */
const decisions = perAccount(() => new Map([...earlierExceptions(), ...storedDecisions()]))

/** Of two at the same moment the careful one. */
const isNewer = (next: Decision, known: Decision | undefined): boolean =>
  !known || next.at > known.at || (next.at === known.at && next.hidden && !known.hidden)

/** Another tab may have kept something meanwhile. */
function keep(): void {
  for (const [person, decision] of storedDecisions())
    if (isNewer(decision, decisions().get(person))) decisions().set(person, decision)
  keepStoredList(storedKey(ownJid()), [...decisions()].map(lineOf))
}

/** Whether only this device knows what was decided about him. */
export const isDecidedHereAlone = (person: string): boolean => Boolean(decisions().get(person)?.unsent)

/** Without whoever is in `out`. The same list when nothing changes. */
function changed(list: string[], add: readonly string[], out: readonly string[]): string[] {
  const next = new Set([...list.map(bareJid).filter((person) => !out.includes(person)), ...add])
  return next.size === list.length && list.every((person) => next.has(person)) ? list : [...next]
}

/** Whoever was a contact once is none again without the user's word. */
export function forgetViewers(people: readonly string[]): void {
  const { geoSeenBy, patch } = useSettings.getState()
  const next = changed(geoSeenBy, [], people)
  if (next !== geoSeenBy) patch({ geoSeenBy: next })
}

/** Takes those that are newer than what is known. */
function take(decided: readonly Decided[]): void {
  const news = new Map<string, Decision>()
  for (const [person, decision] of decided)
    if (isNewer(decision, news.get(person) ?? decisions().get(person))) news.set(person, decision)
  if (news.size === 0) return
  for (const [person, decision] of news) decisions().set(person, decision)
  keep()
  const { geoDeny, geoSeenBy, patch } = useSettings.getState()
  const hidden = [...news.keys()].filter((person) => news.get(person)!.hidden)
  const seen = [...news.keys()].filter((person) => !news.get(person)!.hidden)
  const next = { geoDeny: changed(geoDeny, hidden, seen), geoSeenBy: changed(geoSeenBy, seen, hidden) }
  if (next.geoDeny !== geoDeny || next.geoSeenBy !== geoSeenBy) patch(next)
}

/** Which notes were tried in this run, by their IVs, and whether they could be decrypted. */
const triedNotes = perAccount(() => new Map<string, boolean>())

/** Whether other own devices have left notes, and this one can open none: it doesn't know whom the user hides from. */
export const useIsUninformed = perAccountStore<{ yes: boolean }>(() => ({ yes: false }))

/** No two notes have the same. */
const ivOf = (sealed: Element | undefined) => sealed?.getChild('header')?.getChildText('iv')

async function openNote(item: Element): Promise<Decided[]> {
  const iv = ivOf(item.getChild('encrypted', NS.OMEMO))
  if (!iv || triedNotes().has(iv)) return []
  const text = await openSealed(item)
  const [head, ...lines] = text?.split('\n') ?? []
  triedNotes().set(iv, head === NODE)
  return head === NODE ? lines.flatMap(readLine) : []
}

function readOpenNote(item: Element): Decided[] {
  const { at = '', hidden } = item.getChild('person', OPEN_NODE)?.attrs ?? {}
  const [decided] = readLine(`${bareJid(item.attrs.id)} ${at} hidden sent`)
  return decided && hidden === 'true' && decided[1].at <= serverNow() + EARLY_MS ? [decided] : []
}

/** Takes what was decided on other own devices. Answers all notes; rejects when the server doesn't answer. */
export async function readExceptions(client: XmppClient, sameConnection: SameConnection) {
  const { sameAccount } = captureSession()
  const [sealed, open] = await Promise.all([readNotes(client, NODE), readNotes(client, OPEN_NODE)])
  const decided = open.flatMap(readOpenNote)
  for (const item of sealed) if (sameConnection()) decided.push(...(await openNote(item)))
  if (!sameAccount()) return { sealed, open }
  take(decided) // also when the connection broke meanwhile: a note is decrypted once
  const isOwnNote = ({ attrs }: Element) => attrs.id === String(encryption.getDeviceId()) && decisions().size > 0
  const isOpened = [...triedNotes().values()].includes(true)
  useIsUninformed.setState({ yes: !isOpened && sealed.some((item) => !isOwnNote(item)) })
  return { sealed, open }
}

/** The devices that an encrypted note is for. */
const readersOf = (sealed: Element) =>
  sealed
    .getChild('header')!
    .getChildren('key')
    .map((key) => key.attrs.rid)

/** The last note of this run. */
const noted = perAccount((): { text: string; iv?: string | null } => ({ text: '' }))

/**
 * Devices of earlier versions leave no encrypted notes, and read only unencrypted ones. Once none of them can be there
 * any more, the names leave the server.
 */
async function tellEarlierVersions(client: XmppClient, note: Element, notes: Record<'sealed' | 'open', Element[]>) {
  const known = new Set([...notes.sealed.map(({ attrs }) => attrs.id), String(encryption.getDeviceId())])
  if (serverNow() < EARLIER_UNTIL && readersOf(note).some((device) => !known.has(device))) {
    for (const [person, { hidden, at, unsent }] of decisions()) {
      const content = xml('person', { xmlns: OPEN_NODE, hidden: String(hidden), at: String(at) })
      if (unsent && at > 1)
        await publishNode(client, { node: OPEN_NODE, itemId: person, content, options: OPTIONS, idPrefix: 'geop' })
    }
  } else if (notes.open.length > 0)
    await deleteNode(client, OPEN_NODE).catch((error: unknown) => log.info('ui', 'open notes not removed', { error }))
}

async function compare(): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !account || useSession.getState().conn !== 'online') return // the next connection brings it
  if (!(await waitForKeys(sameConnection))) return
  const notes = await readExceptions(client, sameConnection)
  const known = [...decisions()]
  const text = [NODE, ...known.map(([person, decision]) => lineOf([person, { ...decision, unsent: false }]))].join('\n')
  // Whoever has the password can remove it.
  const isThere = notes.sealed.some((item) => ivOf(item.getChild('encrypted', NS.OMEMO)) === noted().iv)
  if (!sameConnection() || known.length === 0 || (isThere && text === noted().text)) return
  const itemId = String(encryption.getDeviceId())
  const note = await publishSealed(text, { node: NODE, itemId, options: OPTIONS, idPrefix: 'geop' })
  if (!note || !sameConnection()) return
  await tellEarlierVersions(client, note, notes)
  if (!sameConnection()) return
  Object.assign(noted(), { text, iv: ivOf(note) })
  const isNews = known.some(([, { unsent }]) => unsent)
  for (const [person, decision] of known)
    if (decisions().get(person) === decision) decisions().set(person, { ...decision, unsent: false })
  keep()
  if (isNews) await tellOwnDevicesOfExceptions()
}

const inTurn = perAccount(taskQueue)

/** Takes what other own devices decided, and tells them what they don't know yet. Never rejects. */
export const compareExceptions = (): Promise<void> =>
  inTurn()(compare).catch((error: unknown) =>
    log.info('ui', 'whom the user hides from is not compared with his other devices', { error }),
  )

/** For a device that was confirmed after the notes were encrypted. */
export function compareWithNewDevice(): void {
  noted().text = ''
  for (const [iv, isOpened] of triedNotes()) if (!isOpened) triedNotes().delete(iv)
  void compareExceptions().then(tellOwnDevicesOfExceptions)
}

/** The user decides who sees him. It counts after whatever he decided before, also by a clock that was ahead. */
export function hidePlaceFrom(person: string, hidden: boolean): void {
  const at = Math.max(serverNow(), (decisions().get(person)?.at ?? 0) + 1)
  take([[person, { hidden, at, unsent: true }]])
  void compareExceptions()
}
