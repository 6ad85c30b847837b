import { useEffect, useRef, useState } from 'react'
import { showMissingPart } from '@/core/notify/showFailure'
import { loadPart } from '@/core/partMissing'
import { copyTextQuietly } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Choice } from '@/look/controls/Choice'
import { Icon } from '@/look/icons/Icon'
import { useRelayConfigured } from '@/passport/binding/relayAddress'
import { HubPage } from '@/passport/hub/HubPage'
import { formatCount, formatPartnerPeriod, formatStars, formatUtc } from '@/passport/partner/campaigns'
import { Campaigns, type CampaignView } from '@/passport/partner/Campaigns'
import { Conditions } from '@/passport/partner/Conditions'
import { PartnerIncomeCalculator } from '@/passport/partner/IncomeCalculator'
import { Integrations } from '@/passport/partner/Integrations'
import { Overview } from '@/passport/partner/Overview'
import { PARTNER_CABINET_URL } from '@/passport/partner/partnerLink'
import type { ReportKind } from '@/passport/partner/partnerReport'
import type { PartnerDays, PartnerSnapshot } from '@/passport/partner/partnerSnapshot'
import { usePartnerIdentity, usePartnerStats } from '@/passport/partner/usePartnerStats'
import './partner.css'

const TABS = [
  { id: 'overview', label: 'Обзор' },
  { id: 'campaigns', label: 'Кампании' },
  { id: 'integrations', label: 'Интеграции' },
] as const
const PERIODS = [7, 30, 90].map((days) => ({ id: String(days), label: `${days} дней` }))
const OUTCOMES = {
  saved: 'Отчёт передан на сохранение',
  canceled: 'Сохранение отменено',
  error: 'Не удалось сохранить отчёт',
}

function KeyFigures({ data }: { data: PartnerSnapshot }) {
  const { balance, metrics, period } = data
  const figures = [
    ['Доступно к выводу', formatStars(balance.availableStars), 'Текущий баланс'],
    ['Начислено', formatStars(metrics.earnedStars), `За ${period.days} дней · с возвратами`],
    ['За всё время', formatStars(balance.lifetimeEarnedStars), 'Накопленные начисления'],
    ['Оплатили', formatCount(metrics.paidCustomers), `Уникальных клиентов за ${period.days} дней`],
  ] as const
  return (
    <section className="partner-figures partner-key" aria-label="Основные показатели">
      {figures.map(([title, value, caption]) => (
        <p key={title}>
          <span>{title}</span>
          <b className="partner-figure">{value}</b>
          <small>{caption}</small>
        </p>
      ))}
    </section>
  )
}

const LINKS = [
  {
    kind: 'tracking',
    eyebrow: 'ПРОДАЖИ',
    title: 'Для ваших клиентов',
    text: 'Учитывает переходы и оплаченные продажи.',
    action: 'Скопировать ссылку',
    done: 'Ссылка для клиентов скопирована',
  },
  {
    kind: 'invite',
    eyebrow: 'КОМАНДА',
    title: 'Пригласить партнёра',
    text: 'Развивайте два уровня партнёров.',
    action: 'Скопировать приглашение',
    done: 'Приглашение партнёру скопировано',
  },
] as const

function Links({ links, onDone }: { links: PartnerSnapshot['links']; onDone: (message: string) => void }) {
  const copy = async (link: string, done: string) =>
    onDone((await copyTextQuietly(link)) ? done : 'Не удалось скопировать ссылку')
  return (
    <section className="hub-offers" aria-label="Ссылки партнёра">
      {LINKS.map(({ kind, eyebrow, title, text, action, done }) => {
        const link = links[kind]
        return (
          <Card key={kind} className="hub-offer">
            <small>{eyebrow}</small>
            <h3>{title}</h3>
            <p>{text}</p>
            <p className="partner-link">{link ?? 'Ссылка ещё не создана'}</p>
            <Button small icon="copy" disabled={!link} onClick={() => link && void copy(link, done)}>
              {action}
            </Button>
          </Card>
        )
      })}
    </section>
  )
}

function Nothing({ loading, message, cabinet }: { loading: boolean; message?: string; cabinet: string }) {
  const canBind = useRelayConfigured() // without a relay the passport has no such button
  return (
    <section className="partner-empty">
      <Icon name="ingot" size={40} />
      <h2>{loading ? 'Загружаем ваш кабинет' : 'Ваша статистика появится здесь'}</h2>
      <p role="status">{message ?? 'Нужна подтверждённая привязка Паспорта и доступ к партнёрскому сервису.'}</p>
      <a href={cabinet} target="_blank" rel="noopener noreferrer">
        Открыть веб-кабинет
      </a>
      <ol>
        {canBind && <li>Подтвердите привязку в Паспорте</li>}
        <li>Откройте кабинет и получите ссылку</li>
        <li>Здесь появится подтверждённая статистика</li>
      </ol>
    </section>
  )
}

function Dashboard({ identity, snapshot }: { identity: string; snapshot?: PartnerSnapshot }) {
  const [days, setDays] = useState<PartnerDays>(snapshot?.period.days ?? 30)
  const [tab, setTab] = useState<(typeof TABS)[number]['id']>('overview')
  const [view, setView] = useState<CampaignView>({ query: '', sort: 'earned' })
  const [day, setDay] = useState(0)
  const [feedback, setFeedback] = useState('')
  const [exported, setExported] = useState<PartnerSnapshot>()
  const { stats, reload } = usePartnerStats(identity, days, snapshot)
  const data = stats?.status === 'ready' ? stats.data : undefined
  const exporting = data !== undefined && exported === data
  const cabinet = data?.links.cabinet ?? PARTNER_CABINET_URL

  /** What an action was begun for: its outcome is told only while that still shows. */
  const shown = useRef<PartnerSnapshot>(undefined)
  useEffect(() => {
    shown.current = data
    return () => {
      shown.current = undefined
    }
  }, [data])

  const save = async (kind: ReportKind) => {
    if (!data) return
    const isCurrent = () => shown.current === data
    setExported(data)
    setFeedback('')
    const outcome = await loadPart(import('@/passport/partner/partnerReport'))
      .then(({ savePartnerReport }) => savePartnerReport(data, kind, view, isCurrent))
      .catch((error: unknown) => {
        showMissingPart(error)
        return 'error' as const
      })
    setExported((running) => (running === data ? undefined : running))
    if (isCurrent() && outcome !== 'retired') setFeedback(OUTCOMES[outcome])
  }
  const refresh = () => {
    setFeedback('')
    reload()
  }
  const chooseDays = (next: string) => {
    setDays(Number(next) as PartnerDays)
    setDay(0)
    setFeedback('')
  }

  return (
    <HubPage>
      <header className="partner-line">
        <span>
          <small>ПАРТНЁРСКАЯ ОРБИТА</small>
          <h2>Ваш вклад. Ваш доход.</h2>
          <p>От первого перехода до понятного начисления.</p>
        </span>
        <Button icon="refresh" aria-label="Обновить статистику" onClick={refresh}>
          Обновить
        </Button>
      </header>
      {!data && <Conditions open />}
      <Choice label="Разделы кабинета" hideLabel options={TABS} value={tab} onChange={setTab} />
      <Choice label="Период статистики" hideLabel options={PERIODS} value={String(days)} onChange={chooseDays} />
      {tab === 'overview' && <PartnerIncomeCalculator />}
      {!data && (
        <Nothing loading={!stats} message={stats && 'note' in stats ? stats.note : undefined} cabinet={cabinet} />
      )}
      {data && (
        <>
          <p className="partner-line">
            <span>Данные кабинета · {formatPartnerPeriod(data)}</span>
            <Button small icon="download" disabled={exporting} onClick={() => void save('summary')}>
              Сводка CSV
            </Button>
          </p>
          <KeyFigures data={data} />
          {Boolean(data.balance.reconciliationStars) && (
            <p>
              Возвраты по прошлым выплатам: {formatStars(data.balance.reconciliationStars!)}. Новые начисления сначала
              покрывают эту сумму.
            </p>
          )}
          <Conditions policy={data.policy} />
          {tab === 'overview' && (
            <Overview data={data} day={day} onDay={setDay} exporting={exporting} onExport={() => void save('daily')} />
          )}
          {tab === 'campaigns' && (
            <Campaigns
              data={data}
              cabinet={cabinet}
              view={view}
              onView={setView}
              exporting={exporting}
              onExport={() => void save('campaigns')}
            />
          )}
          {tab === 'integrations' && <Integrations webhooks={data.webhooks} cabinet={cabinet} />}
          <Links links={data.links} onDone={(message) => shown.current === data && setFeedback(message)} />
          <p role="status">{feedback}</p>
          <footer className="partner-line">
            <span>
              Обновлено {formatUtc(data.updatedAt)}
              <br />
              Баланс в звёздах · начисления учитывают возвраты.
            </span>
            <a href={cabinet} target="_blank" rel="noopener noreferrer">
              Выплаты и полная история
            </a>
          </footer>
        </>
      )}
    </HubPage>
  )
}

/** What the user earns with the partner programme, as the relay tells it or a snapshot that is there already. */
export function PartnerHub({ snapshot }: { snapshot?: PartnerSnapshot }) {
  const identity = usePartnerIdentity()
  return <Dashboard key={identity} identity={identity} snapshot={snapshot} />
}
