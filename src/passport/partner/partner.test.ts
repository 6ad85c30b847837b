import { expect, it } from 'vitest'
import { filterPartnerCampaigns } from '@/passport/partner/campaigns'
import { safePartnerLink } from '@/passport/partner/partnerLink'
import { buildPartnerReport } from '@/passport/partner/partnerReport'
import { validatePartnerSnapshot } from '@/passport/partner/partnerSnapshot'

const days = ['20', '21', '22', '23', '24', '25', '26']
const campaign = (code: string, name: string, clicks = 0) => ({
  code,
  name,
  clicks,
  paidCustomers: 0,
  earnedStars: 0,
  scope: 'lifetime',
})
const level = (depth: number, rateBps: number) => ({ depth, rateBps, earnedStars: 0, scope: 'lifetime' })
const rate = (serviceId: string, rateBps: number, lifetime: boolean, producerAvailable = false) => ({
  serviceId,
  rateBps,
  lifetime,
  producerAvailable,
})
const silent = (serviceId: string) => ({
  serviceId,
  availability: 'unavailable',
  earnedStars: null,
  paidCustomers: null,
})
const answer = {
  schemaVersion: 1,
  source: 'live',
  currency: 'XTR',
  rubPerStar: '1.35',
  updatedAt: '2026-12-26T19:00:00Z',
  period: { days: 7, start: '2026-12-20T00:00:00Z', end: '2026-12-26T19:00:00Z', scope: 'period' },
  metrics: { clicks: 120, registrations: 14, paidCustomers: 3, earnedStars: 450 },
  balance: { availableStars: 300, lifetimeEarnedStars: 2150 },
  daily: days.map((day, index) => ({ date: `2026-12-${day}`, earnedStars: index === 0 ? 500 : index === 1 ? -50 : 0 })),
  services: [
    { serviceId: 'vpn', availability: 'available', earnedStars: 450, paidCustomers: 3 },
    silent('shop'),
    silent('sos'),
  ],
  campaigns: [campaign('b', ' =1+1', 5), campaign('a', 'Весна "26"', 5), campaign('c', 'Осень', 9)],
  levels: [level(1, 5000), level(2, 200), level(3, 100)],
  links: { tracking: null, invite: null },
  webhooks: { url: '', events: [], macros: [], availability: 'unavailable' },
  policy: {
    version: 'tremzor-affiliate-v2',
    effectiveAt: null,
    activation: 'pending',
    basis: 'sales-revenue',
    qualification: 'none',
    services: [rate('vpn', 5000, true, true), rate('shop', 300, false), rate('sos', 1000, true)],
    tree: [
      { depth: 1, rateBps: 200 },
      { depth: 2, rateBps: 100 },
    ],
  },
}
const sound = validatePartnerSnapshot(answer, 7)!

it('takes a sound answer', () => {
  expect(sound).toMatchObject({ metrics: { earnedStars: 450 }, policy: { active: false } })
})

it.each<[string, object]>([
  ['a star more on one day', { daily: answer.daily.with(3, { date: '2026-12-23', earnedStars: 1 }) }],
  ['a day less', { daily: answer.daily.slice(1) }],
  ['a start after midnight', { period: { ...answer.period, start: '2026-12-20T00:00:00.500Z' } }],
  [
    'another rate',
    {
      policy: {
        ...answer.policy,
        services: [rate('vpn', 5000, true, true), rate('shop', 300, true), rate('sos', 1000, true)],
      },
    },
  ],
  [
    'figures of a service that counts nothing',
    { services: [answer.services[0], { ...answer.services[0], serviceId: 'shop' }, silent('sos')] },
  ],
  ['a link to elsewhere', { links: { tracking: 'https://evil.test/', invite: null } }],
  ['one campaign twice', { campaigns: [campaign('a', 'А'), campaign('a', 'Б')] }],
  ['a figure as text', { balance: { ...answer.balance, availableStars: '300' } }],
])('one thing that is wrong spoils the whole answer: %s', (_what, change) => {
  expect(validatePartnerSnapshot({ ...answer, ...change }, 7)).toBeNull()
})

it('links lead to the programme alone', () => {
  const known = new URL(safePartnerLink('https://relay.kavinta.test/a')!)
  expect(known.pathname).toBe('/a')
  for (const wrong of [
    'https://relay.kavinta.test:8443/',
    'https://a@relay.kavinta.test/',
    'https://relay.kavinta.test/%0a',
    'http://relay.kavinta.test/',
    '//relay.kavinta.test/',
  ])
    expect(safePartnerLink(wrong)).toBeNull()
})

it('a report is a table, whatever campaigns are called', () => {
  const { name, text } = buildPartnerReport(sound, 'campaigns', { sort: 'clicks' })
  expect(name).toBe('tremzor-partner-campaigns-2026-12-26.csv')
  expect(text.split('\r\n').slice(-4)).toEqual([
    '"c","Осень",9,0,0',
    `"b","' =1+1",5,0,0`,
    '"a","Весна ""26""",5,0,0',
    '',
  ])
  expect(filterPartnerCampaigns(sound.campaigns, 'ВЕС 26').map(({ code }) => code)).toEqual(['a'])
})
