import { toBase64 } from '@/core/bytes'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { downloadBlob } from '@/core/platform/webSaveFile'
import { copyText } from '@/core/window/copyText'
import { type CampaignSort, filterPartnerCampaigns } from '@/passport/partner/campaigns'
import { safePartnerLink } from '@/passport/partner/partnerLink'
import type { PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

export type ReportKind = 'summary' | 'daily' | 'campaigns'
interface ReportOptions {
  query?: string
  sort?: CampaignSort
}

const MIME = 'text/csv;charset=utf-8'

/** A text that a table would take for a formula gets an apostrophe. */
function cell(value: string | number): string {
  if (typeof value === 'number') return String(value)
  const guarded = /^[\s\p{Cf}\p{Cc}]*[=+\-@]/u.test(value) ? `'${value}` : value
  return `"${guarded.replaceAll('"', '""')}"`
}

function summaryRows({ metrics, balance, policy }: PartnerSnapshot): (string | number)[][] {
  return [
    ['metric', 'value', 'scope'],
    ['clicks', metrics.clicks, 'period'],
    ['registrations', metrics.registrations, 'period'],
    ['paying_customers', metrics.paidCustomers, 'period'],
    ['net_earned_xtr', metrics.earnedStars, 'period'],
    ['available_xtr', balance.availableStars, 'current'],
    ['lifetime_net_earned_xtr', balance.lifetimeEarnedStars, 'lifetime'],
    ['reconciliation_xtr', balance.reconciliationStars ?? 0, 'current'],
    ['policy_activation', policy.active ? 'active' : 'pending', 'current'],
    ['policy_version', policy.version, 'current'],
  ]
}

function campaignRows({ campaigns }: PartnerSnapshot, { query = '', sort = 'earned' }: ReportOptions) {
  const rows = filterPartnerCampaigns(campaigns, query, sort)
  return [
    ['filter', query],
    ['sort', sort],
    ['campaign_code', 'campaign_name', 'clicks_lifetime', 'paying_customers_lifetime', 'net_earned_xtr_lifetime'],
    ...rows.map(({ code, name, clicks, paidCustomers, earnedStars }) => [
      code,
      name,
      clicks,
      paidCustomers,
      earnedStars,
    ]),
  ]
}

export function buildPartnerReport(data: PartnerSnapshot, kind: ReportKind, options: ReportOptions = {}) {
  const { updatedAt, currency, period, daily } = data
  const rows: (string | number)[][] = [
    ['tremzor_partner_report', kind],
    ['source_updated_at_utc', updatedAt],
    ['currency', currency],
    ['scope', kind === 'campaigns' ? 'lifetime' : 'period'],
  ]
  if (kind !== 'campaigns') rows.push(['period_start_utc', period.start], ['period_end_utc_exclusive', period.end])
  if (kind === 'daily')
    rows.push(['date_utc', 'net_earned_xtr'], ...daily.map(({ date, earnedStars }) => [date, earnedStars]))
  else rows.push(...(kind === 'summary' ? summaryRows(data) : campaignRows(data, options)))
  const text = `\uFEFF${rows.map((row) => `${row.map(cell).join(',')}\r\n`).join('')}`
  return { name: `tremzor-partner-${kind}-${updatedAt.slice(0, 10)}.csv`, mime: MIME, text }
}

/** "retired": the page shows something else by now. */
export async function savePartnerReport(
  data: PartnerSnapshot,
  kind: ReportKind,
  options: ReportOptions,
  isCurrent: () => boolean,
): Promise<'saved' | 'canceled' | 'error' | 'retired'> {
  if (!isCurrent()) return 'retired'
  try {
    const { name, mime, text } = buildPartnerReport(data, kind, options)
    const bytes = new TextEncoder().encode(text)
    const bridge = platformBridge()
    if (!bridge?.saveFile) {
      downloadBlob(name, new Blob([bytes], { type: mime }))
      return 'saved'
    }
    const saved = await bridge.saveFile({ dataBase64: toBase64(bytes), fileName: name, mime })
    if (!isCurrent()) return 'retired'
    if (saved.canceled || saved.error === 'canceled') return 'canceled'
    return saved.ok ? 'saved' : 'error'
  } catch {
    return isCurrent() ? 'error' : 'retired'
  }
}

/** Copies the link for customers, for parts of the program beside the dashboard. */
export async function shareFromCabinet({ links }: Pick<PartnerSnapshot, 'links'>, copy = copyText) {
  const link = safePartnerLink(links.tracking)
  return link
    ? { copied: await copy(link, 'Ссылка скопирована'), note: null }
    : { copied: false, note: 'Ссылка ещё не создана в кабинете.' }
}
