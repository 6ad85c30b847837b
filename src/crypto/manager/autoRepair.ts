export type RepairPhase = 'idle' | 'waiting' | 'busy' | 'ok' | 'failed'

/** `message` is for the user. */
export interface RepairResult {
  ok: boolean
  message: string
}

interface RepairJob {
  phase: Exclude<RepairPhase, 'idle'>
  attempts: number
  /** The earliest next start, or the end of the quiet time after the last one. */
  nextAt: number
  timer?: ReturnType<typeof setTimeout>
  run?: Promise<RepairResult | null>
}

interface RepairHooks {
  /** Repairs need a connection and loaded keys. */
  available(): boolean
  repair(peer: string): Promise<RepairResult>
  changed(): void
}

/** Before the second and the third attempt; there is no fourth. */
const PAUSES_MS = [5_000, 30_000]
const QUIET_MS = 90_000

/**
 * Repairs the sessions with a peer at most three times in a row, then leaves it alone for a while: a peer whose
 * messages can never be decrypted mustn't cause endless traffic.
 */
export function createAutoRepair(hooks: RepairHooks) {
  const jobs = new Map<string, RepairJob>()
  let paused = false

  function start(peer: string, job: RepairJob): Promise<RepairResult | null> {
    if (jobs.get(peer) !== job) return Promise.resolve(null)
    if (job.run) return job.run
    clearTimeout(job.timer)
    job.timer = undefined
    if (paused || !hooks.available()) {
      job.phase = 'waiting'
      hooks.changed()
      return Promise.resolve(null)
    }
    job.phase = 'busy'
    job.attempts += 1
    job.run = run(peer, job)
    hooks.changed()
    return job.run
  }

  async function run(peer: string, job: RepairJob): Promise<RepairResult | null> {
    const result = await hooks
      .repair(peer)
      .catch(() => ({ ok: false, message: 'Не удалось наладить связь. Попробуем ещё раз.' }))
    if (jobs.get(peer) !== job) return null
    settle(job, result.ok)
    job.run = undefined
    if (job.phase === 'waiting' && hooks.available()) schedule(peer, job)
    hooks.changed()
    return result
  }

  function settle(job: RepairJob, ok: boolean): void {
    if (paused || !hooks.available()) {
      job.attempts -= 1 // cut off, not failed
      job.nextAt = 0
      job.phase = 'waiting'
      return
    }
    const pause = ok ? undefined : PAUSES_MS[job.attempts - 1]
    job.phase = ok ? 'ok' : pause === undefined ? 'failed' : 'waiting'
    job.nextAt = Date.now() + (pause ?? QUIET_MS)
  }

  function schedule(peer: string, job: RepairJob): void {
    if (paused || job.timer !== undefined) return
    job.timer = setTimeout(() => void start(peer, job), Math.max(0, job.nextAt - Date.now()))
  }

  function pause(): void {
    paused = true
    for (const job of jobs.values()) {
      clearTimeout(job.timer)
      job.timer = undefined
    }
  }

  return {
    phase: (peer: string): RepairPhase => jobs.get(peer)?.phase ?? 'idle',

    /** Null when nothing starts now: a job waits already, or the quiet time isn't over. */
    request(peer: string, { existing = false }: { existing?: boolean } = {}): Promise<RepairResult | null> {
      const job = jobs.get(peer)
      if (job?.run) return job.run
      if (job && (existing || job.phase === 'waiting' || job.nextAt > Date.now())) return Promise.resolve(null)
      const next: RepairJob = { phase: 'waiting', attempts: 0, nextAt: 0 }
      jobs.set(peer, next)
      return start(peer, next)
    },

    pause,

    resume(): void {
      paused = false
      for (const [peer, job] of jobs) if (job.phase === 'waiting' && !job.run) schedule(peer, job)
    },

    /** Forgets every job, and stays paused until `resume`. */
    reset(): void {
      pause()
      jobs.clear()
      hooks.changed()
    },
  }
}
