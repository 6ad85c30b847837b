import { expect, test } from 'vitest'
import { advanceChain } from './chains'
import { ChainKind, type Chain } from './sessionRecord'

const newChain = (): Chain => ({
  chainType: ChainKind.RECEIVING,
  chainKey: { counter: -1, key: new Uint8Array(32) },
  messageKeys: new Map(),
})

test('a chain jumps 2000 messages at most and keeps the keys of the last 1000', () => {
  const chain = newChain()
  expect(() => advanceChain(chain, 2000)).toThrow('Over 2000 messages into the future!')
  advanceChain(chain, 1999)
  const kept = [...chain.messageKeys.keys()]
  expect([kept[0], kept.at(-1), kept.length]).toEqual([1000, 1999, 1000])
})

test('a closed chain cannot go on', () => {
  const chain = newChain()
  advanceChain(chain, 3)
  delete chain.chainKey.key
  advanceChain(chain, 2)
  expect(() => advanceChain(chain, 4)).toThrow('already closed')
})
