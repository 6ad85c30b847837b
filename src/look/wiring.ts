import { accountReset } from '@/core/account/accountReset'
import { clearToasts } from '@/core/notify/toast'
import { toastsChanged } from '@/core/ports'
import { handleAvatarEvent } from '@/look/avatars/avatarSync'
import { arrangeToasts } from '@/look/overlay/toastPlace'
import { followFullScreen } from '@/look/overlay/fullScreen'
import { eventTakers } from '@/xmpp/ports'

/** Connects what the session calls but files of this folder do. */
export function wireLook(): void {
  eventTakers.join(handleAvatarEvent)
  toastsChanged.connect(arrangeToasts)
  accountReset.join(clearToasts)
  followFullScreen()
}
