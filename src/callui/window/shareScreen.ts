import { callController } from '@/calls/lifecycle/callController'
import { isLiveCall } from '@/calls/lifecycle/callSession'
import { patchCallView } from '@/callui/callView'
import type { ScreenShareChoice } from '@/callui/pickers/screenChoice'
import { showToast } from '@/core/notify/toast'

const HEIGHTS = { '720p': 720, '1080p': 1080, source: undefined }

/** @param stillShown the screen of before goes on */
const screenShareFailureText = (stillShown: boolean): string =>
  stillShown ? 'Экран не сменился – идёт прежний показ' : 'Экран не показан: доступ отклонён или окно закрыто'

/** Shows what was chosen, and says so when it can't be shown. */
export async function startCallScreenShare({ resolution, ...options }: ScreenShareChoice): Promise<void> {
  patchCallView({ pickerOpen: false })
  const blocked = callController.isScreenSharing() ? null : callController.screenShareBlocked()
  if (blocked) return showToast(blocked)
  const id = callController.current?.id
  const started = await callController.startScreenShare({ ...options, height: HEIGHTS[resolution] })
  const sharing = callController.isScreenSharing()
  patchCallView({ sharing })
  const { current } = callController
  const isOver = !isLiveCall(current) || current.id !== id // while the capture opened
  if (!started && !isOver) showToast(callController.screenShareError() || screenShareFailureText(sharing))
}
