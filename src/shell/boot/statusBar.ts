import { nativePlugin } from '@/core/platform/nativeRuntime'

interface StatusBar {
  setStyle(options: { style: 'DARK' }): Promise<void>
  setBackgroundColor(options: { color: string }): Promise<void>
}

/** Light signs on Android's status bar, over the dark that the page begins with. */
export function darkenStatusBar(): void {
  const bar = nativePlugin<StatusBar>('StatusBar')
  bar?.setStyle({ style: 'DARK' }).catch(() => {})
  bar?.setBackgroundColor({ color: '#06060b' }).catch(() => {})
}
