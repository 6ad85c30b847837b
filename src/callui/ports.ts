import type { ComponentType } from 'react'
import { port } from '@/core/ports'

/* What the call screens ask of the folders above them. */

/** The cabin's own settings of sound and devices; null while there are none. `nativeOutput`: a phone leads the sound. */
export const loadCabinAudioControls = port((): Promise<ComponentType<{ nativeOutput: boolean }> | null> =>
  Promise.resolve(null),
)
