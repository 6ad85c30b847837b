import { isServiceId, type ScreenId } from '@/core/screens'

/** Where a back step leads; nowhere from the chats. */
export function backTarget(screen: ScreenId, previous?: ScreenId): ScreenId | undefined {
  if (screen === 'chats') return undefined
  if (screen === 'passport' || screen === 'services') return 'chats'
  return screen === 'rooms' && previous && previous !== 'rooms' ? previous : 'services'
}

export type Tab = 'passport' | 'services' | 'rooms' | 'chats'

/** The tab of the bottom bar that a screen belongs to. */
export const bottomBarTab = (screen: ScreenId): Tab => (isServiceId(screen) ? 'services' : screen)
