import { SendToDevelopersButton as reportButtonSlot } from '@/media/ports'
import { recordSessionBind } from '@/settings/check/sessionBinds'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { recordSessionBind as sessionBindSlot } from '@/xmpp/ports'

/** Plugs the settings into the rest. */
export function wireSettings(): void {
  reportButtonSlot.connect(SendToDevelopersButton)
  sessionBindSlot.connect(recordSessionBind)
}
