import { saveShuttle } from '@/domvara/ports'
import { nextReplicated, type ReplicatedValue } from '@/domvara/state/register'
import { registers } from '@/domvara/state/registers'
import { hasRight } from '@/domvara/state/roles'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { NEED_HIGHER_ROLE, savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'

const LENGTH = 60

function applyDomvaraName(register: ReplicatedValue<{ name: string }>): void {
  registers.domvaraName = register
  setShuttleState({ domvaraName: register.value.name })
}

export async function setDomvaraName(name: string): Promise<ShuttleResult> {
  if (!hasRight('channels.manage')) return NEED_HIGHER_ROLE
  const value = { name: name.trim().slice(0, LENGTH) }
  applyDomvaraName(nextReplicated(registers.domvaraName, value, getShuttleState().selfId, Date.now()))
  return savedOr(saveShuttle(), 'Не сохранилось на устройстве.')
}
