import { MainLayout } from '@/shell/main/MainLayout'
import { Overlays } from '@/shell/main/Overlays'

/** All that only somebody who is signed in sees. It loads behind the login form. */
export function MainWindow({ account }: { account: string }) {
  return (
    <>
      <MainLayout account={account} />
      <Overlays />
    </>
  )
}
