import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { Composer } from '@/chat/composer/Composer'
import { addPendingAttachments, getPendingAttachments, makePendingAttachment } from '@/chat/drafts/pendingAttachments'
import { useSession } from '@/core/session/sessionStore'
import { takeDoublePressesAsOne } from '@/core/window/meantPresses'
import { mount, send } from '@/look/testing/mount'

test('whoever takes out one photo after another at the same place leaves none of them in, a double press takes one, and one press more nothing', () => {
  const boris = 'boris@kavinta.test'
  useSession.getState().setOnline('anna@kavinta.test')
  takeDoublePressesAsOne()
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const close = mount(<Composer to={boris} />)
  const photos = ['1', '2', '3', '4', '5', '6'].map((name) => makePendingAttachment(new File([name], name), name))
  act(() => addPendingAttachments(boris, photos))
  const press = (after: number, target: Element) => {
    now += after
    for (const type of ['pointerdown', 'click']) {
      const event = new PointerEvent(type, { bubbles: true, cancelable: true, button: 0, detail: 1, isPrimary: true })
      Object.defineProperty(event, 'timeStamp', { value: now })
      send(target, event)
    }
  }
  const left = [1000, 150, 550, 600, 900, 900, 900].map((after) => {
    press(after, document.querySelector('[aria-label="Убрать"]')!)
    return getPendingAttachments(boris).length
  })
  expect(left).toEqual([5, 5, 4, 3, 2, 1, 0])

  const callBack = document.body.appendChild(document.createElement('button')) // the chat has moved down to there
  const onCall = vi.fn()
  callBack.addEventListener('click', onCall)
  press(900, callBack)
  expect(onCall).not.toHaveBeenCalled()
  callBack.remove()
  close()
})
