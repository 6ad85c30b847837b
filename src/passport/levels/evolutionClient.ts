import { toHex } from '@/core/bytes'
import { childElements } from '@/core/elements'
import { conditionOf } from '@/core/errorText'
import { bareJid, jidDomain } from '@/core/jid'
import { isRoom, type Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { publishContactLevels } from '@/passport/levels/contactLevels'
import { avatarEvolutionStore } from '@/passport/levels/evolutionStore'
import { parseEvolutionSelf, parseLevel } from '@/passport/levels/levelTable'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const AVATAR_EVOLUTION_NS = 'urn:tremzor:avatar-evolution:1'
const REQUEST_MS = 8000
const BATCH = 32
const MOST_CONTACTS = 256

export const pageVisible = (): boolean => typeof document !== 'undefined' && !document.hidden

/** The people of the user's own space who let him see how they are. */
export function evolutionContacts(contacts: readonly Contact[], own: string): string[] {
  const domain = jidDomain(own)
  const asked = contacts
    .filter((contact) => !isRoom(contact) && (contact.subscription === 'to' || contact.subscription === 'both'))
    .map(({ jid }) => bareJid(jid))
    .filter((jid) => jid !== own && /^[^\s@/]+@[^\s@/]+$/.test(jid) && jidDomain(jid) === domain)
  return [...new Set(asked)].toSorted().slice(0, MOST_CONTACTS)
}

const invalid = () => new Error('Avatar evolution is unavailable')

/** Whether the server doesn't count experience at all. */
export const isUnsupported = (error: unknown): boolean =>
  ['service-unavailable', 'feature-not-implemented'].includes(conditionOf(error))

/** Asks the account's server about levels, for one connection. */
export class AvatarEvolutionClient {
  readonly account: string
  unsupported = false
  private readonly session = captureSession()
  private readonly levels = new Map<string, number>()
  /** Whose level came from the server: only theirs is taken back. */
  private readonly managed = new Set<string>()

  constructor() {
    this.account = this.session.account
  }

  get isCurrent(): boolean {
    return this.account !== '' && this.session.sameConnection() && useSession.getState().conn === 'online'
  }

  private async request(type: 'get' | 'set', jids: readonly string[] = []): Promise<Element> {
    const { client } = this.session
    if (!client || !this.isCurrent) throw invalid()
    const domain = jidDomain(this.account)!
    const id = `evolution-${toHex(crypto.getRandomValues(new Uint8Array(12)))}`
    const question = xml(
      'evolution',
      { xmlns: AVATAR_EVOLUTION_NS, v: '1' },
      ...jids.map((jid) => xml('contact', { jid })),
    )
    const reply = await client.iqCaller.request(xml('iq', { type, to: domain, id }, question), REQUEST_MS)
    const [answer, another] = childElements(reply)
    if (!this.isCurrent || reply.attrs.from !== domain || another || !answer?.is('evolution', AVATAR_EVOLUTION_NS))
      throw invalid()
    if (answer.attrs.v !== '1') throw invalid()
    return answer
  }

  /** Reads the user's own record; a visit tells the server that he is here today. */
  async self(visit: boolean): Promise<void> {
    const answer = await this.request(visit ? 'set' : 'get')
    const snapshot = childElements(answer).length === 0 ? parseEvolutionSelf(answer.attrs) : null
    const { owner, snapshot: before } = avatarEvolutionStore.getState()
    // Experience never goes back.
    const isOlder =
      before && owner === this.account && snapshot && (snapshot.xp < before.xp || snapshot.day < before.day)
    if (!snapshot || isOlder) throw invalid()
    avatarEvolutionStore.setState({ owner: this.account, status: 'ready', snapshot })
    this.levels.set(this.account, snapshot.level)
    this.applyLevels()
  }

  async contacts(): Promise<void> {
    const jids = evolutionContacts(useSession.getState().contacts, this.account)
    for (let at = 0; at < jids.length && pageVisible(); at += BATCH) {
      const batch = jids.slice(at, at + BATCH)
      const received = this.readLevels(await this.request('get', batch), batch)
      for (const jid of batch) this.levels.delete(jid)
      for (const [jid, level] of received) {
        this.levels.set(jid, level)
        this.managed.add(jid)
      }
      this.applyLevels()
    }
  }

  private readLevels(answer: Element, batch: readonly string[]): Map<string, number> {
    const received = new Map<string, number>()
    for (const child of childElements(answer)) {
      const { jid, level } = child.attrs as { jid?: string; level?: string }
      const known = parseLevel(level)
      if (child.name !== 'contact' || childElements(child).length > 0) throw invalid()
      if (!jid || !known || !batch.includes(jid) || received.has(jid)) throw invalid()
      received.set(jid, known)
    }
    return received
  }

  /** Shows the levels at the contacts. Who left the list loses his. */
  applyLevels(): void {
    if (!this.isCurrent) return
    const { contacts, setProfileLevels } = useSession.getState()
    const listed = new Set(evolutionContacts(contacts, this.account))
    for (const jid of this.levels.keys()) if (jid !== this.account && !listed.has(jid)) this.levels.delete(jid)
    publishContactLevels(this.account, this.levels)
    const changes = new Map<string, number | undefined>(this.levels)
    for (const jid of this.managed)
      if (!this.levels.has(jid)) {
        changes.set(jid, undefined)
        this.managed.delete(jid)
      }
    setProfileLevels(changes)
  }
}
