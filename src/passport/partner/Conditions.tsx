import { serviceTitles } from '@/core/serviceTitles'
import { Disclosure } from '@/look/controls/Disclosure'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { PARTNER_RATES, type PartnerService, type PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

const RATES = Object.entries(PARTNER_RATES) as [PartnerService, (typeof PARTNER_RATES)[PartnerService]][]

/** What the programme pays. */
export function Conditions({ policy, open }: { policy?: PartnerSnapshot['policy']; open?: boolean }) {
  const active = policy?.active === true
  return (
    <section className="partner-conditions" aria-label="Условия программы">
      <p className="partner-line">
        <b>Одинаковые условия с первого дня</b>
        <span className="partner-badge">{active ? 'Активны' : 'Подготовлены'}</span>
      </p>
      <ul>
        {RATES.map(([id, { rateBps, lifetime }]) => (
          <li key={id}>
            <b>{rateBps / 100}%</b> {serviceTitles[id].title}
            {lifetime && ' · пожизненно'}
          </li>
        ))}
        <li>
          <b>2% + 1%</b> Два уровня · от выручки
        </li>
      </ul>
      <p>
        {active
          ? 'Условия активированы сервером.'
          : 'Новые условия подготовлены. Активация начислений пока не подтверждена сервером.'}
      </p>
      <Disclosure open={open} title="Как считаются доли">
        <p className="partner-line">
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
    </section>
  )
}
