const COPIED = ['font', 'letterSpacing', 'lineHeight', 'padding', 'whiteSpace', 'overflowWrap', 'tabSize'] as const

/** How far below a text area's upper edge the line of a position ends: a copy of it is measured. */
export function lineBottomAt(area: HTMLTextAreaElement, position: number): number {
  const style = getComputedStyle(area)
  const copy = document.createElement('div')
  for (const name of COPIED) copy.style[name] = style[name]
  Object.assign(copy.style, { position: 'absolute', visibility: 'hidden', width: `${area.clientWidth}px` })
  copy.textContent = area.value.slice(0, position)
  const caret = document.createElement('span')
  caret.textContent = '.'
  copy.append(caret)
  area.after(copy)
  const bottom = caret.offsetTop + caret.offsetHeight - area.scrollTop
  copy.remove()
  return bottom
}
