const days = ['20', '21', '22', '23', '24', '25', '26']
export const campaign = (code: string, name: string, clicks = 0) => ({
  code,
  name,
  clicks,
  paidCustomers: 0,
  earnedStars: 0,
  scope: 'lifetime',
})
const level = (depth: number, rateBps: number) => ({ depth, rateBps, earnedStars: 0, scope: 'lifetime' })
export const rate = (serviceId: string, rateBps: number, lifetime: boolean, producerAvailable = false) => ({
  serviceId,
  rateBps,
  lifetime,
  producerAvailable,
})
export const silent = (serviceId: string) => ({
  serviceId,
  availability: 'unavailable',
  earnedStars: null,
  paidCustomers: null,
})
/** What a relay answers for seven days. */
export const answer = {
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
