import { HelpPopover } from '@/look/controls/HelpPopover'
import './stage.css'

/** How the call is encrypted, with the digits to compare. */
export const CallCipherBadge = ({ code }: { code?: string | null }) => (
  <div className="call-cipher">
    <span
      className="call-cipher-mark"
      role="img"
      aria-label={`Шифр звонка: DTLS${code ? `, код сверки ${code}` : ''}`}
      title={`Шифр DTLS${code ? ` · код ${code}` : ''}`}
    >
      <i />
      DTLS
      {code && <b>{code}</b>}
    </span>
    <HelpPopover title="Что значит шифр звонка">
      Звук и видео шифрует DTLS, без OMEMO: прочтите друг другу код – у обоих он должен совпасть.
    </HelpPopover>
  </div>
)
