/*
 * Decides what a device may do in the household. A device id is turned into a role, the role into
 * a fixed list of rights, and the last two functions ask the same for this device from the shared
 * state.
 */
import type { Role } from '@/domvara/state/records'
import { getShuttleState } from '@/domvara/state/shuttleState'

export type Right = 'channels.manage' | 'password.set' | 'moderate' | 'roles.assign' | 'invite'
export type Roles = ReadonlyMap<string, Role>

export const ROLE_LABELS: Readonly<Record<Role, string>> = {
  owner: 'Владелец',
  adult: 'Взрослый',
  child: 'Ребёнок',
  guest: 'Гость',
}

const ROLE_RIGHTS: Readonly<Record<Role, readonly Right[]>> = {
  owner: ['channels.manage', 'password.set', 'moderate', 'roles.assign', 'invite'],
  adult: ['channels.manage', 'password.set', 'moderate', 'invite'],
  child: ['invite'],
  guest: [],
}

/** Everybody owns the household until somebody gives the first role. */
export const roleOf = (roles: Roles, deviceId: string): Role =>
  roles.size === 0 ? 'owner' : (roles.get(deviceId) ?? 'guest')

export const roleHas = (roles: Roles, deviceId: string, right: Right): boolean =>
  ROLE_RIGHTS[roleOf(roles, deviceId)].includes(right)

/**
 * Nobody moderates himself, and an owner can't be moderated once roles exist. Without the size
 * check an empty map would block everybody, since all count as owners then. With only A given
 * 'owner', B falls to 'guest' and may not moderate at all.
 */
export const canModerate = (roles: Roles, mine: string, theirs: string): boolean =>
  mine !== theirs && roleHas(roles, mine, 'moderate') && (roles.size === 0 || roleOf(roles, theirs) !== 'owner')

export function hasRight(right: Right): boolean {
  const { roles, deviceId } = getShuttleState()
  return roleHas(roles, deviceId, right)
}

export function myRole(): Role {
  const { roles, deviceId } = getShuttleState()
  return roleOf(roles, deviceId)
}
