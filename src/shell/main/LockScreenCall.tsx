import { useCallScreens } from '@/callui/callScreens'
import { callForm, useCallView } from '@/callui/callView'
import { DotTitle } from '@/look/splash/DotTitle'
import { LoginMatter } from '@/look/splash/LoginMatter'
import './lockScreen.css'

/** All that the program shows over a locked phone. */
export function LockScreenCall() {
  const { Window } = useCallScreens()
  const isCalled = useCallView((view) => callForm(view) !== 'none')
  return (
    <main className="lock-screen">
      <LoginMatter centered />
      {Window && <Window locked />}
      {!isCalled && (
        <div className="lock-screen-words">
          <DotTitle text="TREMZOR" />
          <p role="status">Входящий звонок…</p>
        </div>
      )}
    </main>
  )
}
