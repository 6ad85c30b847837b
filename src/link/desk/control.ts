import { platformBridge, shellHas } from '@/core/platform/bridgeTypes'
import { requestGeneration } from '@/core/requestGeneration'
import { wait } from '@/core/wait'
import { startClipboardSync, stopClipboardSync } from '@/link/desk/clipboardSync'
import { currentDeskLink, type DeskLink, isDeskCurrent, sendDeskMessage } from '@/link/desk/deskLink'
import { patchDeskState } from '@/link/desk/deskState'
import { releaseHeldInput } from '@/link/desk/heldInput'

export const CONTROL_ON = 'Управление включено. Окно входа Windows и запрос администратора не нажимаются.'

const PATIENCE_MS = 5000

const requests = requestGeneration()
/** The latest request that asked the shell to let input through. */
let latestArming: object | undefined

/** The shell lets no input through any more; what was pressed is let go before. */
export function disarmShell(): void {
  requests.retire()
  releaseHeldInput()
  void (async () => platformBridge()?.linkArm?.(false))().catch(() => {}) // a shell that fails lets nothing through
}

function whyNot({ trusted, shown }: DeskLink): string | undefined {
  if (trusted?.mode === 'view') return 'В этом сеансе разрешён только просмотр'
  if (!shown) return 'Сначала выберите монитор'
  if (!shown.bounds) return 'Края монитора не совпали, управление не включаю'
  return shellHas('linkArm') ? undefined : 'Это окно мышь не двигает'
}

/** Host: lets the other side use mouse and keyboard, or not. Answers what went wrong, for the user. */
export async function setLinkControl(on: boolean, link = currentDeskLink()): Promise<string | null> {
  // Switching off must work even when the grant has just run out.
  if (!link?.connection || link !== currentDeskLink() || (on && !isDeskCurrent(link))) return 'Канал ещё не открыт'
  if (link.role !== 'host') return 'Управление включается на компьютере'
  if (!on) {
    switchOff(link)
    return null
  }
  const refusal = whyNot(link)
  if (refusal) return refusal
  const isWanted = requests.begin()
  const armed = await arm(link)
  if (!isWanted() || !isDeskCurrent(link)) {
    if (armed.yes && latestArming === armed.request) disarmShell()
    return null
  }
  const problem = armed.yes ? whyNot(link) : 'Управление не включилось' // the monitor may be gone by now
  if (problem) {
    switchOff(link)
    return problem
  }
  patchDeskState({ armed: true, note: CONTROL_ON })
  sendDeskMessage({ t: 'arm', on: true }, link)
  startClipboardSync(link)
  return null
}

async function arm({ trusted }: DeskLink): Promise<{ yes: boolean; request: object }> {
  const request = (latestArming = {})
  const grant = trusted && {
    expiresAt: trusted.expiresAt!,
    sourceId: trusted.sourceId!,
    displayId: trusted.displayId!,
  }
  const ask = async () => (grant ? platformBridge()!.linkArm!(true, grant) : platformBridge()!.linkArm!(true))
  const answer = ask().catch(() => false)
  const yes = (await Promise.race([answer, wait(PATIENCE_MS)])) === true
  if (!yes) void answer.then((late) => late === true && latestArming === request && disarmShell())
  return { yes, request }
}

function switchOff(link: DeskLink): void {
  stopClipboardSync()
  patchDeskState({ armed: false, note: 'Управление выключено.' }) // first: from now on no message presses anything
  disarmShell()
  sendDeskMessage({ t: 'arm', on: false }, link)
}

// The shell outlives the page, and may just be about to say yes.
if (typeof window !== 'undefined')
  window.addEventListener('pagehide', () => currentDeskLink()?.role === 'host' && disarmShell())
