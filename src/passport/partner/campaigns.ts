import type { PartnerCampaign, PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

export type CampaignSort = 'earned' | 'clicks' | 'paid' | 'name'

const normalized = (text: string) => text.normalize('NFC').toLocaleLowerCase('ru-RU')
const byUnits = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** What a search looks at: made once for a campaign, not at every key. */
const searchTexts = new WeakMap<PartnerCampaign, { name: string; all: string }>()
function searchTextsOf(campaign: PartnerCampaign) {
  const known = searchTexts.get(campaign)
  if (known) return known
  const { name, code } = campaign
  const made = { name: normalized(name || code), all: normalized(`${name} ${code}`) }
  searchTexts.set(campaign, made)
  return made
}

const ORDERS: Record<CampaignSort, (campaign: PartnerCampaign) => number> = {
  earned: ({ earnedStars }) => earnedStars,
  clicks: ({ clicks }) => clicks,
  paid: ({ paidCustomers }) => paidCustomers,
  name: () => 0,
}

/** The campaigns whose name or code has every word, the greatest first. */
export function filterPartnerCampaigns(
  campaigns: readonly PartnerCampaign[],
  query = '',
  sort: CampaignSort = 'earned',
): PartnerCampaign[] {
  const words = normalized(query).split(/\s+/).filter(Boolean)
  const valueOf = ORDERS[sort]
  return campaigns
    .map((campaign) => ({ campaign, ...searchTextsOf(campaign) }))
    .filter(({ all }) => words.every((word) => all.includes(word)))
    .toSorted(
      (a, b) =>
        valueOf(b.campaign) - valueOf(a.campaign) ||
        byUnits(a.name, b.name) ||
        byUnits(a.campaign.code, b.campaign.code),
    )
    .map(({ campaign }) => campaign)
}

const whole = new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 0 })
export const formatCount = (value: number): string => whole.format(value)
export const formatStars = (value: number): string => `${whole.format(value)} ★`

const day = new Intl.DateTimeFormat('ru-RU', { timeZone: 'UTC', day: '2-digit', month: 'short', year: 'numeric' })
const clock = new Intl.DateTimeFormat('ru-RU', { timeZone: 'UTC', hour: '2-digit', minute: '2-digit', hour12: false })

export const formatPartnerPeriod = ({ period: { start, end } }: Pick<PartnerSnapshot, 'period'>): string =>
  `${day.format(new Date(start))} – ${day.format(new Date(end))} · до ${clock.format(new Date(end))} UTC`
export const formatUtc = (time: string): string => `${day.format(new Date(time))}, ${clock.format(new Date(time))} UTC`
