import { type ComponentType, useEffect, useEffectEvent, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'

interface LateProps {
  /** Brings the component. Give another one a `key` of its own. */
  load: () => Promise<ComponentType>
  /** Writes the journal. */
  onFailure: (error: unknown) => void
}

/** Draws a part of the program that is only loaded when somebody opens it. */
export function Late({ load, onFailure }: LateProps) {
  const [state, setState] = useState<{ Loaded?: ComponentType; failed?: boolean }>({})
  const [tries, setTries] = useState(1)
  const noteFailure = useEffectEvent(onFailure)
  useEffect(() => {
    let wanted = true
    load().then(
      (Loaded) => wanted && setState({ Loaded }),
      (error: unknown) => {
        if (!wanted) return
        noteFailure(error)
        setState({ failed: true })
      },
    )
    return () => void (wanted = false)
  }, [load, tries])

  const tryAgain = () => {
    setState({})
    setTries(tries + 1)
  }
  const { Loaded, failed } = state
  if (Loaded) return <Loaded />
  if (!failed) return <EmptyState icon="loading" title="Открываем…" />
  return (
    <EmptyState icon="satellite" title="Раздел не открылся">
      <div>
        <Button onClick={tryAgain}>Попробовать снова</Button>
        {/* Browsers may remember a file that failed until the page loads anew. */}
        <Button kind="plain" onClick={() => location.reload()}>
          Перезапустить
        </Button>
      </div>
    </EmptyState>
  )
}
