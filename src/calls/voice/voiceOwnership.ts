import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import {
  featureQuery,
  isRelayedStanza,
  isRevocation,
  readFeatures,
  readGrant,
  refusalCondition,
  voiceCommand,
  type VoiceKind,
  voiceRequestId,
} from '@/calls/voice/voiceStanzas'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getDomain, getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

const VOICE_IQ_TIMEOUT_MS = 6000
const VOICE_RENEW_MS = 15_000
const VOICE_RENEW_RETRY_MS = 2500
/** Shorter than the server's 60 s, and counted from the request. */
const VOICE_GRANT_MS = 45_000
/** How long the server connection may be lost. */
export const VOICE_RESUME_WINDOW_MS = 15_000
/** One that comes back at the last moment is only found by the next try, and a slow one takes its time to sign in. */
export const VOICE_HOLD_MS = VOICE_RESUME_WINDOW_MS + 8000

/** "replaced": the voice is elsewhere now. "connection": nobody confirms it any more. */
export type VoiceLoss = 'replaced' | 'connection'

/**
 * "replaced": another device of the user has the voice now. "unheard": nobody refused, but the server connection broke
 * again or is silent. Ask once more when it is there.
 */
export type VoiceReturn = 'resumed' | 'replaced' | 'refused' | 'unheard'

/** The right to speak for the account. */
export interface VoiceHandle {
  /** Whether it still holds. Ask before every step that opens or sends sound. */
  current(): boolean
  release(): void
  /** The server decides between the account's devices. */
  readonly coordinated: boolean
  /** Only for a room whose grant may outlive a short break: asks for it on the new connection. */
  resume?(): Promise<VoiceReturn>
}

export class VoiceOwnerTimeout extends Error {
  override readonly name = 'VoiceOwnerTimeout'
}

class VoiceOwnerRefused extends Error {
  override readonly name = 'VoiceOwnerRefused'
  readonly condition: string

  constructor(condition: string) {
    super('Сервер не подтвердил голосовой сеанс')
    this.condition = condition
  }
}

interface Pending {
  resolve: (answer: Element) => void
  reject: (error: Error) => void
  timer: ReturnType<typeof setTimeout>
}

let currentVoiceOwnership: VoiceOwnership | null = null

/** Something on this device has the voice, or asks for it. */
export const isVoiceHere = (): boolean => currentVoiceOwnership !== null

/** The user speaks on another device now. A server that decides between them says so itself. */
export const loseVoice = (): void => currentVoiceOwnership?.lose('replaced')

/**
 * Takes the voice for a call or a room; whatever had it on this device loses it at once. `onLost` is final, except that
 * a room with `allowReconnect` may `resume` after "connection". Rejects with a text for the user.
 */
export async function startVoiceOwnership(
  kind: VoiceKind,
  onLost: (reason: VoiceLoss) => void,
  allowReconnect = false,
): Promise<VoiceHandle> {
  if (kind !== 'call' && kind !== 'room') throw new Error('Неизвестный вид голосового сеанса')
  const previous = currentVoiceOwnership
  const ownership = new VoiceOwnership(kind, onLost, allowReconnect)
  currentVoiceOwnership = ownership
  previous?.lose('replaced')
  return ownership.start()
}

class VoiceOwnership implements VoiceHandle {
  coordinated = false
  private readonly request = voiceRequestId()
  private readonly account = getLocalJid()
  private readonly domain = getDomain()
  private socket = getXmpp()
  /** The server knows nothing of voices: only a change of account ends it. */
  private legacyConfirmed = false
  private resumableRoom = false
  /** The server connection is lost, or the server forgot: whoever holds the voice asks again, or releases it. */
  private recovering = false
  private resuming = false
  private claimUnheard = false
  private retired = false
  private token: string | undefined
  /** On the clock that nobody sets. */
  private deadline = Infinity
  private readonly timers: Partial<Record<'renew' | 'expiry', ReturnType<typeof setTimeout>>> = {}
  private readonly pending = new Map<string, Pending>()
  private unsubscribe = () => {}
  private readonly kind: VoiceKind
  private readonly onLost: (reason: VoiceLoss) => void
  private readonly allowReconnect: boolean

  constructor(kind: VoiceKind, onLost: (reason: VoiceLoss) => void, allowReconnect: boolean) {
    this.kind = kind
    this.onLost = onLost
    this.allowReconnect = allowReconnect
  }

  async start(): Promise<VoiceHandle> {
    if (!this.current()) throw new Error('Нет текущего соединения для голосового сеанса')
    this.listen()
    this.unsubscribe = useSession.subscribe(() => this.checkContext())
    try {
      await this.confirm()
    } catch (error) {
      this.retire()
      throw error
    }
    const { current, release, coordinated } = this
    return this.resumableRoom ? this : { current, release, coordinated }
  }

  private async confirm(): Promise<void> {
    const answer = await this.ask(featureQuery(this.domain!))
    if (!this.current()) throw new Error('Соединение голосового сеанса сменилось')
    const features = readFeatures(answer)
    if (!features) throw new Error('Некорректный ответ сервера голосового сеанса')
    this.coordinated = features.coordinates
    if (features.coordinates) {
      this.resumableRoom = this.kind === 'room' && this.allowReconnect && features.resumes
      await this.askForGrant({ action: 'claim', kind: this.kind })
      this.scheduleRenew()
      return
    }
    this.legacyConfirmed = true
    this.stopListening()
    if (!this.current()) throw new Error('Аккаунт голосового сеанса сменился')
  }

  readonly current = (): boolean => {
    if (this.retired || currentVoiceOwnership !== this || this.recovering) return false
    if (this.sameContext() && performance.now() < this.deadline) return true
    this.connectionLost()
    return false
  }

  readonly release = (): void => {
    const { socket, token, domain } = this
    const holds = currentVoiceOwnership === this && !this.retired && this.sameConnection() && token !== undefined
    this.retire()
    if (holds) socket!.send(voiceCommand(domain!, this.request, { action: 'release', token })).catch(() => {})
  }

  readonly resume = async (): Promise<VoiceReturn> => {
    const isWaiting =
      !this.retired &&
      currentVoiceOwnership === this &&
      this.recovering &&
      this.token !== undefined &&
      this.sameAccount()
    if (!isWaiting) return 'refused'
    const next = getXmpp()
    if (this.resuming || !next || useSession.getState().conn !== 'online') return 'unheard'
    if (getLocalJid() !== this.account) return 'refused'
    this.socket = next
    this.resuming = true
    this.listen()
    try {
      await this.askAgain()
      this.recovering = this.resuming = false
      this.scheduleRenew()
      return 'resumed'
    } catch (error) {
      const isUnheard = error instanceof VoiceOwnerTimeout || !this.sameConnection()
      this.resuming = false
      if (isUnheard && !this.retired) {
        this.stopListening()
        return 'unheard'
      }
      this.retire()
      return error instanceof VoiceOwnerRefused && error.condition === 'conflict' ? 'replaced' : 'refused'
    }
  }

  private async askAgain(): Promise<void> {
    try {
      await this.askForGrant({ action: 'resume', token: this.token! })
    } catch (error) {
      // A server that was restarted knows of no grant: then nobody has the voice, or we, whom its answer didn't reach.
      const isFree = (condition: string) =>
        condition === 'item-not-found' || (this.claimUnheard && condition === 'conflict')
      if (!(error instanceof VoiceOwnerRefused) || !isFree(error.condition)) throw error
      this.claimUnheard = true
      await this.askForGrant({ action: 'claim', kind: this.kind })
      this.claimUnheard = false
    }
  }

  lose(reason: VoiceLoss): void {
    if (this.retire()) this.tellLoss(reason)
  }

  private tellLoss(reason: VoiceLoss): void {
    try {
      this.onLost(reason)
    } catch {
      // The voice is lost all the same.
    }
  }

  /** True for the call that ended it. */
  private retire(): boolean {
    if (this.retired) return false
    this.retired = true
    if (currentVoiceOwnership === this) currentVoiceOwnership = null
    Object.values(this.timers).forEach(clearTimeout)
    this.unsubscribe()
    this.stopListening()
    this.rejectPending()
    return true
  }

  private sameConnection(): boolean {
    const { socket, account, domain } = this
    return (
      socket !== null &&
      account !== null &&
      account.includes('/') &&
      domain !== null &&
      getXmpp() === socket &&
      getLocalJid() === account &&
      getDomain() === domain &&
      useSession.getState().conn === 'online'
    )
  }

  private sameAccount(): boolean {
    const local = getLocalJid()
    return (
      sameBareJid(this.account, useSession.getState().jid) &&
      getDomain() === this.domain &&
      (!local || sameBareJid(local, this.account))
    )
  }

  private sameContext(): boolean {
    return this.legacyConfirmed ? this.sameAccount() : this.sameConnection()
  }

  /** On the new connection, while the old grant is being resumed. */
  private recoveryConnection(): boolean {
    return this.resuming && !this.retired && currentVoiceOwnership === this && this.recovering && this.sameConnection()
  }

  private checkContext(): void {
    if (!this.sameAccount()) this.lose(this.resumableRoom ? 'replaced' : 'connection')
    else if (!this.sameContext() && (!this.recovering || this.resuming)) this.connectionLost()
  }

  private readonly connectionLost = (): void => {
    if (this.retired) return
    const isSame = this.sameAccount()
    if (this.legacyConfirmed && isSame) return
    if (!this.resumableRoom || this.token === undefined || !isSame) return this.lose('connection')
    if (this.recovering) {
      if (this.resuming) this.rejectPending()
      return
    }
    this.recovering = true
    clearTimeout(this.timers.renew)
    clearTimeout(this.timers.expiry)
    this.stopListening()
    this.rejectPending()
    this.tellLoss('connection')
  }

  private listen(): void {
    this.socket?.on('stanza', this.receive)
    this.socket?.on('disconnect', this.connectionLost)
    this.socket?.on('offline', this.connectionLost)
  }

  private stopListening(): void {
    this.socket?.removeListener('stanza', this.receive)
    this.socket?.removeListener('disconnect', this.connectionLost)
    this.socket?.removeListener('offline', this.connectionLost)
  }

  private rejectPending(): void {
    for (const { reject, timer } of this.pending.values()) {
      clearTimeout(timer)
      reject(new Error('Голосовой сеанс завершён или перенесён'))
    }
    this.pending.clear()
  }

  /** Only answers that come from the server itself count, which the library's own requests don't check. */
  private ask(iq: Element): Promise<Element> {
    if (!this.recoveryConnection() && !this.current())
      return Promise.reject(new Error('Нет текущего соединения для голосового сеанса'))
    const id = iq.attrs.id!
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        const waiting = this.pending.get(id)
        if (!waiting) return
        this.pending.delete(id)
        clearTimeout(waiting.timer)
        reject(new VoiceOwnerTimeout('Сервер голосового сеанса не ответил'))
      }
      const timer = setTimeout(giveUp, VOICE_IQ_TIMEOUT_MS)
      this.pending.set(id, { resolve, reject, timer })
      this.socket!.send(iq).catch(giveUp)
    })
  }

  private readonly receive = (stanza: Element): void => {
    const { from, to, type, id = '' } = stanza.attrs
    if (from !== this.domain || to !== this.account || isRelayedStanza(stanza)) return
    if (!this.recoveryConnection() && !this.current()) return
    if (isRevocation(stanza, this.request, this.token)) return this.lose('replaced')
    const waiting = this.pending.get(id)
    if (!waiting || !stanza.is('iq') || (type !== 'result' && type !== 'error')) return
    this.pending.delete(id)
    clearTimeout(waiting.timer)
    if (type === 'error') waiting.reject(new VoiceOwnerRefused(refusalCondition(stanza)))
    else waiting.resolve(stanza)
  }

  private async askForGrant(command: Parameters<typeof voiceCommand>[2]): Promise<void> {
    const sentAt = performance.now()
    const answer = await this.ask(voiceCommand(this.domain!, this.request, command))
    if (!this.recoveryConnection() && !this.current()) throw new Error('Голосовой сеанс сменился')
    const token = readGrant(answer, this.request, 'token' in command ? command.token : undefined)
    if (!token) throw new Error('Некорректное подтверждение голосового сеанса')
    this.token = token
    this.deadline = sentAt + VOICE_GRANT_MS
    const left = this.deadline - performance.now()
    if (left <= 0) throw new Error('Подтверждение голосового сеанса устарело')
    clearTimeout(this.timers.expiry)
    this.timers.expiry = setTimeout(this.connectionLost, left)
  }

  private scheduleRenew(ms = VOICE_RENEW_MS): void {
    if (!this.current()) return
    clearTimeout(this.timers.renew)
    this.timers.renew = setTimeout(() => void this.renew(), ms)
  }

  private async renew(): Promise<void> {
    if (!this.current() || this.token === undefined) return
    try {
      await this.askForGrant({ action: 'renew', token: this.token })
    } catch (error) {
      if (this.recovering) return
      // While the device slept, on a clock that may have slept too, the server forgot: nobody else has the voice.
      if (error instanceof VoiceOwnerRefused)
        return error.condition === 'conflict' ? this.lose('replaced') : this.connectionLost()
      if (!(error instanceof VoiceOwnerTimeout)) return this.lose('connection')
      if (this.kind === 'room' && this.allowReconnect) {
        const left = this.deadline - performance.now()
        if (left > VOICE_RENEW_RETRY_MS + VOICE_IQ_TIMEOUT_MS) this.scheduleRenew(VOICE_RENEW_RETRY_MS)
        return
      }
    }
    this.scheduleRenew()
  }
}
