import { announce } from '@/core/appBus'
import { observableStore } from '@/core/observableStore'
import { useSession } from '@/core/session/sessionStore'
import type { ScreenId } from '@/core/screens'

interface ShellState {
  screen: ScreenId
  /** The screen that was left for the cabins. */
  previousScreen: ScreenId
  railHidden: boolean
  chatsHidden: boolean
  /** The cabins have a choice of their own about the chat list. */
  roomsChatsHidden: boolean
}

/** Where the main window is. Lasts as long as the page. */
export const useShell = observableStore<ShellState>(() => ({
  screen: 'chats',
  previousScreen: 'services',
  railHidden: false,
  chatsHidden: false,
  roomsChatsHidden: true,
}))

export const isChatListHidden = ({ screen, chatsHidden, roomsChatsHidden }: ShellState): boolean =>
  screen === 'rooms' ? roomsChatsHidden : chatsHidden

export function openRooms(): void {
  const { screen } = useShell.getState()
  if (screen !== 'rooms') useShell.setState({ previousScreen: screen })
  useShell.setState({ roomsChatsHidden: true })
  announce('tremzor-close-cabin-chat')
  useShell.setState({ screen: 'rooms' })
}

/** The cabin that the user is in, from wherever he is. */
export function openCabin(): void {
  openRooms()
  announce('tremzor-open-cabin')
}

/** Shows a screen and leaves the open chat as it is. */
export function showScreen(screen: ScreenId): void {
  if (screen === 'rooms') openRooms()
  else useShell.setState({ screen })
}

/** The user goes to another part of the program. Link may go on with the person of the open chat. */
export function goTo(screen: ScreenId): void {
  if (screen !== 'chats' && screen !== 'link') useSession.getState().setActive(null)
  showScreen(screen)
}

export const toggleRail = (): void => useShell.setState(({ railHidden }) => ({ railHidden: !railHidden }))

export const toggleChats = (): void =>
  useShell.setState(({ screen, chatsHidden, roomsChatsHidden }) =>
    screen === 'rooms' ? { roomsChatsHidden: !roomsChatsHidden } : { chatsHidden: !chatsHidden },
  )
