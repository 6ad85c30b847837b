import { closeChatSearch, patchChatScreen, showListForm, useChatScreen } from '@/chat/chatScreenStore'
import { addBackHandler } from '@/core/window/backNavigation'
import { backTarget } from '@/shell/main/screens'
import { useShell } from '@/shell/main/shellStore'

/** What a back step closes once no menu or dialog is open: they take their own. */
function goBack(): boolean {
  const { addContactOpen, createRoomOpen, membersOpen, chatSearchOpen } = useChatScreen.getState()
  if (addContactOpen || createRoomOpen) showListForm(null)
  else if (membersOpen) patchChatScreen({ membersOpen: false })
  else if (chatSearchOpen) closeChatSearch()
  else {
    const { screen, previousScreen } = useShell.getState()
    const target = backTarget(screen, previousScreen)
    if (!target) return false
    useShell.setState({ screen: target })
  }
  return true
}

export const takeBackSteps = (): (() => void) => addBackHandler(goBack, { priority: 'navigation' })
