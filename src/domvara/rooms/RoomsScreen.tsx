import { type ReactNode, useEffect } from 'react'
import { clearLegacyShuttleServer } from '@/domvara/rooms/clearLegacyShuttleServer'
import './rooms.css'

/** Around what the main window shows for the rooms. */
export function RoomsScreen({ children }: { children: ReactNode }) {
  useEffect(() => clearLegacyShuttleServer(), [])
  return <div className="rooms-screen">{children}</div>
}
