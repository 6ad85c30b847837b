import { type ComponentType, type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { LOADING_PATIENCE_MS } from '@/core/wait'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'

type Load<P> = () => Promise<ComponentType<P>>

/** What came once opens without a wait. */
const arrived = new WeakMap<object, unknown>()

/** Brings a part before anybody opens it: for `afterStart`. */
export async function loadAhead<P>(load: Load<P>): Promise<ComponentType<P>> {
  const part = await load()
  arrived.set(load, part)
  return part
}

interface LateProps<P> {
  /** Brings the component; always the same function. Give another one a `key` of its own. */
  load: Load<P>
  /** What the component gets. */
  props?: P
  /** Writes the journal. */
  onFailure: (error: unknown) => void
  /** Where the part is no page but opens over it: holds the words while it comes, or when it doesn't. */
  frame?: (words: ReactNode) => ReactNode
}

/** Draws a part of the program that is only loaded when somebody opens it. */
export function Late<P extends object>({ load, props, onFailure, frame = (words) => words }: LateProps<P>) {
  const [state, setState] = useState<{ Loaded?: ComponentType<P>; failed?: boolean }>(() => ({
    Loaded: arrived.get(load) as ComponentType<P> | undefined,
  }))
  const [tries, setTries] = useState(1)
  const noteFailure = useEffectEvent(onFailure)
  useEffect(() => {
    if (arrived.has(load)) return undefined
    let wanted = true
    const timer = setTimeout(setState, LOADING_PATIENCE_MS, { failed: true }) // it still opens when it comes
    const end = () => {
      wanted = false
      clearTimeout(timer)
    }
    loadAhead(load).then(
      (Loaded) => {
        if (!wanted) return
        end()
        setState({ Loaded })
      },
      (error: unknown) => {
        if (!wanted) return
        end()
        noteFailure(error)
        setState({ failed: true })
      },
    )
    return end
  }, [load, tries])

  const tryAgain = () => {
    setState({})
    setTries(tries + 1)
  }
  const { Loaded, failed } = state
  if (Loaded) return <Loaded {...(props as P)} />
  if (!failed) return frame(<EmptyState icon="loading" title="Открываем…" />)
  return frame(
    <EmptyState icon="satellite" title="Раздел не открылся">
      <div>
        <Button onClick={tryAgain}>Попробовать снова</Button>
        {/* Browsers may remember a file that failed until the page loads anew. */}
        <Button kind="plain" onClick={() => location.reload()}>
          Перезапустить
        </Button>
      </div>
    </EmptyState>,
  )
}
