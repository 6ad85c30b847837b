import { assistantAccount } from '@/assistant/account'
import { assistantListenBlock } from '@/assistant/listenBlock'
import {
  changeNoteDraft,
  dropEmptyNoteDraft,
  leaveNoteDraft,
  noteDraftStore,
  restoreNoteDraft,
} from '@/assistant/notes/noteDraft'
import { takeSpokenCommand } from '@/assistant/panel/answerQuestion'
import { conversation, forgetConversation, restConversation } from '@/assistant/panel/conversation'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { stopAssistantChirp } from '@/assistant/robot/playChirp'
import { cancelFocusTimer } from '@/assistant/timers/focusTimer'
import { useSession } from '@/core/session/sessionStore'

const GREETING_MS = 620

let greeting: ReturnType<typeof setTimeout> | undefined

function greet(): void {
  conversation.setState({ pose: 'hello' })
  clearTimeout(greeting)
  greeting = setTimeout(() => {
    if (conversation.getState().pose === 'hello') conversation.setState({ pose: 'idle' })
  }, GREETING_MS)
}

/** Nobody dictates into a form that isn't there, but its text stays. */
function restNoteDraft(): void {
  dropEmptyNoteDraft()
  const { draft } = noteDraftStore.getState()
  if (draft?.handsFree) changeNoteDraft(draft.id, { handsFree: false })
}

function takeVoiceDraft(): void {
  const { open, voiceDraft } = assistantPanelStore.getState()
  if (!open || !voiceDraft || assistantListenBlock.getState().blocked) return
  assistantPanelStore.setState({ voiceDraft: '' }) // first: taking it changes stores that lead back here
  takeSpokenCommand(voiceDraft)
}

/** Keeps the conversation in step with the panel, the account and the listening block. The answer ends that. */
export function followPanel(): () => void {
  let account = assistantAccount()
  restoreNoteDraft()
  if (assistantPanelStore.getState().open) greet()
  takeVoiceDraft()
  const undo = [
    assistantPanelStore.subscribe((now, before) => {
      if (now.open && !before.open) greet()
      if (!now.open && before.open) {
        restConversation()
        restNoteDraft()
      }
      takeVoiceDraft()
    }),
    useSession.subscribe(() => {
      const signedIn = assistantAccount()
      if (signedIn === account) return
      account = signedIn
      forgetConversation()
      leaveNoteDraft()
      restoreNoteDraft()
      cancelFocusTimer()
    }),
    assistantListenBlock.subscribe(({ blocked }) => {
      forgetConversation()
      if (!blocked) return
      stopAssistantChirp()
      assistantPanelStore.getState().hide()
    }),
  ]
  return () => {
    clearTimeout(greeting)
    for (const stop of undo) stop()
  }
}
