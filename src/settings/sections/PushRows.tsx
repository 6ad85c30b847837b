import { showToast } from '@/core/notify/toast'
import { copyTextQuietly } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { getPushState } from '@/settings/push/initPush'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { pushReport } from '@/settings/sections/pushReport'
import { TextReport } from '@/settings/sections/TextReport'
import { useTextCheck } from '@/settings/sections/useTextCheck'

async function copyAddress(): Promise<void> {
  const { token } = getPushState()
  if (!token) return showToast('Адреса пока нет – нажмите «Проверить»')
  showToast((await copyTextQuietly(token)) ? 'Адрес скопирован' : 'Не вышло скопировать')
}

export function PushRows() {
  const { text, running, run } = useTextCheck(pushReport, 'нажмите «Проверить»')
  return (
    <>
      <SettingRow
        title="Пуш-уведомления"
        hint="Чтобы сообщения будили приложение, даже когда оно убрано из недавних. Показывает, что говорит ваш сервер"
      >
        <Button small busy={running} onClick={run}>
          Проверить
        </Button>
      </SettingRow>
      <SettingRow
        title="Адрес для пробного пуша"
        hint="Скопируйте и вставьте в консоли Firebase, чтобы проверить доставку при закрытом приложении"
      >
        <Button small icon="copy" onClick={() => void copyAddress()}>
          Скопировать
        </Button>
      </SettingRow>
      <TextReport text={text}>
        <SendToDevelopersButton
          key={text} // a new result can be sent again
          kind="push"
          title="Проверка уведомлений"
          getText={() => text}
          withAppLog
        />
      </TextReport>
    </>
  )
}
