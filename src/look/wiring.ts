import { handleAvatarEvent } from '@/look/avatars/avatarSync'
import { eventTakers } from '@/xmpp/ports'

/** Connects what the session calls but files of this folder do. */
export function wireLook(): void {
  eventTakers.join(handleAvatarEvent)
}
