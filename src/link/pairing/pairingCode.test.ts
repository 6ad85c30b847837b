import { expect, test } from 'vitest'
import { codeIn } from '@/link/pairing/pairingCode'

const CODE = 'tre-link-1.WyJhbm5hIl0_-21'

test.each([CODE, ` ${CODE}\n`, `Вот код: ${CODE}`, `${CODE}15:07`, `${CODE} 15:07`, `[15:07] Аня: ${CODE}.`])(
  'the code is found in what was copied from a chat: «%s»',
  (pasted) => expect(codeIn(pasted)).toBe(CODE),
)
