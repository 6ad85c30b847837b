import type { ReactElement } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, describe, expect, it } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { LevelEmblem } from '@/look/planets/LevelEmblem'
import { PlanetAvatar } from '@/look/planets/PlanetAvatar'
import { planetLevel } from '@/look/planets/planetLevels'
import { useContactLevel } from '@/look/ports'

function drawn(element: ReactElement): HTMLElement {
  const box = document.createElement('div')
  flushSync(() => createRoot(box).render(element))
  return box
}

it.each([
  [0, 1],
  [-3, 1],
  [NaN, 1],
  [2.4, 2],
  [2.5, 3],
  [26, 25],
  [1000, 25],
])('level %s counts as %s', (asked, level) => expect(planetLevel(asked).level).toBe(level))

describe('planet avatar', () => {
  it('keeps its particles from one drawing to the next', () => {
    const dust = drawn(<PlanetAvatar level={1} />).querySelectorAll('circle')
    expect(dust).toHaveLength(40)
    // Mulberry32 with the seed 7919: the picture must be the same on every device.
    expect([dust[0]!.getAttribute('cx'), dust[0]!.getAttribute('cy')]).toEqual(['40.504', '25.973'])
  })

  it('sets two pictures of one page apart', () => {
    const box = drawn(
      <>
        <PlanetAvatar level={5} />
        <PlanetAvatar level={5} />
      </>,
    )
    const ids = [...box.querySelectorAll('[id]')].map(({ id }) => id)
    expect(new Set(ids).size).toBe(6)
    expect(ids.every((id) => /^pl[a-z\d]+$/i.test(id))).toBe(true)
  })

  it('draws the flat one without gradients, named by its title', () => {
    const flat = drawn(<PlanetAvatar level={5} flat />)
    expect(flat.innerHTML).not.toContain('url(')
    expect(flat.querySelector('title')?.textContent).toBe('комета, уровень 5')
  })
})

describe('level emblem', () => {
  const titleOf = (emblem: ReactElement) => drawn(emblem).querySelector('span')?.title
  afterEach(() => useSession.getState().reset())

  it('takes the first level that is known', () => {
    expect(titleOf(<LevelEmblem />)).toBe('Уровень 1: космическая пыль')
    useSession.getState().setContacts([{ jid: 'anna@a.test', name: 'Анна', profileLevel: 6 }])
    expect(titleOf(<LevelEmblem jid="Anna@a.test/phone" />)).toBe('Уровень 6: луна')
    expect(titleOf(<LevelEmblem jid="anna@a.test" level={5} />)).toBe('Уровень 5: комета')
    const unplug = useContactLevel.connect(() => 24)
    expect(titleOf(<LevelEmblem jid="anna@a.test" level={5} />)).toBe('Уровень 24: галактика')
    unplug()
  })
})
