import { act } from 'react'
import { expect, it, vi } from 'vitest'
import { DancerPlace } from '@/cabinui/screen/DancerPlace'
import { log } from '@/core/log/logger'
import { mount } from '@/look/testing/mount'

vi.mock('@/dancer/CabinDancer', () => ({
  CabinDancer() {
    throw new Error('No canvas')
  },
}))

it('leaves the cabin as it is when the dancers fail', async () => {
  const noted = vi.spyOn(log, 'warn').mockImplementation(() => {})
  const unmount = mount(
    <section>
      <DancerPlace dancers={['anna']} />
      Каюта
    </section>,
  )
  await act(() => import('@/dancer/CabinDancer'))
  expect(noted).toHaveBeenCalledOnce()
  expect(document.body.textContent).toBe('Каюта')
  unmount()
})
