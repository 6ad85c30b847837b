import { closeChatSearch, patchChatScreen, showAllChats, showListForm, useChatScreen } from '@/chat/chatScreenStore'
import { useSession } from '@/core/session/sessionStore'
import { addBackHandler, expectBackStep } from '@/core/window/backNavigation'
import { backTarget } from '@/shell/main/screens'
import { useShell } from '@/shell/main/shellStore'

/** Goes to the screen behind this one; false on the chats, which have none. */
export function leaveScreen(): boolean {
  const { screen, previousScreen } = useShell.getState()
  const target = backTarget(screen, previousScreen)
  if (target) useShell.setState({ screen: target })
  return target !== undefined
}

/** Back to all chats: who forgot a search, or the archive, would think that they are gone. */
function leaveFoundChats(): boolean {
  const { listQuery, archiveView } = useChatScreen.getState()
  const isListShown = useShell.getState().screen === 'chats' && !useSession.getState().activeJid
  if (!isListShown || !(listQuery || archiveView)) return false
  showAllChats()
  return true
}

/** What a back step closes once no menu or dialog is open: they take their own. */
function goBack(): boolean {
  const { addContactOpen, createRoomOpen, membersOpen, chatSearchOpen } = useChatScreen.getState()
  if (addContactOpen || createRoomOpen) showListForm(null)
  else if (membersOpen) patchChatScreen({ membersOpen: false })
  else if (chatSearchOpen) closeChatSearch()
  else return leaveFoundChats() || leaveScreen()
  return true
}

export function takeBackSteps(): void {
  addBackHandler(goBack, { priority: 'navigation' })
  useShell.subscribe(({ screen }) => {
    if (screen !== 'chats') expectBackStep()
  })
  useChatScreen.subscribe(({ listQuery, archiveView }) => {
    if (listQuery || archiveView) expectBackStep()
  })
}
