import { useSyncExternalStore } from 'react'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'

/** An update of the program, as people see it. */
export interface UpdateView {
  phase: 'available' | 'downloading' | 'ready'
  /** Of the download. */
  percent: number
}

/** What people are told about the connection and about updates. */
export interface ConnectionStatus {
  /** "human": only the user can put it right. */
  state: 'ok' | 'update' | 'connecting' | 'offline' | 'human'
  title: string
  update?: UpdateView
}

const STATUSES = {
  ok: { state: 'ok', title: 'Всё в порядке' },
  connecting: { state: 'connecting', title: 'Подключаемся' },
  deviceOffline: { state: 'offline', title: 'Устройство без сети' },
  offline: { state: 'offline', title: 'Нет связи с сервером' },
} satisfies Record<string, ConnectionStatus>

export function connectionStatus(conn: ConnectionState, deviceOnline: boolean): ConnectionStatus {
  if (!deviceOnline) return STATUSES.deviceOffline
  if (conn === 'online') return STATUSES.ok
  return conn === 'error' || conn === 'offline' ? STATUSES.offline : STATUSES.connecting
}

function onNetworkChange(listener: () => void): () => void {
  window.addEventListener('online', listener)
  window.addEventListener('offline', listener)
  return () => {
    window.removeEventListener('online', listener)
    window.removeEventListener('offline', listener)
  }
}

export function useConnectionStatus(): ConnectionStatus {
  const conn = useSession((session) => session.conn)
  const deviceOnline = useSyncExternalStore(onNetworkChange, () => navigator.onLine)
  return connectionStatus(conn, deviceOnline)
}
