import type { ComponentType } from 'react'
import { observableStore } from '@/core/observableStore'

/** The controls of the open cabin, once they have come. */
export const useCabinBar = observableStore<{ Bar: ComponentType<{ onOpenCabin: () => void }> | null }>(() => ({
  Bar: null,
}))

export async function loadCabinBar(): Promise<void> {
  const { CabinCallBar } = await import('@/cabinui/bar/CabinCallBar')
  useCabinBar.setState({ Bar: CabinCallBar })
}
