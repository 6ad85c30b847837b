import { serviceTitles } from '@/core/serviceTitles'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { formatCount, formatStars } from '@/passport/partner/campaigns'
import { PartnerEarningsChart } from '@/passport/partner/EarningsChart'
import type { PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

interface OverviewProps {
  data: PartnerSnapshot
  day: number
  onDay: (day: number) => void
  exporting: boolean
  onExport: () => void
}

/** Where the income comes from. */
export function Overview({ data, day, onDay, exporting, onExport }: OverviewProps) {
  const { metrics, services, policy, levels, period } = data
  const figures = [
    ['Переходы', metrics.clicks],
    ['Регистрации', metrics.registrations],
    ['Оплатили', metrics.paidCustomers],
  ] as const
  return (
    <>
      <Card title="Движение на орбите">
        <div className="partner-figures">
          {figures.map(([title, value]) => (
            <p key={title}>
              <span>{title}</span> <b className="partner-figure">{formatCount(value)}</b>
            </p>
          ))}
        </div>
        <p className="partner-line partner-hint">
          События за период · оплата может следовать за более ранним переходом
          <HelpPopover title="Как читать активность">
            Три числа считаются отдельно за этот период. Оплата может относиться к более раннему переходу, поэтому это
            не воронка одной группы людей.
          </HelpPopover>
        </p>
      </Card>
      <Card>
        <div className="partner-line">
          <span>
            <small>НАЧИСЛЕНИЯ</small>
            <h3>Динамика дохода</h3>
          </span>
          <Button small icon="download" disabled={exporting} onClick={onExport}>
            По дням CSV
          </Button>
        </div>
        <PartnerEarningsChart rows={data.daily} selected={day} onSelect={onDay} />
      </Card>
      <Card title="Источники дохода">
        <span className="partner-badge">{period.days} дней</span>
        {services.map(({ serviceId, earnedStars, paidCustomers }) => (
          <p key={serviceId} className="partner-line">
            <span>
              {serviceTitles[serviceId].title}{' '}
              <small>
                {paidCustomers === null ? 'Ожидаем подключение' : `Оплатили: ${formatCount(paidCustomers)}`}
              </small>
            </span>
            <b>{earnedStars === null ? 'Начисления не подключены' : formatStars(earnedStars)}</b>
          </p>
        ))}
        <Disclosure title="Статус условий">
          {policy.services.map(({ serviceId, rateBps, producerAvailable }) => (
            <p key={serviceId}>
              {serviceTitles[serviceId].title} · {rateBps / 100}% ·{' '}
              {producerAvailable ? 'события подключены' : 'события не подключены'}
            </p>
          ))}
          <p>Версия: {policy.version}</p>
        </Disclosure>
      </Card>
      <Card>
        <small>СВЯЗИ РАБОТАЮТ</small>
        <div className="partner-line">
          <h3>Партнёрское дерево</h3>
          <span className="partner-badge">За всё время</span>
        </div>
        {levels.map(({ depth, rateBps, earnedStars }) => (
          <div key={depth} className="partner-level">
            <span className="partner-badge">{depth === 1 ? 'Вы' : `0${depth - 1}`}</span>
            <span>
              <b>{depth === 1 ? 'Прямые продажи' : `Уровень ${depth - 1}`}</b>
              <small>
                {depth === 1
                  ? 'По условиям сервиса и исходной продажи'
                  : `Ставка источника: ${rateBps / 100}% от выручки`}
              </small>
            </span>
            <b>{formatStars(earnedStars)}</b>
          </div>
        ))}
        <p>Накопительные суммы. Подготовленные условия не меняют прошлые начисления.</p>
      </Card>
    </>
  )
}
