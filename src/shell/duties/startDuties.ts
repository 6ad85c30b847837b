import { startLiveGeoSharing } from '@/media/location/liveSharing'
import { tellOfTalksBehindWindow } from '@/shell/duties/closedWindow'
import { followTalks } from '@/shell/duties/followTalks'
import { followLockScreen } from '@/shell/duties/lockScreenCall'
import { reportLongPresses } from '@/shell/duties/longPresses'
import { prepareDeviceWhenOnline } from '@/shell/duties/onlineSteps'
import { markReadWhileLooking } from '@/shell/duties/readMarking'
import { reviveConnection } from '@/shell/duties/reconnectKicks'
import { takeBackSteps } from '@/shell/main/backSteps'
import { listenToShellEvents, openNotifiedChats } from '@/shell/main/shellEvents'

/** What the main window does besides showing itself, from now on. */
export function startDuties(): void {
  listenToShellEvents()
  openNotifiedChats()
  takeBackSteps()
  followTalks()
  tellOfTalksBehindWindow()
  markReadWhileLooking()
  reviveConnection()
  prepareDeviceWhenOnline()
  followLockScreen()
  reportLongPresses()
  startLiveGeoSharing()
}
