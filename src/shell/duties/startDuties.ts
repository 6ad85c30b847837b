import { startLiveGeoSharing } from '@/media/location/liveSharing'
import { prepareDeviceWhenOnline } from '@/shell/duties/onlineSteps'
import { markReadWhileLooking } from '@/shell/duties/readMarking'
import { reviveConnection } from '@/shell/duties/reconnectKicks'
import { publishState } from '@/shell/duties/rootAttributes'
import { takeBackSteps } from '@/shell/main/backSteps'
import { listenToShellEvents } from '@/shell/main/shellEvents'

/** What the main window does besides showing itself, for as long as it lives. The answer ends it. */
export function startDuties(): () => void {
  const undo = [
    listenToShellEvents(),
    takeBackSteps(),
    publishState(),
    markReadWhileLooking(),
    reviveConnection(),
    prepareDeviceWhenOnline(),
    startLiveGeoSharing(),
  ]
  return () => undo.forEach((stop) => stop())
}
