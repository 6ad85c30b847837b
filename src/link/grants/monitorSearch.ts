import { isRecord } from '@/core/json'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { withTimeout } from '@/core/withTimeout'
import { isScreenSourceId } from '@/link/desk/deskMessage'

/** A monitor of this computer that may be opened to somebody. */
export interface GrantMonitor {
  id: string
  displayId: string
  name: string
  /** The shell knows where it is, so that a click can be placed on it. */
  canControl: boolean
}

const SHELL_ANSWERS_MS = 5000

/** Rejects when the shell fails or stays silent; none where there is no desktop shell. */
export async function findGrantMonitors(): Promise<GrantMonitor[]> {
  const screens: unknown = await withTimeout(
    (async () => platformBridge()?.linkScreens?.())(),
    SHELL_ANSWERS_MS,
    'the shell names no monitors',
  )
  if (!Array.isArray(screens)) return []
  return screens.flatMap((screen: unknown, at): GrantMonitor[] => {
    if (!isRecord(screen) || !isScreenSourceId(screen.id)) return []
    const { id, displayId, name, bounds } = screen
    // Shells may say the number itself.
    if ((typeof displayId !== 'string' && typeof displayId !== 'number') || displayId === '') return []
    const words = typeof name === 'string' ? name.trim() : ''
    return [{ id, displayId: String(displayId), name: words || `Монитор ${at + 1}`, canControl: Boolean(bounds) }]
  })
}
