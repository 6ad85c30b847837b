import { useEffect, useEffectEvent } from 'react'
import {
  type AudioApps,
  MAX_AUDIO_APPS,
  nativeExclusionBadge,
  perAppUnsupported,
  type ShareSoundState,
} from '@/callui/pickers/screenChoice'
import { useAudioInputs } from '@/callui/pickers/shareLists'
import { ANDROID_AUDIO_HELP, BROWSER_AUDIO_HELP, NATIVE_AUDIO_HELP } from '@/callui/pickers/shareTexts'
import { detectPlatform } from '@/core/platform/detect'
import { Button } from '@/look/controls/Button'
import { Choice } from '@/look/controls/Choice'
import { Select } from '@/look/controls/Field'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { CheckBox, Switch } from '@/look/controls/Switch'
import { Icon } from '@/look/icons/Icon'

interface ShareSoundProps {
  android: boolean
  /** What is shown can't have a sound. */
  silent: boolean
  /** It goes along, as things are chosen now. */
  on: boolean
  apps: AudioApps
  state: ShareSoundState
  onChange: (change: Partial<ShareSoundState>) => void
  /** Raised by each request for new lists. */
  round: number
  onReload: () => void
}

/** Which sound goes along with the picture. */
export function ShareSound(props: ShareSoundProps) {
  const { android, silent, on, apps, state, onChange } = props
  const unsupported = perAppUnsupported(apps, state)
  const mayBeSeparate = apps !== 'none' && detectPlatform() === 'desktop' && 'mediaDevices' in navigator
  const help = android ? ANDROID_AUDIO_HELP : apps === 'none' ? BROWSER_AUDIO_HELP : NATIVE_AUDIO_HELP
  return (
    <section className="call-picker-part">
      <div className="call-picker-switch">
        <Switch
          label="Звук устройства"
          checked={on}
          disabled={unsupported || silent}
          onChange={(wanted) => onChange({ wanted })}
        />
        <HelpPopover title="Звук демонстрации">
          {help.map((line) => (
            <p key={line}>{line}</p>
          ))}
        </HelpPopover>
      </div>
      {unsupported && (
        <Notice tone="warn">
          Windows не поддерживает разделение звука по приложениям. Можно выбрать отдельный аудиовход или показать экран
          без звука устройства.
        </Notice>
      )}
      {on && (state.separate ? <SeparateInput {...props} /> : apps !== 'none' && <HeardApps {...props} />)}
      {silent ? (
        <p className="call-picker-note">
          Для показа со звуком выберите весь экран или отдельную вкладку. Окно можно показать без звука.
        </p>
      ) : (
        !on && !unsupported && <p className="call-picker-note">Только изображение. Ваш микрофон работает отдельно.</p>
      )}
      {mayBeSeparate && (
        <Button
          small
          aria-pressed={state.separate}
          onClick={() => onChange(state.separate ? { separate: false } : { separate: true, wanted: true })}
        >
          {state.separate ? 'Вернуться к звуку приложений' : 'Использовать отдельный аудиовход'}
        </Button>
      )}
    </section>
  )
}

function SeparateInput({ state, onChange, round, onReload }: ShareSoundProps) {
  const inputs = useAudioInputs(round)
  const chosen = inputs?.some(({ id }) => id === state.inputId) ? state.inputId : ''
  const unplugged = inputs !== undefined && chosen !== state.inputId
  const forget = useEffectEvent(() => onChange({ inputId: '' }))
  useEffect(() => {
    if (unplugged) forget()
  }, [unplugged])
  return (
    <section className="call-picker-part" aria-label="Отдельный аудиовход">
      <div className="call-picker-input">
        <Select
          label="Звук для демонстрации"
          value={chosen}
          onChange={({ target }) => onChange({ inputId: target.value })}
        >
          <option value="">Выберите вход</option>
          {inputs?.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </Select>
        <IconButton icon="refresh" label="Обновить аудиовходы" onClick={onReload} />
      </div>
      <p className="call-picker-note">
        Направьте звук нужной программы на виртуальный кабель или линейный вход. Выведите звонок в наушники или на
        другой выход, чтобы собеседники не слышали себя.
      </p>
      {inputs?.length === 0 && (
        <Notice tone="warn">Нет доступных входов. Проверьте подключение и разрешения Windows.</Notice>
      )}
    </section>
  )
}

function HeardApps({ apps, state: { mode, appTokens }, onChange, onReload }: ShareSoundProps) {
  const loading = typeof apps !== 'object'
  const listed = loading ? [] : apps.apps
  const full = appTokens.length >= MAX_AUDIO_APPS
  return (
    <section className="call-picker-part" aria-label="Источники звука демонстрации">
      <div className="call-picker-head">
        <p className="call-picker-note">
          {nativeExclusionBadge(!loading && apps.supported, loading) && (
            <>
              <Icon name="shield" size={16} /> Звук Tremzor будет исключён
            </>
          )}
          {loading && 'Проверяем доступные приложения…'}
        </p>
        <IconButton icon="refresh" label="Обновить приложения" disabled={loading} onClick={onReload} />
      </div>
      <Choice
        hideLabel
        label="Какие приложения слышно"
        value={mode}
        onChange={(next) => onChange({ mode: next })}
        options={[
          { id: 'system', label: 'Все, кроме Tremzor' },
          { id: 'apps', label: 'Только выбранные' },
        ]}
      />
      {mode === 'system' ? (
        <p className="call-picker-note">Остальные звуки, включая уведомления и сторонние звонки.</p>
      ) : (
        <div>
          <p className="call-picker-note">До 4 приложений, вместе с их дочерними окнами.</p>
          {listed.map(({ token, label }) => {
            const checked = appTokens.includes(token)
            const others = appTokens.filter((other) => other !== token)
            return (
              <CheckBox
                key={token}
                label={<bdi>{label}</bdi>}
                checked={checked}
                disabled={!checked && full}
                onChange={(on) => onChange({ appTokens: on ? [...others, token] : others })}
              />
            )
          })}
          {!listed.length && !loading && <p>Откройте нужное приложение и обновите список.</p>}
        </div>
      )}
    </section>
  )
}
