import { useEffect, useLayoutEffect, useRef } from 'react'

const MAX_HEIGHT = 150

/** A phone's keyboard takes room from the field after the browser has shown where one writes. */
function showCaret(field: HTMLTextAreaElement): void {
  if (document.activeElement !== field || field.scrollHeight <= field.clientHeight) return
  const upToCaret = field.cloneNode() as HTMLTextAreaElement
  upToCaret.value = field.value.slice(0, field.selectionEnd)
  upToCaret.style.cssText = 'position: absolute; visibility: hidden; height: 0'
  field.after(upToCaret)
  const bottom = upToCaret.scrollHeight
  upToCaret.remove()
  field.scrollTop = Math.max(field.scrollTop, bottom - field.clientHeight)
}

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
      const room = element.parentElement!
      if (!typing) {
        room.style.minHeight = `${room.offsetHeight}px` // or the messages above would lose their place meanwhile
        element.style.height = 'auto'
      }
      const needed = Math.min(element.scrollHeight, MAX_HEIGHT)
      if (!typing || needed > height) {
        height = needed
        element.style.height = `${height}px`
      }
      room.style.minHeight = ''
    }
    before.current = { height, length: text.length }
  }
  useLayoutEffect(() => {
    const { value } = field.current!
    show(value) // it may begin with many lines
    field.current!.setSelectionRange(value.length, value.length) // or one would write on before it
  }, [])

  useEffect(() => {
    const element = field.current!
    let height = 0
    const sizes = new ResizeObserver(() => {
      if (element.clientHeight < height) showCaret(element)
      height = element.clientHeight
    })
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  return { field, show }
}
