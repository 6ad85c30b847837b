import { act } from 'react'
import { expect, test } from 'vitest'
import { CabinCallBar } from '@/cabinui/bar/CabinCallBar'
import { updateCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import { mount } from '@/look/testing/mount'

test('whoever reads his chats while he talks in a cabin sees that his voice doesn’t get there', () => {
  const unmount = mount(<CabinCallBar onOpenCabin={() => {}} />)
  const name = () => document.querySelector<HTMLElement>('.cabin-call-name')!
  const link = (voiceLink: 'reconnecting' | 'lost' | null) => {
    const leave = cabinSession.snapshot.connect(() => ({
      ...NO_CABIN,
      room: 'a@b.test',
      voice: voiceLink === 'lost' ? 'off' : 'on',
      voiceLink,
    }))
    act(updateCabinSnapshot)
    leave()
  }
  link(null)
  expect([name().textContent, name().dataset.live]).toEqual(['Каюта', 'true'])
  for (const broken of ['reconnecting', 'lost'] as const) {
    link(broken)
    expect([name().textContent, name().dataset.live]).toEqual(['Каютавас не слышно', undefined])
  }
  unmount()
})
