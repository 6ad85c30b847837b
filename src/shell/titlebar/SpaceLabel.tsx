import { announce } from '@/core/appBus'
import { jidDomain } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/** The name of the space. Its letters show what goes on: see titlebar.css. */
export function SpaceLabel() {
  const domain = useSession((session) => jidDomain(session.jid))
  const label = domain || 'tremzor'
  return (
    <button
      type="button"
      className="space-label"
      title={`${label} · Шаттл`}
      aria-label={label}
      disabled={!domain}
      onClick={() => announce('tremzor-open-rooms')}
    >
      {Array.from(label, (letter, index) => (
        <span key={index} className="space-letter" style={{ animationDelay: `${index * 70}ms` }}>
          {letter}
        </span>
      ))}
      <span className="space-caret" />
    </button>
  )
}
