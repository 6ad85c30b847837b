import { useState } from 'react'
import { isAssistantAccountActive, useAssistantAccount } from '@/assistant/account'
import { useOpenedNotes } from '@/assistant/notes/findNotes'
import { actionLabel, openTarget } from '@/assistant/panel/actions'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { PhrasesPanel } from '@/assistant/phrases/PhrasesPanel'
import { phrasesOfAccount } from '@/assistant/phrases/savedPhrases'
import type { AssistantPose } from '@/assistant/robot/AssistantRobot'
import { playAssistantChirp, stopAssistantChirp } from '@/assistant/robot/playChirp'
import { playTimerFinished, unlockTimerAudio } from '@/assistant/timers/timerSignal'
import { VoiceButton } from '@/assistant/voice/VoiceButton'
import { showLocalErrors } from '@/core/log/errorJournal'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { ASSISTANT_VOICES, type AssistantSettings } from '@/core/settings/assistantSettings'
import { systemSoundGain, useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Choice } from '@/look/controls/Choice'
import { Disclosure } from '@/look/controls/Disclosure'
import { SettingRow } from '@/look/controls/SettingRow'
import { Slider } from '@/look/controls/Slider'
import { Switch } from '@/look/controls/Switch'
import { LookControls } from '@/look/palettes/LookControls'

/** A higher count plays the pose's motion again. */
export interface MotionPreview {
  pose: AssistantPose
  count: number
}

const assistantPoses: readonly (readonly [AssistantPose, string])[] = [
  ['idle', 'Товарищ'],
  ['hello', 'Приветствие'],
  ['attention', 'Внимание'],
  ['search', 'Поиск'],
  ['clarify', 'Уточнение'],
  ['result', 'Результат'],
  ['sleep', 'Сон'],
  ['laugh', 'Смех'],
  ['surprise', 'Удивление'],
]

const CORNERS = [
  { id: 'left', label: 'Слева' },
  { id: 'right', label: 'Справа' },
] as const

interface SettingsTabProps {
  preview: MotionPreview | undefined
  onPreview: (preview: MotionPreview) => void
}

export function SettingsTab({ preview, onPreview }: SettingsTabProps) {
  const account = useAssistantAccount()
  const [note, setNote] = useState('')
  const change = (changes: Partial<AssistantSettings>) => {
    stopAssistantChirp()
    setNote('')
    const { tre, patch } = useSettings.getState()
    patch({ tre: { ...tre, ...changes } })
  }
  return (
    <div className="assistant-settings">
      <div>
        <Button
          icon="settings"
          wide
          disabled={!account}
          onClick={() => openTarget({ kind: 'settings', section: 'general' }, account)}
        >
          Общие настройки приложения
        </Button>
        {!account && <p className="assistant-hint">Общие настройки доступны после входа.</p>}
        <Button icon="log" wide onClick={() => showLocalErrors('tre')}>
          Журнал ошибок
        </Button>
      </div>
      <VoiceButton mode="wake" />
      {platformBridge()?.treDesktopSet && <Companion change={change} />}
      <Sounds change={change} onNote={setNote} />
      <SettingRow title="Сигнал таймера">
        <Button small onClick={() => void tryTimerSignal(account, setNote)}>
          Прослушать
        </Button>
      </SettingRow>
      {note && <p role="status">{note}</p>}
      <LookControls compact />
      {account && <OwnPhrases key={account} account={account} />}
      <Disclosure title="Движения ТРЕ">
        <div role="group" aria-label="Предпросмотр движений" className="ui-buttons">
          {assistantPoses.map(([pose, title]) => (
            <Chip
              key={pose}
              selected={pose === preview?.pose}
              onClick={() => onPreview({ pose, count: (preview?.count ?? 0) + 1 })}
            >
              {title}
            </Chip>
          ))}
        </div>
      </Disclosure>
    </div>
  )
}

function OwnPhrases({ account }: { account: string }) {
  const [namesNotes] = useState(() => phrasesOfAccount(account).some(({ action }) => action.kind === 'note'))
  useOpenedNotes(namesNotes ? account : null) // their titles stand in the list
  return (
    <PhrasesPanel
      jid={account}
      draft={null}
      isCurrent={() => isAssistantAccountActive(account)}
      labelFor={(action) => actionLabel(action, account)}
      onDone={() => {}}
    />
  )
}

type Change = (changes: Partial<AssistantSettings>) => void

function Companion({ change }: { change: Change }) {
  const { desktopEnabled, desktopCorner } = useSettings((settings) => settings.tre)
  return (
    <div>
      <Switch
        label="На рабочем столе"
        checked={desktopEnabled}
        onChange={(enabled) => change({ desktopEnabled: enabled })}
      />
      {desktopEnabled && (
        <Choice
          label="Угол экрана"
          options={CORNERS}
          value={desktopCorner}
          onChange={(corner) => change({ desktopCorner: corner })}
        />
      )}
    </div>
  )
}

function Sounds({ change, onNote }: { change: Change; onNote: (note: string) => void }) {
  const { enabled, volume, voice } = useSettings((settings) => settings.tre)
  const choose = async (id: AssistantSettings['voice']) => {
    change({ voice: id })
    const { tre } = useSettings.getState()
    const started = await playAssistantChirp(tre, 'preview')
    const isNewest = useSettings.getState().tre === tre // a newer choice has cut this one short
    if (!started && isNewest && tre.enabled && tre.volume > 0) onNote('Звук не включился. Нажмите ещё раз.')
  }
  return (
    <section role="group" aria-label="Звуки ТРЕ">
      <Switch
        label="Звуки ТРЕ"
        hint={enabled ? 'Включён. Во время звонка молчит' : 'Тихий режим'}
        checked={enabled}
        onChange={(on) => change({ enabled: on })}
      />
      <span>{`Громкость ${volume}%`}</span>
      <Slider label="Громкость" min={0} max={100} value={volume} onChange={(value) => change({ volume: value })} />
      <div role="group" aria-label="Тембр" className="ui-buttons">
        {ASSISTANT_VOICES.map(({ id, name }) => (
          <Chip key={id} selected={id === voice} onClick={() => void choose(id)}>
            {name}
          </Chip>
        ))}
      </div>
    </section>
  )
}

async function tryTimerSignal(account: string | null, onNote: (note: string) => void): Promise<void> {
  onNote('')
  if (systemSoundGain(useSettings.getState()) <= 0) return onNote('Системные звуки выключены.')
  const unlocked = await unlockTimerAudio()
  const { open, tab } = assistantPanelStore.getState()
  if (!open || tab !== 'settings' || !isAssistantAccountActive(account)) return
  if (!unlocked || !playTimerFinished()) onNote('Сигнал не включился. Нажмите ещё раз.')
}
