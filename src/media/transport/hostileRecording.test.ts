import fc from 'fast-check'
import { expect, test } from 'vitest'
import { fromBase64 } from '@/core/bytes'
import { tries } from '@/core/testing/tries'
import { repairRecording } from '@/media/transport/repairRecording'
import address from '../../../e2e/support/firefox.webm?url&inline'

const recording = fromBase64(address.split(',', 2)[1]!)

test('a damaged recording neither stops nor holds up whoever opens it', () => {
  const wrong = fc.dictionary(fc.nat(recording.length - 1).map(String), fc.nat(255), { maxKeys: 5 })
  fc.assert(
    fc.property(wrong, fc.nat(recording.length), (changes, length) => {
      const damaged = Object.assign(new Uint8Array(recording), changes).slice(0, length)
      expect(repairRecording(damaged)).toHaveLength(length)
    }),
    tries(300),
  )
})

test('one that goes on in millions of empty pieces is left alone before the page stands still', () => {
  const endless = new Uint8Array(recording.length + 3_000_000).fill(0x80)
  endless.set(recording)
  expect(repairRecording(endless).slice(0, recording.length)).toEqual(recording)
})
