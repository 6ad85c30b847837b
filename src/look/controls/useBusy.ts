import { useState } from 'react'

/** Whether something that was begun here still runs, however it ends. */
export function useBusy(): [boolean, <T>(work: Promise<T>) => Promise<T>] {
  const [busy, setBusy] = useState(false)
  const watch = async <T>(work: Promise<T>) => {
    setBusy(true)
    try {
      return await work
    } finally {
      setBusy(false)
    }
  }
  return [busy, watch]
}
