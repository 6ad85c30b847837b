import { type PassportContext, samePassportContext } from '@/passport/binding/passportContext'
import type { PassportSnapshot } from '@/passport/binding/passportSnapshot'
import type { BindAnswer } from '@/passport/binding/relayRequests'

export type BindingState = 'no-relay' | 'idle' | 'waiting' | 'confirmed' | 'expired' | 'offline'

export interface SyncDependencies {
  read: () => PassportContext
  subscribe: (callback: () => void) => () => void
  configured: (relay: string) => boolean
  fetch: (relay: string, token: string, signal: AbortSignal) => Promise<PassportSnapshot | 'revoked' | null>
  poll: (relay: string, code: string, signal: AbortSignal) => Promise<BindAnswer>
  saveToken: (token: string) => void
  saveSnapshot: (snapshot: PassportSnapshot) => void
  forget: () => void
  setHandle: (handle: string) => void
  cancelBind: () => void
  state: (state: BindingState, note: string) => void
  /** The account is bound, or its request is over. */
  bound: () => void
  now?: () => number
}

const REQUEST_LIFE_MS = 900_000
const LONGEST_POLLING_MS = 1_800_000

/** One question to the relay at a time. Its answer counts as long as nothing changed that it depends on. */
class Operation {
  private expected: PassportContext
  private readonly abort = new AbortController()
  private readonly unsubscribe: () => void
  private readonly read: () => PassportContext

  constructor({ read, subscribe }: SyncDependencies, expected: PassportContext) {
    this.read = read
    this.expected = expected
    this.unsubscribe = subscribe(() => void this.isCurrent())
  }

  get signal(): AbortSignal {
    return this.abort.signal
  }

  isCurrent(): boolean {
    if (!this.signal.aborted && !samePassportContext(this.expected, this.read())) this.end()
    return !this.signal.aborted
  }

  /** Makes a change that the operation brings about itself. */
  commit(change: Partial<PassportContext>, effect: () => void): boolean {
    if (!this.isCurrent()) return false
    this.expected = { ...this.expected, ...change }
    effect()
    return this.isCurrent()
  }

  end(): void {
    this.unsubscribe()
    this.abort.abort()
  }
}

export function createPassportSync(deps: SyncDependencies) {
  const { read, configured, state, bound, now = Date.now } = deps
  let running: Operation | undefined
  let disposed = false
  /** The context in which the last binding ended, however it did. */
  let held: PassportContext | undefined
  let polled: { identity: string; since: number } | undefined

  async function run(context: PassportContext, work: (operation: Operation) => Promise<void>): Promise<void> {
    const operation = (running = new Operation(deps, context))
    try {
      await work(operation)
    } catch {
      // told by whoever works, as far as the user can do something
    } finally {
      operation.end()
      running = undefined
    }
  }

  async function takeSnapshot(operation: Operation, relay: string, token: string): Promise<void> {
    const snapshot = await deps.fetch(relay, token, operation.signal)
    if (!operation.isCurrent()) return
    if (snapshot === 'revoked') operation.commit({ token: '' }, deps.forget)
    else if (snapshot) deps.saveSnapshot(snapshot)
  }

  async function refresh(): Promise<void> {
    if (running || disposed) return
    const context = read()
    const { owner, relay, token } = context
    if (owner && token && configured(relay)) await run(context, (operation) => takeSnapshot(operation, relay, token))
  }

  async function takeBinding(operation: Operation, { relay }: PassportContext, answer: BindAnswer): Promise<void> {
    if (answer.status === 'confirmed') {
      const { token, telegram } = answer
      if (!operation.commit({ token }, () => deps.saveToken(token))) return
      deps.setHandle(telegram.username || String(telegram.id))
      if (!operation.commit({ request: null }, deps.cancelBind)) return
      held = read()
      state('confirmed', '')
      bound()
      await takeSnapshot(operation, relay, token)
    } else if (answer.status === 'gone') {
      const isCurrent = operation.commit({ request: null }, deps.cancelBind)
      held = read()
      state('expired', 'Код уже использован или устарел. Начните привязку заново.')
      if (isCurrent) bound()
    } else if (answer.status === 'offline') state('offline', answer.error)
  }

  async function poll(): Promise<void> {
    if (running || disposed) return
    const context = read()
    const { owner, relay, request } = context
    if (!owner || !configured(relay)) return
    if (!request) {
      if (held && samePassportContext(held, context)) return
      held = undefined
      state('idle', '')
      return
    }
    const identity = JSON.stringify([owner, relay, request.code, request.at])
    const isNew = polled?.identity !== identity
    if (isNew) {
      polled = { identity, since: now() }
      held = undefined
    }
    const isOld = request.at !== null && now() - request.at > REQUEST_LIFE_MS
    if (isOld || now() - polled!.since > LONGEST_POLLING_MS) {
      held = context
      state('expired', 'Код устарел. Нажмите «Привязать Telegram» ещё раз.')
      return
    }
    await run(context, async (operation) => {
      // A further try leaves "offline" until the answer is there.
      if (isNew) state('waiting', '')
      if (!operation.isCurrent()) return
      const answer = await deps.poll(relay, request.code, operation.signal)
      if (!operation.isCurrent()) return
      if (answer.status === 'pending') state('waiting', '')
      await takeBinding(operation, context, answer)
    })
  }

  return {
    refresh,
    poll,
    dispose() {
      disposed = true
      running?.end()
    },
  }
}
