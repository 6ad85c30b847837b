import { useState } from 'react'
import { VPN_BOT_URL, VPN_SITE_URL } from '@/core/deployment'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Choice } from '@/look/controls/Choice'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { useBoundHandle } from '@/passport/binding/boundHandle'
import { useRelayConfigured } from '@/passport/binding/relayAddress'
import { telegramName } from '@/passport/binding/telegramRecords'
import { usePassportSnapshot } from '@/passport/binding/usePassportBinding'
import { BotSummary } from '@/passport/hub/BotSummary'
import { HubPage } from '@/passport/hub/HubPage'
import { openHubLink } from '@/passport/hub/openHubLink'
import { vpnBuyLink, VPN_PERIODS, vpnPrice, VPN_ROUTER_RUB, VPN_TARIFFS } from '@/passport/hub/vpnPrices'
import { passportTexts } from '@/passport/passportTexts'

const roubles = new Intl.NumberFormat('ru-RU')
const open = (address: string) => openHubLink('vpn', address)
const PERIODS = VPN_PERIODS.map(({ months, label, hint }) => ({
  id: String(months),
  label: (
    <span className="hub-period">
      <b>{label}</b>
      <small>{hint}</small>
    </span>
  ),
}))

function Tariff({ tariff, period }: { tariff: (typeof VPN_TARIFFS)[number]; period: (typeof VPN_PERIODS)[number] }) {
  const { id, name, titleRu, blurb, devices, monthlyRub, trafficGbPerDay, includesRouter } = tariff
  const { months, discount, label } = period
  const { total, perMonth } = vpnPrice(monthlyRub, months, discount)
  return (
    <Card title={`${name} ${titleRu}`} className="hub-offer">
      <p>{blurb}</p>
      <p className="hub-specs">
        {devices} устр.{includesRouter && ' + роутер'} · до {trafficGbPerDay} ГБ в день
      </p>
      <p className="hub-price">
        {roubles.format(total)} ₽ <small>{months > 1 ? `за ${label} · ${perMonth} ₽ в месяц` : 'в месяц'}</small>
      </p>
      <Button aria-label={`Выбрать ${name}`} onClick={() => open(vpnBuyLink(id, months))}>
        Выбрать в боте
      </Button>
    </Card>
  )
}

/** The subscription: what it costs, and the way to the bot that sells it. */
export function VpnHub() {
  const [months, setMonths] = useState('1')
  const handle = useBoundHandle()
  const record = usePassportSnapshot()?.services.get('vpn')
  const texts = passportTexts(useRelayConfigured())
  const period = VPN_PERIODS.find((one) => String(one.months) === months)!
  const ownHelp = record ? 'Подписка – по данным бота.' : 'Срок и тариф вашей подписки можно проверить в профиле бота.'
  return (
    <HubPage>
      <div className="hub-stage">
        <span className="hub-orbit" aria-hidden />
        <p className="hub-lead">Четыре тарифа VPN и отдельное подключение домашнего роутера.</p>
        <p className="hub-meta">
          {handle ? `Telegram ${telegramName(handle)}` : texts.vpnMeta}
          <HelpPopover title="Подписка и оплата" support>
            <p>{handle ? ownHelp : texts.vpnHelp}</p>
            <p>Пробный доступ на три дня – в боте. На сайте после регистрации доступен пробный час.</p>
            <p>
              Бот покажет итоговую цену с учётом персональных предложений. Для подключения используйте инструкцию бота.
            </p>
          </HelpPopover>
        </p>
      </div>
      {record && <BotSummary summary={record} />}
      <Choice label="Срок подписки" options={PERIODS} value={months} onChange={setMonths} />
      <p className="hub-meta">Цены без персональных скидок. Итоговую сумму покажет бот.</p>
      <div className="hub-offers">
        {VPN_TARIFFS.map((tariff) => (
          <Tariff key={tariff.id} tariff={tariff} period={period} />
        ))}
      </div>
      <Card aria-label="Роутер" className="hub-offer">
        <small>Отдельное подключение</small>
        <h3>Роутер</h3>
        <p>
          Индивидуальная конфигурация с российским выходом для одного домашнего роутера. В боте проверят модель и
          прошивку и помогут с настройкой.
        </p>
        <p className="hub-price">
          {roubles.format(VPN_ROUTER_RUB)} ₽ <small>за 30 дней</small>
        </p>
        <Button onClick={() => open(`${VPN_BOT_URL}?start=router`)}>Проверить совместимость в боте</Button>
      </Card>
      <div className="ui-buttons">
        <Button kind="filled" icon="telegram" onClick={() => open(VPN_BOT_URL)}>
          Открыть бота VPN
        </Button>
        <Button icon="globe" onClick={() => open(VPN_SITE_URL)}>
          Сайт VPN
        </Button>
      </div>
    </HubPage>
  )
}
