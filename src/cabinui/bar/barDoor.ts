import type { ComponentType } from 'react'
import { observableStore } from '@/core/observableStore'

interface CabinBar {
  /** The controls of the open cabin, once they have come. */
  Bar: ComponentType<{ onOpenCabin: () => void }> | null
  /** The cabin's own screen is shown, which has the same ones. */
  atCabin: boolean
}

export const useCabinBar = observableStore<CabinBar>(() => ({ Bar: null, atCabin: false }))

export async function loadCabinBar(): Promise<void> {
  const { CabinCallBar } = await import('@/cabinui/bar/CabinCallBar')
  useCabinBar.setState({ Bar: CabinCallBar })
}
