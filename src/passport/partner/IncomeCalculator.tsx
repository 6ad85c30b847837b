import { useState } from 'react'
import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import { Field } from '@/look/controls/Field'

const FIELDS = [
  { id: 'own', label: 'Продажи ВПН по своим ссылкам, ₽', share: 0.5 },
  { id: 'invited', label: 'Продажи приглашённых партнёров, ₽', share: 0.02 },
  { id: 'ads', label: 'Расходы на рекламу, ₽', share: -1 },
] as const
const roubles = new Intl.NumberFormat('ru-RU', {
  style: 'currency',
  currency: 'RUB',
  maximumFractionDigits: 2,
  minimumFractionDigits: 0,
})

/** What the programme would bring in a month. */
export function PartnerIncomeCalculator() {
  const [typed, setTyped] = useState<Record<string, string>>({ own: '208864', invited: '400000', ads: '20000' })
  const income = FIELDS.reduce((sum, { id, share }) => sum + Number(typed[id]) * share, 0)
  return (
    <Card>
      <Disclosure
        title={
          <span className="partner-line">
            <span>
              <b>Калькулятор дохода</b>
              <small>За месяц · по введённым суммам</small>
            </span>
            <span>
              <output className="partner-figure">{roubles.format(Math.round(income * 100) / 100)}</output>
              <small>После рекламы · до налогов</small>
            </span>
          </span>
        }
      >
        <div className="partner-fields">
          {FIELDS.map(({ id, label }) => (
            <Field
              key={id}
              label={label}
              inputMode="numeric"
              value={typed[id]}
              onChange={({ target }) => /^\d{0,9}$/.test(target.value) && setTyped({ ...typed, [id]: target.value })}
            />
          ))}
        </div>
        <p>50% от своих продаж ВПН и 2% от продаж первого уровня за вычетом рекламы.</p>
      </Disclosure>
    </Card>
  )
}
