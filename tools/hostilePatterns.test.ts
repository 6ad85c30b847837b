import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseAst } from 'vite'
import { expect, test } from 'vitest'
import { seededRandom } from '@/core/testing/seededRandom'
import { tries } from '@/core/testing/tries'

const LENGTH = 20_000
/** For this length a time that grows with it is below 1 ms, and one that grows with its square above 100. */
const LIMIT_MS = 40

const src = join(import.meta.dirname, '..', 'src')
/** The assistant hears the user alone, and no more than a few hundred signs. */
const files = readdirSync(src, { recursive: true, encoding: 'utf8' }).filter(
  (file) => /\.tsx?$/.test(file) && !/^assistant\b|\btesting\b|\.test\./.test(file),
)

function patternsIn(file: string): RegExp[] {
  const found: RegExp[] = []
  const collect = (_key: string, node: unknown) => {
    const { regex } = (node ?? {}) as { regex?: { pattern: string; flags: string } }
    if (regex) found.push(new RegExp(regex.pattern, regex.flags))
    return typeof node === 'bigint' ? undefined : node
  }
  JSON.stringify(parseAst(readFileSync(join(src, file), 'utf8'), { lang: file.endsWith('x') ? 'tsx' : 'ts' }), collect)
  return found
}

/** What the pattern begins to recognise again and again, and in the end something else. */
function textsAgainst({ source }: RegExp): string[] {
  const { numRuns, seed } = tries(20)
  const random = seededRandom(seed)
  const literal = source.replace(/\\p\{[^}]*\}|\\[a-z]/gi, ' ').replaceAll('\\', '')
  const signs = [...new Set(`${literal}a1 .-\n`)]
  const words = literal.match(/[^?*+{}|^$()[\]]{2,}/g) ?? signs
  const some = () => random.pick(random.next() < 0.5 ? signs : words)
  const several = () => Array.from({ length: random.between(1, 4) }, some).join('')
  return [...signs, ...Array.from({ length: numRuns }, several)].map((piece) => {
    const start = random.pick(['', '', some()])
    return start + piece.repeat(LENGTH / piece.length) + random.pick(['\0', ' !', '\n!', '1\n'])
  })
}

function isSlow(pattern: RegExp, text: string): boolean {
  const start = performance.now()
  text.replace(pattern, '')
  return performance.now() - start > LIMIT_MS
}

test('no pattern takes minutes for a long text', () => {
  const slow = files.flatMap((file) =>
    patternsIn(file).flatMap((pattern) => {
      // A busy machine is no failure: three times in a row it is the pattern.
      const text = textsAgainst(pattern).find((long) => [1, 2, 3].every(() => isSlow(pattern, long)))
      return text === undefined ? [] : [`${file}: ${String(pattern)} for ${JSON.stringify(text.slice(0, 20))}`]
    }),
  )
  expect(slow).toEqual([])
})
