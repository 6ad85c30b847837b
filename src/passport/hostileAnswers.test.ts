import fc from 'fast-check'
import { expect, test } from 'vitest'
import { tries } from '@/core/testing/tries'
import { parseSnapshot } from '@/passport/binding/passportSnapshot'
import { parseUsdtRates } from '@/passport/hub/shopRate'
import { levelProgress, parseEvolutionSelf } from '@/passport/levels/levelTable'
import { validatePartnerSnapshot } from '@/passport/partner/partnerSnapshot'
import { answer } from '@/passport/testing/partnerAnswer'

const junk = fc.oneof(
  fc.constantFrom(null, '', 0, -1, 0.5, 1e308, true, '__proto__', '2026-02-30', '450', '01', 'x'.repeat(5000)),
  fc.string(),
  fc.jsonValue(),
)

type Holder = Record<string, unknown>
const placesIn = (value: unknown): [Holder, string][] =>
  typeof value === 'object' && value !== null
    ? Object.entries(value).flatMap(([key, inner]) => [[value as Holder, key], ...placesIn(inner)])
    : []

/** A sound answer after something happened to one to three places of it, or anything at all. */
const damaged = (sound: object) => {
  const changes = fc.array(fc.tuple(fc.nat(9999), junk), { minLength: 1, maxLength: 3 })
  const changed = changes.map((list) => {
    const copy = JSON.parse(JSON.stringify(sound)) as object
    for (const [place, value] of list) {
      const places = placesIn(copy)
      const [holder, key] = places[place % places.length]!
      holder[key] = value
    }
    return copy as unknown
  })
  return fc.oneof({ weight: 9, arbitrary: changed }, junk)
}

const record = {
  title: 'VPN',
  stats: [{ label: 'Тариф', value: 'MERIDAX' }],
  items: [{ title: 'Год', meta: 'Выдано', at: '12.12.2026' }],
  bot: 'vpn',
  updatedAt: '',
}
const snapshot = { telegram: { id: 42, username: 'anna_tg' }, services: { vpn: record, shop: record }, updatedAt: '' }
const rates = { data: { currency: 'USDT', rates: { RUB: '100.00', USD: '1.00' } } }
const own = { day: '2026-12-26', xp: '1440', level: '16', login: '1', chat: '0' }

test('whatever the bots tell, what is shown stays within its bounds', () => {
  fc.assert(
    fc.property(damaged(snapshot), (value) => {
      const taken = parseSnapshot(value)
      if (!taken) return
      expect(taken.telegram.username.length).toBeLessThanOrEqual(32)
      for (const { title, stats, items } of taken.services.values()) {
        expect(title).not.toBe('')
        expect(title.length).toBeLessThanOrEqual(60)
        expect(stats.every(({ label, value: said }) => label && label.length <= 60 && said.length <= 120)).toBe(true)
        expect(items.every(({ title: name, at }) => name && name.length <= 120 && at.length <= 40)).toBe(true)
      }
    }),
    tries(300),
  )
})

test('figures are taken whole and sound, or not at all', () => {
  fc.assert(
    fc.property(damaged(answer), damaged(rates), damaged(own), (statistics, price, progress) => {
      const earned = validatePartnerSnapshot(statistics, 7)
      if (earned) {
        const sum = earned.daily.reduce((total, { earnedStars }) => total + earnedStars, 0)
        expect([sum, earned.daily.length]).toEqual([earned.metrics.earnedStars, 7])
      }
      const rate = parseUsdtRates(price) ?? 1
      expect(Number.isFinite(rate) && rate > 0).toBe(true)
      const level = parseEvolutionSelf((progress ?? {}) as Record<string, unknown>)
      if (level) expect(levelProgress(level.xp).level).toBe(level.level)
    }),
    tries(500),
  )
})
