import { useLayoutEffect, useRef } from 'react'

const MAX_HEIGHT = 150

/** The ref of a text field that grows and shrinks with its text, and what gives it one. */
export function useAutoGrow() {
  const field = useRef<HTMLTextAreaElement>(null)
  const before = useRef({ height: 0, length: 0 })

  function show(text: string): void {
    const element = field.current
    if (!element) return
    if (element.value !== text) element.value = text
    let { height } = before.current
    // One more character can only add a line: no need to let the field shrink and lay the page out twice.
    const typing = height > 0 && text.length === before.current.length + 1
    if (!text) {
      if (height) element.style.height = ''
      height = 0
    } else {
      if (!typing) element.style.height = 'auto'
      const needed = Math.min(element.scrollHeight, MAX_HEIGHT)
      if (!typing || needed > height) {
        height = needed
        element.style.height = `${height}px`
      }
    }
    before.current = { height, length: text.length }
  }
  useLayoutEffect(() => {
    const { value } = field.current!
    show(value) // it may begin with many lines
    field.current!.setSelectionRange(value.length, value.length) // or one would write on before it
  }, [])

  return { field, show }
}
