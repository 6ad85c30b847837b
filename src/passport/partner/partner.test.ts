import { expect, it, vi } from 'vitest'
import { filterPartnerCampaigns } from '@/passport/partner/campaigns'
import { safePartnerLink } from '@/passport/partner/partnerLink'
import { buildPartnerReport, shareFromCabinet } from '@/passport/partner/partnerReport'
import { validatePartnerSnapshot } from '@/passport/partner/partnerSnapshot'
import { answer, campaign, rate, silent } from '@/passport/testing/partnerAnswer'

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

it('hands out the link for customers, if there is one', async () => {
  const copy = vi.fn(() => Promise.resolve(true))
  const links = { tracking: 'https://relay.kavinta.test/a', invite: null }
  expect(await shareFromCabinet({ links }, copy)).toEqual({ copied: true, note: null })
  expect(await shareFromCabinet(sound, copy)).toEqual({ copied: false, note: 'Ссылка ещё не создана в кабинете.' })
  expect(copy.mock.calls).toEqual([[links.tracking, 'Ссылка скопирована']])
})
