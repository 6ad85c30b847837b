import { log } from '@/core/log/logger'

/** How often the session came online in this run, and how. */
interface SessionBindStats {
  /** The server could resume the current one. */
  enabled: boolean
  connects: number
  resumed: number
  freshBinds: number
  /** 0 before the first one. */
  lastAt: number
  lastKind: 'unknown' | 'fresh' | 'resumed'
}

let stats: SessionBindStats = {
  enabled: false,
  connects: 0,
  resumed: 0,
  freshBinds: 0,
  lastAt: 0,
  lastKind: 'unknown',
}
let lastStreamId = ''

export const getSessionBindStats = (): SessionBindStats => ({ ...stats })

export function recordSessionBind({ enabled, id }: { enabled: boolean; id: string }): void {
  const resumed = enabled && id !== '' && id === lastStreamId
  stats = {
    enabled,
    connects: stats.connects + 1,
    resumed: stats.resumed + Number(resumed),
    freshBinds: stats.freshBinds + Number(enabled && !resumed),
    lastAt: Date.now(),
    lastKind: !enabled ? 'unknown' : resumed ? 'resumed' : 'fresh',
  }
  lastStreamId = id || lastStreamId
  log.info('xmpp', 'сессия поднята', {
    возобновление: enabled ? 'включено' : 'недоступно',
    как: stats.lastKind,
    всегоПодъёмов: stats.connects,
    возобновлено: stats.resumed,
    полныхВходов: stats.freshBinds,
  })
}
