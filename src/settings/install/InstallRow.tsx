import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { promptInstall, useInstallOffer } from '@/settings/install/installOffer'

/** Brings what the browser offers, for as long as it does. */
export const InstallRow = () =>
  useInstallOffer() && (
    <SettingRow title="Поставить как приложение" hint="Свой значок и своё окно, без строки браузера">
      <Button small onClick={() => void promptInstall()}>
        Установить
      </Button>
    </SettingRow>
  )
