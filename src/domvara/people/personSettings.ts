import { saveShuttle } from '@/domvara/ports'
import type { PersonSettings } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'

const NICKNAME_LENGTH = 40
const NOTE_LENGTH = 500
const LOUDEST = 200

export const DEFAULT_PERSON_SETTINGS: PersonSettings = {
  volume: 100,
  muted: false,
  videoOff: false,
  nickname: '',
  note: '',
}

/** The settings follow a device across its windows. */
const personKey = (peerId: string): string =>
  getShuttleState().participants.find((person) => person.peerId === peerId)?.deviceId || peerId

export const personSettings = (peerId: string): PersonSettings =>
  getShuttleState().people.get(personKey(peerId)) ?? DEFAULT_PERSON_SETTINGS

export function setPersonSettings(peerId: string, patch: Partial<PersonSettings>): void {
  const before = personSettings(peerId)
  const next = { ...before, ...patch }
  const volume = Number.isFinite(next.volume) ? next.volume : before.volume
  const person = {
    ...next,
    volume: Math.min(LOUDEST, Math.max(0, Math.round(volume))),
    nickname: next.nickname.trim().slice(0, NICKNAME_LENGTH),
    note: next.note.slice(0, NOTE_LENGTH),
  }
  setShuttleState({ people: new Map(getShuttleState().people).set(personKey(peerId), person) })
  void saveShuttle()
}
