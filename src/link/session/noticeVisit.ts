import { platformBridge } from '@/core/platform/bridgeTypes'

/** Somebody entered unasked. Whoever sits there may have the window in the tray, and sees only his mouse move. */
export function noticeVisit(title: string, body: string): void {
  void Promise.resolve(platformBridge()?.notifyShow?.({ title, body })).catch(() => {})
}
