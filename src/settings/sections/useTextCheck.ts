import { useState } from 'react'

/** A check that runs at a press and answers with a text. It may not fail. */
export function useTextCheck(check: () => Promise<string>, before = '') {
  const [text, setText] = useState(before)
  const [running, setRunning] = useState(false)
  const run = async () => {
    setRunning(true)
    setText('Проверяем…')
    setText(await check())
    setRunning(false)
  }
  return { text, running, run: () => void run() }
}
