import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { readStoredList, writeStoredList } from '@/core/storedList'
import { tellOwnDevicesOfExceptions } from '@/media/location/ownDevices'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'

/*
 * Whom the user hides his place from, on all of his devices. What he decided last about each person is noted in his own
 * account. The server learns nothing new from it: it sees whom the positions go to.
 */

const NODE = 'urn:tremzor:geo:people:0'
const OPTIONS = forOwnDevices('max')

interface Decision {
  hidden: boolean
  at: number
  /** The server doesn't have it yet. */
  unsent?: boolean
}

/** What an account decided here and couldn't note yet. */
const unsentKey = (account: string) => `tremzor.geoUnsent.${account}`
/** Whose the exceptions of earlier versions are, which stayed on this device: of who signed in first since then. */
const EARLIER_KEY = 'tremzor.geoEarlier'

const ownJid = () => bareJid(useSession.getState().jid)

function takeEarlierExceptions(): void {
  if (readStoredList(EARLIER_KEY).length > 0) return
  const earlier = useSettings.getState().geoDeny.map((person) => `${bareJid(person)} 1 hidden`)
  writeStoredList(unsentKey(ownJid()), earlier)
  writeStoredList(EARLIER_KEY, [ownJid()])
}

function storedDecision(line: string): [string, Decision][] {
  const [person, at, hidden] = line.split(' ')
  return person ? [[person, { hidden: hidden === 'hidden', at: Number(at) || 0, unsent: true }]] : []
}

/** The newest decision about each person, by bare JID. */
const decisions = perAccount(() => {
  takeEarlierExceptions()
  return new Map(readStoredList(unsentKey(ownJid())).flatMap(storedDecision))
})

const unsentDecisions = () => [...decisions()].filter(([, { unsent }]) => unsent)

const keepUnsent = () =>
  writeStoredList(
    unsentKey(ownJid()),
    unsentDecisions().map(([person, { at, hidden }]) => `${person} ${at} ${hidden ? 'hidden' : 'seen'}`),
  )

/** Whether only this device knows what was decided about him. */
export const isDecidedHereAlone = (person: string): boolean => Boolean(decisions().get(person)?.unsent)

function apply(decided: Iterable<[string, Decision]>): void {
  const { geoDeny, patch } = useSettings.getState()
  const before = geoDeny.map(bareJid)
  const denied = new Set(before)
  for (const [person, { hidden }] of decided) {
    if (hidden) denied.add(person)
    else denied.delete(person)
  }
  if (denied.size !== before.length || before.some((person) => !denied.has(person))) patch({ geoDeny: [...denied] })
}

/** Takes what was decided on other own devices. Rejects when the server doesn't answer. */
export async function readExceptions(client: XmppClient, sameConnection: SameConnection): Promise<void> {
  const items = await readNotes(client, NODE)
  if (!sameConnection()) return
  const news: [string, Decision][] = []
  for (const item of items) {
    const person = bareJid(item.attrs.id)
    const { at, hidden } = item.getChild('person', NODE)?.attrs ?? {}
    const noted = { hidden: hidden === 'true', at: Number(at) || 0 }
    const known = decisions().get(person)
    if (!person || (known && known.at > noted.at)) continue
    decisions().set(person, noted)
    if (known?.at !== noted.at) news.push([person, noted]) // another tab may have decided since what is known
  }
  apply([...news, ...unsentDecisions()])
}

/** Takes what other own devices decided, and tells them what they don't know yet. */
export async function compareExceptions(): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !account || useSession.getState().conn !== 'online') return // the next line brings it
  try {
    await readExceptions(client, sameConnection)
    if (!sameConnection()) return
    const unsent = unsentDecisions()
    for (const [person, decision] of unsent) {
      const { hidden, at } = decision
      const content = xml('person', { xmlns: NODE, hidden: String(hidden), at: String(at) })
      await publishNode(client, { node: NODE, itemId: person, content, options: OPTIONS, idPrefix: 'geop' })
      if (!sameConnection()) return
      if (decisions().get(person) === decision) decisions().set(person, { hidden, at })
    }
    keepUnsent()
    if (unsent.length > 0) await tellOwnDevicesOfExceptions()
  } catch (error) {
    log.info('ui', 'whom the user hides from is not compared with his other devices', { error })
  }
}

/** The user decides who sees him. It counts after whatever he decided before, also by a clock that was ahead. */
export function hidePlaceFrom(person: string, hidden: boolean): void {
  const at = Math.max(serverNow(), (decisions().get(person)?.at ?? 0) + 1)
  decisions().set(person, { hidden, at, unsent: true })
  keepUnsent()
  apply([[person, { hidden, at }]])
  void compareExceptions()
}
