/** As the phone names them. */
export type RouteWord = 'bt' | 'wired' | 'earpiece' | 'speaker'
export type CallRoute = 'bt' | 'wired' | 'ear' | 'speaker'
export type Headset = 'bt' | 'wired'

const ROUTE_WORDS: readonly RouteWord[] = ['bt', 'wired', 'earpiece', 'speaker']

export const isRouteWord = (value: unknown): value is RouteWord => ROUTE_WORDS.includes(value as RouteWord)
export const isHeadset = (value: unknown): value is Headset => value === 'bt' || value === 'wired'

export const toCallRoute = (word: RouteWord): CallRoute => (word === 'earpiece' ? 'ear' : word)
export const toRouteWord = (route: CallRoute): RouteWord => (route === 'ear' ? 'earpiece' : route)

/** Where the sound goes by itself: what the user wants, else the headset that came last, else any. */
export function chooseCallRoute(
  available: readonly RouteWord[],
  preferred: RouteWord | null = null,
  recent: Headset | null = null,
  fallback: 'earpiece' | 'speaker' = 'earpiece',
): RouteWord {
  const order = [preferred, recent, 'bt', 'wired', fallback === 'speaker' ? 'speaker' : null, 'earpiece'] as const
  return order.find((word) => word !== null && available.includes(word)) ?? 'speaker'
}

export const newHeadset = (before: readonly RouteWord[], after: readonly RouteWord[]): Headset | null =>
  (['bt', 'wired'] as const).find((kind) => after.includes(kind) && !before.includes(kind)) ?? null

/** The first list tells what is there, not what came. */
export const nextRecentHeadset = (
  before: readonly RouteWord[],
  after: readonly RouteWord[],
  recent: Headset | null,
): Headset | null => (before.length ? (newHeadset(before, after) ?? recent) : recent)

export const nextRouteOnTap = (
  route: CallRoute,
  available: readonly RouteWord[],
  recent: Headset | null,
): { route: RouteWord; user: RouteWord | null } =>
  route === 'speaker'
    ? { route: chooseCallRoute(available, null, recent), user: null }
    : { route: 'speaker', user: 'speaker' }
