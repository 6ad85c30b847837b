import { TELEGRAM_DOMAIN } from '@/core/deployment'
import { useSettings } from '@/core/settings/settingsStore'
import { Card } from '@/look/controls/Card'
import { Field } from '@/look/controls/Field'

export function BotTokenField() {
  const token = useSettings((settings) => settings.telegramBotToken)
  return (
    <Card title="Стикеры Telegram">
      <Field
        label="Токен бота"
        hint={`Наборы по ссылкам ${TELEGRAM_DOMAIN}/addstickers/… приходят через вашего бота, встроенного нет. Токен хранится только на этом устройстве.`}
        type="password"
        autoComplete="off"
        placeholder="токен своего бота"
        value={token}
        onChange={({ target }) => useSettings.getState().patch({ telegramBotToken: target.value.trim() })}
      />
    </Card>
  )
}
