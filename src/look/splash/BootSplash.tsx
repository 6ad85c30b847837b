import { LoginMatter } from './LoginMatter'

/** Fills the window while the program isn't ready. */
export function BootSplash({ status }: { status?: string }) {
  return (
    <div className="splash">
      <LoginMatter />
      <p className="splash-title">TREMZOR</p>
      <p className="splash-status" role="status">
        {status}
      </p>
    </div>
  )
}
