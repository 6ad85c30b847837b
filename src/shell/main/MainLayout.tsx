import { useChatScreen } from '@/chat/chatScreenStore'
import { RecordingBar } from '@/chat/composer/RecordingBar'
import { useVoice } from '@/chat/composer/voiceMessage'
import { ChatListPane } from '@/chat/list/ChatListPane'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { useSession } from '@/core/session/sessionStore'
import { InRoomBarStub } from '@/domvara/rooms/InRoomBarStub'
import { openChat, showChats } from '@/shell/main/chatNavigation'
import { RetiredSpaceBanner } from '@/shell/main/RetiredSpaceBanner'
import { ScreenBody } from '@/shell/main/ScreenBody'
import type { ScreenId } from '@/core/screens'
import { bottomBarTab } from '@/shell/main/screens'
import { goTo, isChatListHidden, openRooms, useShell } from '@/shell/main/shellStore'
import { DesktopNavigationPortal } from '@/shell/navigation/DesktopRail'
import { MobileBottomBar } from '@/shell/navigation/MobileBottomBar'
import { StatusWiring } from '@/shell/navigation/StatusWiring'
import './layout.css'

/** The parts of the main window; `layout.css` decides which of them show, by these class names. */
function useLayoutClasses(): string {
  const screen = useShell((shell) => shell.screen)
  const railHidden = useShell((shell) => shell.railHidden)
  const chatsHidden = useShell(isChatListHidden)
  const listAuto = useChatScreen((chats) => chats.listAuto)
  const hasActive = useSession((session) => session.activeJid !== null)
  const hasContact = useSession(({ activeJid, contacts }) => contacts.some(({ jid }) => jid === activeJid))
  const states = {
    'has-active-chat': hasActive,
    'tremzor-chat-open': screen === 'chats' && hasContact,
    'tremzor-chat-list': screen === 'chats' && !hasContact,
    'tremzor-home': screen !== 'chats' && screen !== 'rooms',
    'tremzor-music': screen === 'rooms',
    'tremzor-hide-rail': railHidden,
    'tremzor-hide-chats': chatsHidden,
    'tremzor-list-auto': listAuto,
  }
  const present = Object.entries(states).flatMap(([name, on]) => (on ? [name] : []))
  return ['app-shell', 'space-desk', ...present].join(' ')
}

function Navigation() {
  const mobile = useMobileShell()
  const screen = useShell((shell) => shell.screen)
  const unread = useSession((session) => session.totalUnread())
  const open = (to: ScreenId) => (to === 'chats' ? showChats() : goTo(to))
  return mobile ? (
    <MobileBottomBar on={bottomBarTab(screen)} unread={unread} onOpen={open} />
  ) : (
    <DesktopNavigationPortal screen={screen} unread={unread} onOpen={open} />
  )
}

/** @param props.account bare JID */
export function MainLayout({ account }: { account: string }) {
  const inRooms = useShell((shell) => shell.screen === 'rooms')
  const isComposerShown = useVoice(({ composers }) => composers > 0)
  return (
    <main className={useLayoutClasses()}>
      <div className="app-notices">
        <RetiredSpaceBanner account={account} />
        {!isComposerShown && <RecordingBar />}
      </div>
      <ChatListPane account={account} onOpenChat={openChat} />
      <ScreenBody account={account} />
      {!inRooms && <InRoomBarStub onOpen={openRooms} />}
      <StatusWiring />
      <Navigation />
    </main>
  )
}
