import { useRef } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFieldFocus } from '@/chat/composer/useFieldFocus'
import { mount } from '@/look/testing/mount'

function Field() {
  const field = useRef<HTMLTextAreaElement>(null)
  useFieldFocus(field, true, false)
  return <textarea ref={field} />
}

test.each([
  ['in a narrow window of a computer one types at once', 'fine', 'TEXTAREA'],
  ['on a phone one reads first', 'coarse', 'BODY'],
])('where a chat opens: %s', async (_where, pointer, focused) => {
  vi.stubGlobal('__WEB_SHELL__', true)
  vi.stubGlobal('matchMedia', (query: string) => ({
    matches: query === '(max-width: 920px)' || query === `(pointer: ${pointer})`,
  }))
  onTestFinished(() => void vi.unstubAllGlobals())
  onTestFinished(mount(<Field />))
  await new Promise(requestAnimationFrame)
  expect(document.activeElement?.tagName).toBe(focused)
})
