import { useSession } from '@/core/session/sessionStore'
import { isReady } from '@/crypto/manager/readiness'
import { OmemoTrustPane } from '@/crypto/screens/OmemoTrustPane'
import { Notice } from '@/look/controls/Notice'
import { KEYS_FAILED, KEYS_NEED_USER } from '@/xmpp/client/keysElsewhere'

const KEY_FAILURES = [...KEYS_NEED_USER, KEYS_FAILED]

export function EncryptionSection() {
  const error = useSession((session) => session.error)
  return (
    <>
      {KEY_FAILURES.includes(error) && !isReady() && <Notice tone="warn">{error}</Notice>}
      <OmemoTrustPane />
    </>
  )
}
