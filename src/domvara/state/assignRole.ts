import { saveShuttle } from '@/domvara/ports'
import type { Role } from '@/domvara/state/records'
import { nextReplicated, type ReplicatedValue } from '@/domvara/state/register'
import { registers } from '@/domvara/state/registers'
import { hasRight, type Roles } from '@/domvara/state/roles'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { NEED_HIGHER_ROLE, refused, savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'

function applyRoles(register: ReplicatedValue<Roles>): void {
  registers.roles = register
  setShuttleState({ roles: register.value })
}

/** Null takes the role back. Whoever gives the first one owns the household. */
export async function assignRole(deviceId: string, role: Role | null): Promise<ShuttleResult> {
  if (!hasRight('roles.assign')) return NEED_HIGHER_ROLE
  const { deviceId: mine, roles, selfId } = getShuttleState()
  if (deviceId === mine && role !== 'owner') return refused('Владелец не может снять с себя роль.')
  const next = new Map(roles.size > 0 ? roles : [[mine, 'owner'] as const])
  if (role) next.set(deviceId, role)
  else next.delete(deviceId)
  applyRoles(nextReplicated(registers.roles, next, selfId, Date.now()))
  return savedOr(saveShuttle(), 'Роли сменились, но не сохранились.')
}
