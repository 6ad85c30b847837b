import { nativePlugin } from '@/core/platform/nativeRuntime'

interface Haptics {
  impact(options: { style: 'LIGHT' | 'MEDIUM' | 'HEAVY' }): Promise<unknown>
}

/** A buzz is never worth a failure. */
function feel(act: (haptics: Haptics) => Promise<unknown>): void {
  const haptics = nativePlugin<Haptics>('Haptics')
  if (haptics) act(haptics).catch(() => {})
}

export const hapticLight = () => feel((haptics) => haptics.impact({ style: 'LIGHT' }))
export const hapticMedium = () => feel((haptics) => haptics.impact({ style: 'MEDIUM' }))
export const hapticHeavy = () => feel((haptics) => haptics.impact({ style: 'HEAVY' }))
