import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { assignRole } from '@/domvara/state/assignRole'
import type { Role } from '@/domvara/state/records'
import { ROLE_LABELS, roleOf } from '@/domvara/state/roles'
import { Select } from '@/look/controls/Field'

const ROLE_ORDER: readonly Role[] = ['owner', 'adult', 'child', 'guest']

/** What a device may do in the household. */
export function RoleSelect({ deviceId, label, hideLabel }: { deviceId: string; label: string; hideLabel?: boolean }) {
  const { report } = useView()
  const role = useShuttle(({ roles }) => roleOf(roles, deviceId))
  return (
    <Select
      label={label}
      hideLabel={hideLabel}
      value={role}
      onChange={(event) => report(assignRole(deviceId, event.target.value as Role), 'Роль сохранена.')}
    >
      {ROLE_ORDER.map((id) => (
        <option key={id} value={id}>
          {ROLE_LABELS[id]}
        </option>
      ))}
    </Select>
  )
}
