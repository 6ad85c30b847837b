/** When something happened, without the year. */
export const whenFormat = new Intl.DateTimeFormat('ru-RU', {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
})

/** What the pages say about the binding, with a relay set and without. */
export const passportTexts = (withRelay: boolean) =>
  withRelay
    ? {
        vpnMeta: 'Telegram не привязан',
        vpnHelp: 'Привяжите Telegram в паспорте – тогда здесь будет ваша подписка из бота.',
        passportHelp:
          'Кнопка откроет бота по ссылке с кодом. Бот подтвердит код, приложение заберёт ответ и покажет подписку, покупки и статистику из ботов. Токены ботов в приложение не попадают.',
      }
    : {
        vpnMeta: 'Подписка и оплата – в боте',
        vpnHelp: 'Срок и линия вашей подписки – в боте, сюда они пока не приходят.',
        passportHelp:
          'Сервер привязки не подключён, поэтому привязать Telegram пока нельзя. Подписка и покупки – в самих ботах.',
      }
