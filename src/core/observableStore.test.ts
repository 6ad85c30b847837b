import { expect, test } from 'vitest'
import { inOneChange, observableStore } from '@/core/observableStore'

test('a listener that fails keeps a change neither from the others nor from whoever made it', () => {
  const store = observableStore(() => ({ online: false }))
  const heard: boolean[] = []
  store.subscribe(() => {
    throw new Error('a broken screen')
  })
  store.subscribe(({ online }) => heard.push(online))
  store.setState({ online: true })
  inOneChange(() => store.setState({ online: false }))
  expect(heard).toEqual([true, false])
})
