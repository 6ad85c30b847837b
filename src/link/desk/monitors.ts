import { answerWithin } from '@/core/answerWithin'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { isScreenSourceId } from '@/link/desk/deskMessage'
import { type DeskLink, isDeskCurrent, sendDeskMessage } from '@/link/desk/deskLink'
import { getDeskState, type LinkMonitor, patchDeskState } from '@/link/desk/deskState'

const MOST_MONITORS = 8
const PATIENCE_MS = 5000

function readMonitor(value: unknown): LinkMonitor | [] {
  const { id, name, bounds, displayId } = (value ?? {}) as Partial<Record<keyof LinkMonitor, unknown>>
  if (!isScreenSourceId(id)) return []
  const title = typeof name === 'string' ? name.trim().slice(0, 40) : ''
  return {
    id,
    name: title || 'Монитор',
    bounds: readBounds(bounds),
    displayId: typeof displayId === 'string' || typeof displayId === 'number' ? String(displayId) : '',
  }
}

function readBounds(value: unknown): LinkMonitor['bounds'] {
  const { x, y, width, height } = (value ?? {}) as Record<string, unknown>
  const sides = [x, y, width, height].filter((side): side is number => Number.isFinite(side))
  const [left = 0, top = 0, wide = 0, high = 0] = sides
  return sides.length === 4 && wide >= 2 && high >= 2 ? { x: left, y: top, width: wide, height: high } : null
}

/** This computer's screens; none without the desktop shell. */
export async function listLinkScreens(): Promise<LinkMonitor[]> {
  const listed: unknown = await answerWithin<unknown>(PATIENCE_MS, () => platformBridge()?.linkScreens?.(), [])
  return Array.isArray(listed) ? listed.flatMap(readMonitor).slice(0, MOST_MONITORS) : []
}

/** Host: tells its own screens and the viewer which monitors there are; in a trusted session only the granted one. */
export async function publishMonitors(link: DeskLink): Promise<LinkMonitor[]> {
  const all = await listLinkScreens()
  if (!isDeskCurrent(link)) return []
  const { trusted } = link
  const monitors = trusted
    ? all.filter(({ id, displayId }) => id === trusted.sourceId && displayId === trusted.displayId)
    : all
  patchDeskState({ monitors: monitors.map(({ id, name }) => ({ id, name })) })
  tellMonitors(link)
  return monitors
}

export function tellMonitors(link: DeskLink): void {
  const items = [...getDeskState().monitors]
  if (items.length > 0) sendDeskMessage({ t: 'mons', items }, link)
}
