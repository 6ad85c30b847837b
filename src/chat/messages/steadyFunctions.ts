import { useLayoutEffect, useRef, useState } from 'react'

/** One object for ever, whose functions run the newest ones given: what gets it needn't be drawn anew for them. */
export function useSteadyFunctions<T extends { [K in keyof T]: (...args: never[]) => unknown }>(functions: T): T {
  const newest = useRef(functions)
  useLayoutEffect(() => {
    newest.current = functions
  })
  const [steady] = useState(() => {
    const entries = (Object.keys(functions) as (keyof T)[]).map((name) => [
      name,
      (...args: never[]) => newest.current[name](...args),
    ])
    return Object.fromEntries(entries) as T
  })
  return steady
}
