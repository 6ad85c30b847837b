import { SettingRow } from '@/look/controls/SettingRow'
import { Slider } from '@/look/controls/Slider'

interface VolumeSliderProps {
  title: string
  desc: string
  /** Percent. */
  value: number
  max?: number
  onChange: (value: number) => void
  onRelease?: () => void
}

/** The keys that move a slider: the end of any other one, as of Tab, releases nothing. */
const MOVING_KEY = /^(?:Arrow|Page|Home|End)/

export const VolumeSlider = ({ title, desc, value, max = 100, onChange, onRelease }: VolumeSliderProps) => (
  <SettingRow title={title} hint={desc}>
    <span className="settings-volume">
      <Slider
        label={title}
        aria-valuetext={`${value}%`}
        min={0}
        max={max}
        step={5}
        value={value}
        onChange={onChange}
        onSettle={(_chosen, by) => by === 'press' && onRelease?.()}
        onKeyUp={({ key }) => MOVING_KEY.test(key) && onRelease?.()}
      />
      <output>{value}%</output>
    </span>
  </SettingRow>
)
