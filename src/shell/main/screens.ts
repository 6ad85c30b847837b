import { SERVICE_IDS, type ServiceId } from '@/shell/services/catalog'

/** What the main window shows. */
export type ScreenId = 'chats' | 'rooms' | 'passport' | 'services' | ServiceId

export const isServiceId = (id: unknown): id is ServiceId => SERVICE_IDS.includes(id as ServiceId)

/** Where a back step leads; nowhere from the chats. */
export function backTarget(screen: ScreenId, previous?: ScreenId): ScreenId | undefined {
  if (screen === 'chats') return undefined
  if (screen === 'passport' || screen === 'services') return 'chats'
  return screen === 'rooms' && previous && previous !== 'rooms' ? previous : 'services'
}

export type Tab = 'passport' | 'services' | 'rooms' | 'chats'

/** The tab of the bottom bar that a screen belongs to. */
export const bottomBarTab = (screen: ScreenId): Tab => (isServiceId(screen) ? 'services' : screen)
