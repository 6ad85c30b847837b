/*
 * Shows a stored device choice as a select that always has an option for its value, even when the
 * device is not in the list.
 */
import { Select } from '@/look/controls/Field'

interface DeviceSelectProps {
  label: string
  /** The stored choice; it stays chosen while the device is away. */
  chosen: string
  devices: readonly { id: string; label: string }[]
  disabled?: boolean
  /**
   * Gets 'default' for the system's choice, not an empty string.
   */
  onChoose: (id: string) => void
}

export function DeviceSelect({ label, chosen, devices, disabled, onChoose }: DeviceSelectProps) {
  const value = chosen || 'default'
  // Browsers may list a 'default' device of their own, which would double the fixed first option.
  const listed = devices.filter(({ id }) => id !== 'default')
  // With 'abc' stored and an empty list, as before the first answer, this is true and an extra
  // option carries 'abc'.
  const isAway = value !== 'default' && !listed.some(({ id }) => id === value)
  return (
    <Select label={label} value={value} disabled={disabled} onChange={(event) => onChoose(event.target.value)}>
      <option value="default">По умолчанию в системе</option>
      {isAway && <option value={value}>Выбранное устройство недоступно</option>}
      {listed.map(({ id, label: name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </Select>
  )
}
