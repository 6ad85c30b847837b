import { Slider } from '@/look/controls/Slider'
import { Icon } from '@/look/icons/Icon'
import { formatSpeed } from '@/media/players/playbackFormats'

interface SpeedControlProps {
  label: string
  min: number
  max: number
  speed: number
  /** The speed as it is shown. */
  text: string
  onChange: (speed: number) => void
}

export function SpeedControl({ label, min, max, speed, text, onChange }: SpeedControlProps) {
  return (
    <div className="playback-row">
      <span title="Замедлить / ускорить">{text}</span>
      <Slider
        label={label}
        title={`${formatSpeed(min)} … ${formatSpeed(max)}`}
        min={min}
        max={max}
        step={0.1}
        value={speed}
        onChange={onChange}
      />
      <button type="button" title="Сбросить на 1×" onClick={() => onChange(1)}>
        1×
      </button>
    </div>
  )
}

export function VolumeControl({ volume, onChange }: { volume: number; onChange: (volume: number) => void }) {
  const percent = `${Math.round(volume * 100)}%`
  return (
    <div className="playback-row">
      <span title="Громкость">
        <Icon name={volume === 0 ? 'speaker-off' : 'speaker'} size={16} />
      </span>
      <Slider
        label="Громкость"
        title={`Громкость ${percent}`}
        min={0}
        max={1}
        step={0.05}
        value={volume}
        onChange={onChange}
      />
      <span>{percent}</span>
    </div>
  )
}
