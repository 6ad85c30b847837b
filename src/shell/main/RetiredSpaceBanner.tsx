import { isLegacyAccount } from '@/core/config'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { goTo } from '@/shell/main/shellStore'

/** Shows somebody who is still signed in at the retired server the way to the new one. */
export const RetiredSpaceBanner = ({ account }: { account: string }) =>
  isLegacyAccount(account, '') && (
    <Notice
      title="Семья переехала в Dezirid"
      action={<Button onClick={() => goTo('passport')}>Открыть Паспорт</Button>}
    >
      Старый аккаунт остаётся открытым. Для нового входа выйдите через Паспорт и введите новые данные.
    </Notice>
  )
