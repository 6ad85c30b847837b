import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import type { PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

/** Where the programme reports events to. */
export function Integrations({ webhooks, cabinet }: { webhooks: PartnerSnapshot['webhooks']; cabinet: string }) {
  const { url, events, macros, available, managementUrl } = webhooks
  const badge = !available ? 'Не подключены' : url && events.length > 0 ? 'Настроены' : 'Нужна настройка'
  return (
    <Card>
      <small>ВАШИ ПРОЦЕССЫ</small>
      <div className="partner-line">
        <h3>Уведомления о событиях</h3>
        <span className="partner-badge">{badge}</span>
      </div>
      {available ? (
        <>
          <p>Параметры получены из кабинета. Последнюю доставку и ошибки проверьте в журнале.</p>
          <p className="partner-line">
            <span>Адрес получателя</span> <b>{url || 'Не настроен'}</b>
          </p>
          <p>События: {events.join(', ') || 'не выбраны'}</p>
          <Disclosure title="Поля запроса">
            {macros.join(' · ') || 'Список полей появится после подключения'}
          </Disclosure>
        </>
      ) : (
        <p>Сервис уведомлений не подключён. Доставка и журнал попыток пока недоступны.</p>
      )}
      <a href={managementUrl ?? cabinet} target="_blank" rel="noopener noreferrer">
        {available ? 'Настроить адрес, тест и журнал' : 'Открыть настройки в кабинете'}
      </a>
      <p>Откроется защищённый веб-кабинет с подтверждением входа. Доставка проверяется там.</p>
    </Card>
  )
}
