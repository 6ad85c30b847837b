import { answerWithin } from '@/core/answerWithin'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { type DeskLink, isDeskCurrent } from '@/link/desk/deskLink'
import { getDeskState, type LinkMonitor } from '@/link/desk/deskState'
import { releaseHeldInput } from '@/link/desk/heldInput'
import { listLinkScreens } from '@/link/desk/monitors'

/* Host: a click must land where the viewer aims it, also when somebody changes the resolution or the main screen. */

/** Another main screen moves this one, and only the shell knows. */
const LOOK_EVERY_MS = 3000
const PATIENCE_MS = 5000

type Shown = NonNullable<DeskLink['shown']>

const sizeOf = ({ track }: Shown): string => {
  const { width, height } = track?.getSettings() ?? {}
  return `${width} ${height}`
}

const isSamePlace = (a: LinkMonitor['bounds'], b: LinkMonitor['bounds']): boolean =>
  JSON.stringify(a) === JSON.stringify(b)

async function read(link: DeskLink, shown: Shown): Promise<void> {
  const size = sizeOf(shown)
  const monitors = await listLinkScreens()
  if (link.shown !== shown || !isDeskCurrent(link) || !monitors.length) return
  shown.size = size
  const { trusted } = link
  const monitor = monitors.find(({ id, displayId }) => id === shown.id && (!trusted || displayId === trusted.displayId))
  const bounds = monitor?.bounds ?? null
  if (isSamePlace(bounds, shown.bounds)) return
  releaseHeldInput() // while the shell still knows where it was pressed
  shown.bounds = bounds
  if (!trusted) await answerWithin(PATIENCE_MS, () => platformBridge()?.linkUseScreen?.(shown.id!), undefined)
}

/** Reads the place of the shown monitor now and then, for as long as it is that one. */
export function followPlace(link: DeskLink, shown: Shown): void {
  shown.size = sizeOf(shown)
  const timer = setInterval(() => {
    if (link.shown !== shown) clearInterval(timer)
    else if (getDeskState().armed) void read(link, shown)
  }, LOOK_EVERY_MS)
  link.undo.push(() => clearInterval(timer))
}

/** What input has to wait for: the picture has another size than when the monitor's place was read. */
export function placeInQuestion(link: DeskLink): Promise<void> | undefined {
  const { shown } = link
  if (!link.placing && shown?.size !== undefined && sizeOf(shown) !== shown.size)
    link.placing = read(link, shown).finally(() => (link.placing = undefined))
  return link.placing
}
