import { assistantAccount, isAssistantAccountActive } from '@/assistant/account'
import { parseAssistantCommand } from '@/assistant/commands/parseCommand'
import { hasNoteText } from '@/assistant/notes/noteDraft'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { findPhrase } from '@/assistant/phrases/savedPhrases'
import { canAssistantListen } from '@/assistant/voice/listening'
import { startVoiceSession } from '@/assistant/voice/voiceSession'
import {
  finishDictation,
  isVoiceActive,
  stopVoice,
  type VoiceMode,
  type VoiceState,
  voiceStateStore,
} from '@/assistant/voice/voiceState'
import { announce } from '@/core/appBus'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import './voice.css'

const PHASES: Partial<Record<VoiceState['phase'], string>> = {
  microphone: 'Подключаем микрофон…',
  waiting: 'Микрофон включён. Скажите «Хэй ТРЕ».',
  command: 'Слушаю команду…',
  decoding: 'Распознаю речь…',
}

const voiceStatusText = ({ phase, note }: VoiceState): string => note || (PHASES[phase] ?? '')

/** Not through `show`: that would end the dictation which may have just begun. */
const handOver = (voiceDraft: string) => assistantPanelStore.setState({ open: true, tab: 'ask', voiceDraft })

/** A note that was asked for goes on with what is said next. */
function continueNote(account: string | null, command: string): ((text: string) => void) | null {
  const isNewNote = parseAssistantCommand(command)?.kind === 'note-create' && !findPhrase(account, command)
  if (!isNewNote || hasNoteText()) return null
  queueMicrotask(() => handOver(command)) // the panel looks whether a dictation runs, and it begins with this answer
  return (text) => {
    if (isAssistantAccountActive(account)) announce('tremzor-tre-note-dictated', text)
  }
}

function press(mode: VoiceMode): void {
  const voice = voiceStateStore.getState()
  if (mode === 'dictation' && isVoiceActive(voice) && voice.mode === 'dictation') finishDictation()
  else if (isVoiceActive(voice)) stopVoice()
  else if (!canAssistantListen()) stopVoice('Голосовой ввод доступен вне звонков, голосовой каюты и демонстрации.')
  else {
    const account = assistantAccount()
    startVoiceSession(mode, {
      canListen: canAssistantListen,
      onWake: () => assistantPanelStore.getState().show('ask'),
      onCommand: handOver,
      continueWithDictation: (command) => continueNote(account, command),
    })
  }
}

/** Beside the question field it takes one command; in the settings it switches the wake phrase on. */
export function VoiceButton({ mode }: { mode: VoiceMode }) {
  const voice = voiceStateStore()
  const active = isVoiceActive(voice)
  const status = voiceStatusText(voice)
  if (mode === 'wake')
    return (
      <div className="assistant-wake">
        <Button icon={active ? 'mic-off' : 'mic'} onClick={() => press(mode)}>
          {active ? 'Остановить микрофон' : 'Включить «Хэй ТРЕ»'}
        </Button>
        <p role="status">
          {status || 'Для «Хэй ТРЕ» микрофон слушает, пока приложение открыто. Речь распознаётся на устройстве.'}
        </p>
      </div>
    )
  const label = !active ? 'Продиктовать' : voice.mode === 'dictation' ? 'Закончить диктовку' : 'Остановить микрофон'
  return (
    <>
      <IconButton icon={active ? 'mic-off' : 'mic'} label={label} onClick={() => press(mode)} />
      {status && (
        <p role="status" className="assistant-voice-status">
          {status}
        </p>
      )}
    </>
  )
}
