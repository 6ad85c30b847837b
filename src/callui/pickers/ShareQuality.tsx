import { FRAME_RATES, type ShareMode, type ShareResolution, type ShareSettings } from '@/callui/pickers/screenChoice'
import { Choice } from '@/look/controls/Choice'
import { Select } from '@/look/controls/Field'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { Icon, type IconName } from '@/look/icons/Icon'

const MODES: readonly { id: ShareMode; title: string; detail: string; icon: IconName }[] = [
  { id: 'motion', title: 'Плавно', detail: 'Видео и игры', icon: 'play' },
  { id: 'detail', title: 'Текст', detail: 'Документы и схемы', icon: 'file' },
  { id: 'custom', title: 'Свои', detail: 'Ваши параметры', icon: 'settings' },
]

interface Quality {
  mode: ShareMode
  high: boolean
  resolution: ShareResolution
  frameRate: number
}

interface ShareQualityProps {
  android: boolean
  quality: Quality
  settings: ShareSettings
  onChange: (quality: Quality) => void
}

export function ShareQuality({ android, quality, settings, onChange }: ShareQualityProps) {
  const { mode, high, resolution, frameRate } = quality
  const best = mode === 'detail' && !android ? 'Исходное' : '1080p'
  return (
    <section className="call-picker-part" aria-label="Качество демонстрации">
      <header className="call-picker-head">
        <h3>Как покажем?</h3>
        <HelpPopover title="Качество демонстрации">
          <p>
            Видео и игры – 30 кадров в секунду. Текст – 5 кадров и высокая чёткость. Защищённое видео может показываться
            чёрным.
          </p>
        </HelpPopover>
      </header>
      <Choice
        hideLabel
        label="Режим демонстрации"
        value={mode}
        onChange={(next) => onChange({ ...quality, mode: next })}
        options={MODES.map(({ id, title, detail, icon }) => ({
          id,
          label: (
            <span className="call-picker-mode">
              <Icon name={icon} size={18} /> {title}
            </span>
          ),
          hint: detail,
        }))}
      />
      {mode === 'custom' ? (
        <div className="call-picker-custom">
          <Select
            label="Размер"
            aria-label="Разрешение"
            value={resolution}
            onChange={({ target }) => onChange({ ...quality, resolution: target.value as ShareResolution })}
          >
            <option value="720p">720p</option>
            <option value="1080p">1080p</option>
            {!android && <option value="source">Исходное</option>}
          </Select>
          <Select
            label="Кадры"
            aria-label="Кадров в секунду"
            value={frameRate}
            onChange={({ target }) => onChange({ ...quality, frameRate: Number(target.value) })}
          >
            {FRAME_RATES.map((rate) => (
              <option key={rate} value={rate}>
                {rate} к/с
              </option>
            ))}
          </Select>
        </div>
      ) : (
        <Choice
          hideLabel
          label="Разрешение демонстрации"
          value={high ? 'high' : 'low'}
          onChange={(next) => onChange({ ...quality, high: next === 'high' })}
          options={[
            { id: 'low', label: '720p' },
            { id: 'high', label: best },
          ]}
        />
      )}
      <p className="call-picker-note" role="status" aria-label="Параметры качества">
        {settings.resolution === 'source' ? 'Размер источника' : settings.resolution} · {settings.frameRate} к/с
      </p>
    </section>
  )
}
