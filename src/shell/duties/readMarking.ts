import { useChatScreen } from '@/chat/chatScreenStore'
import { bareJid, conversationKey } from '@/core/jid'
import { hasOnePane } from '@/core/platform/detect'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import type { SessionFields } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { onSeenMore, standingIn } from '@/core/session/standing'
import { seenTexts } from '@/core/session/unread'
import { onUserBack } from '@/core/window/userAway'
import { isPageCovered, onCoverChange } from '@/look/overlay/overlayStack'
import { useShell } from '@/shell/main/shellStore'
import { ensureChatHistoryLoaded } from '@/xmpp/archive/chatHistoryPages'
import { tellHowFarRead } from '@/xmpp/markers/tellHowFarRead'
import { registerChatVisibility } from '@/xmpp/notify/chatVisibility'
import { isViewing, onChatOpened } from '@/xmpp/notify/notificationPolicy'

/** Whoever only passes by a chat hasn't read it. */
const READING_MS = 600

const unreadIn = ({ activeJid, contacts }: SessionFields): number =>
  (activeJid && findContact(contacts, activeJid)?.unread) || 0

const isInOpenRoom = ({ activeJid, contacts }: SessionFields): boolean =>
  Boolean(activeJid && findContact(contacts, activeJid)?.mucJoined)

const openTexts = ({ jid, activeJid, messages }: SessionFields) =>
  messages[conversationKey(jid ?? '', activeJid ?? '')] ?? []
const isReadable = ({ mine, omemoError }: ChatMessage) => !mine && !omemoError

/** Whether one came into the open chat, or one that was locked opened. The others may only be the last ones left. */
function hasNewText(now: SessionFields, before: SessionFields): boolean {
  const newest = openTexts(now).findLast(isReadable)
  const known = openTexts(before)
  if (!newest || newest.id === known.findLast(isReadable)?.id) return false
  return !known.some((message) => message.id === newest.id && isReadable(message))
}

/** On a phone a group's members take the place of its chat. */
const isUnderMembers = () => useChatScreen.getState().membersOpen && hasOnePane()

/** A call in its full view lies over the chat, like any dialog. */
const isChatFree = (): boolean => useShell.getState().screen === 'chats' && !isPageCovered() && !isUnderMembers()

/** Marks the open chat as read for as long as the user really looks at it. */
export function markReadWhileLooking(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** When he began to look. */
  let since = 0
  /** The chat was open before. What came meanwhile keeps its number until he has looked. */
  let cameBack = false
  let hideView = () => {}
  const openChat = () => useSession.getState().activeJid

  const look = async () => {
    const chat = openChat()
    clearTimeout(timer)
    if (!chat || !(await isViewing(bareJid(chat))) || openChat() !== chat) return
    clearTimeout(timer)
    const rest = since + READING_MS - Date.now()
    if (rest > 0) timer = setTimeout(() => void look(), rest)
    const standing = standingIn(chat)
    const seen = standing === 'end' ? undefined : standing()
    if (standing !== 'end' && !seen) return // the view is still to come
    if (rest <= 0 || !cameBack) onChatOpened(chat, seen)
    if (rest <= 0) tellHowFarRead(chat, seenTexts(chat, openTexts(useSession.getState()))) // he may turn away in the same moment
  }
  const lookAnew = () => {
    since = Date.now()
    cameBack = true
    void look()
  }
  const openChatAnew = () => {
    const { jid, activeJid, conn } = useSession.getState()
    hideView()
    // Others may hear before this one that the chat is left.
    hideView = registerChatVisibility(jid, activeJid, () => openChat() === activeJid && isChatFree())
    clearTimeout(timer)
    if (!activeJid) return
    if (conn === 'online') void ensureChatHistoryLoaded(activeJid)
    void look()
  }

  useSession.subscribe((now, before) => {
    if (now.activeJid !== before.activeJid) [since, cameBack] = [Date.now(), false]
    if (now.activeJid !== before.activeJid || now.conn !== before.conn) openChatAnew()
    // The archive brings what was missed also into the chat that is before the user's eyes.
    else if (now.contacts !== before.contacts && unreadIn(now) > unreadIn(before)) void look()
    else if (now.contacts !== before.contacts && isInOpenRoom(now) && !isInOpenRoom(before)) void look()
    else if (now.messages !== before.messages && hasNewText(now, before)) void look()
  })
  useShell.subscribe((now, before) => {
    if (now.screen !== before.screen) lookAnew()
  })
  useChatScreen.subscribe((now, before) => {
    if (now.membersOpen !== before.membersOpen) lookAnew()
  })
  onCoverChange(lookAnew)
  onUserBack(lookAnew)
  onSeenMore((isEnd) => {
    if (isEnd) return void look()
    clearTimeout(timer)
    timer = setTimeout(() => void look(), READING_MS)
  })
}
