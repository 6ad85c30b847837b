import { useLayoutEffect } from 'react'
import { useOfflineIndicator } from '@/chat/list/useOfflineIndicator'
import { observableStore } from '@/core/observableStore'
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

/** @param lost the session has been away for longer than a hiccup */
function connectionStatus(conn: ConnectionState, lost: boolean, deviceOnline: boolean): ConnectionStatus {
  if (!deviceOnline) return { state: 'offline', title: 'Устройство без сети' }
  if (lost) return { state: 'offline', title: 'Нет связи с сервером' }
  return conn === 'online' ? { state: 'ok', title: 'Всё в порядке' } : { state: 'connecting', title: 'Подключаемся' }
}

/** One for the whole window: a screen that opens late knows how long the session has been away. */
export const useConnectionStatus = observableStore<ConnectionStatus>(() => connectionStatus('idle', false, true))

/** Keeps `useConnectionStatus` current; the main window calls it once. */
export function useStatusWiring(): void {
  const conn = useSession((session) => session.conn)
  const lost = useOfflineIndicator(conn)
  const deviceOnline = navigator.onLine // the indicator draws us again when this changes
  useLayoutEffect(
    () => useConnectionStatus.setState(connectionStatus(conn, lost, deviceOnline), true),
    [conn, lost, deviceOnline],
  )
}
