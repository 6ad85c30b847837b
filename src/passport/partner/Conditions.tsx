import { serviceTitles } from '@/core/serviceTitles'
import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { PARTNER_RATES, type PartnerService, type PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

const RATES = Object.entries(PARTNER_RATES) as [PartnerService, (typeof PARTNER_RATES)[PartnerService]][]

/** What the programme pays. */
export function Conditions({ policy, open }: { policy?: PartnerSnapshot['policy']; open?: boolean }) {
  const active = policy?.active === true
  const terms = (
    <span className="partner-terms">
      <span className="partner-line">
        <b>Одинаковые условия с первого дня</b>
        <span className="partner-badge">{active ? 'Активны' : 'Подготовлены'}</span>
      </span>
      <span className="partner-rates">
        {RATES.map(([id, { rateBps, lifetime }]) => (
          <span key={id}>
            <b>{rateBps / 100}%</b> {serviceTitles[id].title}
            {lifetime && ' · пожизненно'}
          </span>
        ))}
        <span>
          <b>2% + 1%</b> Два уровня · от выручки
        </span>
      </span>
      <span>
        {active
          ? 'Условия активированы сервером.'
          : 'Новые условия подготовлены. Активация начислений пока не подтверждена сервером.'}
      </span>
    </span>
  )
  return (
    <Card aria-label="Условия программы">
      <Disclosure open={open} title={terms}>
        <p className="partner-line partner-hint">
          Доли от оплаченных продаж. Без рангов и условий по обороту.
          <HelpPopover title="Как устроены начисления">
            <p>
              2% и 1% берутся от той же выручки с продажи, а не от комиссии приглашённого партнёра. Начисления Шопа и
              СОС начнутся, когда подключатся их оплаченные события.
            </p>
            <p>
              Прошлые начисления остаются на своих условиях, возвраты видны как отрицательные записи, а доступный баланс
              подтверждает сервер.
            </p>
          </HelpPopover>
        </p>
      </Disclosure>
    </Card>
  )
}
