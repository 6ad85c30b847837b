import { isAssistantAccountActive } from '@/assistant/account'
import type { AssistantAction, AssistantDestination } from '@/assistant/commands/assistantIntent'
import { findDestination, settingsSectionAliases } from '@/assistant/commands/commandTables'
import type { AssistantTarget } from '@/assistant/help/troubleAnswers'
import { chatsByName } from '@/assistant/notes/findChats'
import { noteTitleOrDefault, notesNow } from '@/assistant/notes/findNotes'
import { type ActionButton, clarify, conversation, showAnswer } from '@/assistant/panel/conversation'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { startFocusTimer } from '@/assistant/timers/focusTimer'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { openChatFromAssistant } from '@/chat/drafts/assistantHandoff'
import { requestOpenScreen } from '@/chat/drafts/openScreenIntent'
import { useGuestMode } from '@/core/account/guestMode'
import { announce } from '@/core/appBus'
import { isMobileShell } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { openDomvaraMap } from '@/media/map/peopleMap'

/* What the buttons of answers do. Each acts for the account whose question it answered, and does nothing for another. */

type Account = string | null

const hidePanel = () => assistantPanelStore.getState().hide()

/** The login screen shows nothing else. */
const isAtLogin = (account: Account): boolean => !account && !useGuestMode.getState()

/** What the action is called now; null when it can't run. */
export function actionLabel(action: AssistantAction, account: Account): string | null {
  if (!isAssistantAccountActive(account)) return null
  switch (action.kind) {
    case 'settings':
      if (action.section === 'device' && !isMobileShell()) return null
      return settingsSectionAliases.find(({ id }) => id === action.section)?.title ?? null
    case 'navigate':
      return findDestination(action.destination)?.title ?? null
    case 'focus':
      return `Начать · ${action.minutes} мин`
    case 'note': {
      const note = notesNow(account).find(({ id }) => id === action.id)
      return note ? noteTitleOrDefault(note) : null
    }
    case 'chat':
      return chatsByName().find(({ jid }) => jid === action.id)?.name ?? null
    case 'cabin':
      if (useSession.getState().conn !== 'online') return null
      return useCabinSnapshot.getState().rows.find(({ jid }) => jid === action.id)?.name ?? null
  }
}

/** Opens a section of the settings, or a screen of the main window. */
export function openTarget(target: AssistantTarget, account: Account): void {
  if (!isAssistantAccountActive(account)) return
  if (target.kind === 'screen') {
    if (isAtLogin(account)) return clarify('Войдите в аккаунт, чтобы открыть раздел.')
    announce('tremzor-open-screen', target.screen)
    return hidePanel()
  }
  const mobile = isMobileShell()
  if (!account) return clarify('Войдите в аккаунт, чтобы открыть настройки.')
  if (target.section === 'device' && !mobile) return clarify('Раздел «Телефон» доступен в мобильном интерфейсе.')
  const { setSection, setOpen } = useSettings.getState()
  setSection(target.section === 'general' && mobile ? 'device' : target.section)
  setOpen(true)
  hidePanel()
}

function openChat(jid: string, account: Account): void {
  if (!account || !isAssistantAccountActive(account)) return
  if (jid !== account && !useSession.getState().contacts.some((contact) => contact.jid === jid))
    return clarify('Этот чат больше недоступен в списке диалогов.')
  openChatFromAssistant(jid, account)
  hidePanel()
}

/** The refusal for a place that nobody has without an account. */
export const accountPlaceRefusal = ({ kind }: AssistantDestination, account: Account): string | null =>
  account || kind === 'screen' ? null : `Войдите в аккаунт, чтобы открыть ${kind === 'map' ? 'карту' : '«Избранное»'}.`

function navigate(destination: AssistantDestination, account: Account): void {
  if (!isAssistantAccountActive(account)) return
  if (destination.kind === 'screen') return openTarget(destination, account)
  const refusal = accountPlaceRefusal(destination, account)
  if (refusal) return clarify(refusal)
  if (destination.kind === 'favorites') return openChat(account!, account)
  openDomvaraMap()
  hidePanel()
}

export function openItem(kind: 'note' | 'cabin', id: string, account: Account): void {
  if (!isAssistantAccountActive(account)) return
  // Only a note that was written just now is nobody's.
  if (isAtLogin(account))
    return showAnswer('Заметка сохранена на этом устройстве. Чтобы открыть её, нажмите «Войти без аккаунта».')
  if (requestOpenScreen({ kind, id, jid: account ?? '' })) hidePanel()
}

function startFocus(minutes: number): void {
  if (startFocusTimer(minutes)) showAnswer('Таймер запущен.', [], 'idle')
  else clarify('Сначала завершите текущий таймер.')
}

function runAction(action: AssistantAction, account: Account): void {
  if (!isAssistantAccountActive(account)) return
  conversation.setState({ phraseDraft: null })
  switch (action.kind) {
    case 'settings':
      return openTarget(action, account)
    case 'navigate':
      return navigate(action.destination, account)
    case 'chat':
      return openChat(action.id, account)
    case 'focus':
      return startFocus(action.minutes)
    case 'note':
    case 'cabin':
      if (account && actionLabel(action, account)) return openItem(action.kind, action.id, account)
      return clarify('Это действие сейчас недоступно. Откройте нужный раздел и проверьте доступ.')
  }
}

/** A button for an action, which the user may teach a phrase of his own. */
export const actionButton = (label: string, action: AssistantAction, account: Account): ActionButton => ({
  key: 'id' in action ? action.id : action.kind,
  label,
  phrase: action,
  run: () => runAction(action, account),
})

/** Opens the form that gives the action a phrase. */
export function teachPhrase(action: AssistantAction, account: Account): void {
  const label = actionLabel(action, account)
  if (label) conversation.setState({ phraseDraft: { action, label } })
  else clarify('Это действие сейчас недоступно.')
}
