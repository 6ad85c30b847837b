import { Component, type ComponentType, type ReactNode, useEffect, useState } from 'react'
import { log } from '@/core/log/logger'
import type { CabinDancerProps } from '@/dancer/CabinDancer'

const noteFailure = (error: unknown) => log.warn('dancer', 'nobody dances', error)

/** Leaves out what can't be drawn. */
class Decoration extends Component<{ children: ReactNode }> {
  override state = { failed: false }

  static getDerivedStateFromError = () => ({ failed: true })

  override componentDidCatch = noteFailure

  override render(): ReactNode {
    return !this.state.failed && this.props.children
  }
}

/** The dancers behind the cabin. Whatever goes wrong with them, the cabin goes on without. */
export function DancerPlace(props: CabinDancerProps) {
  const [{ Dancer }, setArrived] = useState<{ Dancer?: ComponentType<CabinDancerProps> }>({})
  useEffect(() => {
    import('@/dancer/CabinDancer').then(({ CabinDancer }) => setArrived({ Dancer: CabinDancer }), noteFailure)
  }, [])
  return <Decoration>{Dancer && <Dancer {...props} />}</Decoration>
}
