import { useState } from 'react'
import { lastCrashText } from '@/core/log/lastCrash'
import { copyText } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { getLastCrash } from '@/settings/android/keepAlive'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'

export function CrashRow() {
  const [text, setText] = useState('')
  const show = async () => setText((await getLastCrash()) || lastCrashText() || 'Вылетов не записано')
  return (
    <>
      <SettingRow
        title="Причина последнего вылета"
        hint={text ? undefined : 'Нажмите «Показать». Пусто – после этой версии вылетов не было'}
      >
        <Button small onClick={() => void show()}>
          Показать
        </Button>
      </SettingRow>
      {text && (
        <div className="settings-result">
          <pre className="settings-report">{text}</pre>
          <Button small icon="copy" onClick={() => void copyText(text, 'Отчёт о вылете скопирован')}>
            Копировать
          </Button>
          <SendToDevelopersButton kind="crash" title="Причина последнего вылета" getText={() => text} withAppLog />
        </div>
      )}
    </>
  )
}
