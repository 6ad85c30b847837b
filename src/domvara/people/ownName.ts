import { announceLobby, announcePresence, saveShuttle } from '@/domvara/ports'
import { refreshParticipants } from '@/domvara/people/participants'
import { setShuttleState } from '@/domvara/state/shuttleState'
import { refused, savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'

const LENGTH = 40

export function renameSelf(name: string): Promise<ShuttleResult> {
  const displayName = name.trim().slice(0, LENGTH)
  if (!displayName) return Promise.resolve(refused('Имя не может быть пустым.'))
  setShuttleState({ displayName })
  announcePresence()
  announceLobby()
  refreshParticipants()
  return savedOr(saveShuttle(), 'Имя сменилось, но не сохранилось на устройстве.')
}

export const dismissNotice = (): void => setShuttleState({ notice: null })
