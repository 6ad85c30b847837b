import { useState } from 'react'
import { lastCrashText } from '@/core/log/lastCrash'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { getLastCrash } from '@/settings/android/keepAlive'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { TextReport } from '@/settings/sections/TextReport'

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
        <TextReport text={text} copy={['Копировать', 'Отчёт о вылете скопирован']}>
          <SendToDevelopersButton kind="crash" title="Причина последнего вылета" getText={() => text} withAppLog />
        </TextReport>
      )}
    </>
  )
}
