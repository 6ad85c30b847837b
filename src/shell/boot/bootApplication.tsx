import { createRoot } from 'react-dom/client'
import { ensurePlatformBridge } from '@/core/platform/installBridge'
import { AppShell } from '@/shell/main/AppShell'
import { connectPorts } from '@/shell/wiring'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import '@/look/theme/theme.css'

export function bootApplication(): void {
  connectPorts()
  getTextOutbox()
  ensurePlatformBridge()
  createRoot(document.getElementById('root')!).render(<AppShell />)
}
