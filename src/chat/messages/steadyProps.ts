import { useLayoutEffect, useRef, useState } from 'react'
import { shallow } from 'zustand/shallow'

/* Rows are drawn anew only when a property of theirs is another one: these keep what they share the same. */

/** The same record as long as its fields are the same. */
export function useSteadyRecord<T extends object>(record: T): T {
  const [kept, keep] = useState(record)
  if (shallow(kept, record)) return kept
  keep(record)
  return record
}

/** One object for ever, whose functions run the newest ones given. */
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
