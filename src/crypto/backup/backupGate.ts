import { signal } from '@/core/signal'

/** On a device without keys, encryption waits for this long until the user says where they come from. */
const BACKUP_GATE_TIMEOUT_MS = 120_000

/** "restored": a backup file put them in place. "new": this device gets keys of its own. */
type BackupChoice = 'restored' | 'new'

export class BackupGateTimeout extends Error {
  override name = 'BackupGateTimeout'
  constructor() {
    super('backup gate timeout')
  }
}

interface Gate {
  account: string
  isFirstDevice: boolean
  choice: Promise<BackupChoice>
  answer(choice: BackupChoice): void
}

let gate: Gate | null = null
const listeners = signal()

function setGate(next: Gate | null): void {
  gate = next
  listeners.tell()
}

/** The account that waits for the user's choice. */
export const getBackupGateAccount = (): string | null => gate?.account ?? null
/** Whether that account has never had a device: there is hardly anything to restore. */
export const isBackupGateOfFirst = (): boolean => gate?.isFirstDevice === true

/** Tells when the gate opens or closes; the answer ends the subscription. */
export const onBackupGate = listeners.subscribe

export function resolveBackupGate(choice: BackupChoice): void {
  const answered = gate
  setGate(null)
  answered?.answer(choice)
}

function openGate(account: string, isFirstDevice: boolean): Gate {
  if (gate) resolveBackupGate('new') // nobody is left to ask about the former account
  let answer: Gate['answer'] = () => {}
  const choice = new Promise<BackupChoice>((resolve) => {
    answer = resolve
  })
  const opened = { account, isFirstDevice, choice, answer }
  setGate(opened)
  return opened
}

/** The user's choice. Everybody who asks for the same account shares it, each with a time limit of its own. */
export function waitBackupChoice(account: string, isFirstDevice = false): Promise<BackupChoice> {
  const owner = account.toLowerCase()
  const waiting = gate?.account === owner ? gate : openGate(owner, isFirstDevice)
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      if (gate === waiting) setGate(null)
      reject(new BackupGateTimeout())
    }, BACKUP_GATE_TIMEOUT_MS)
    void waiting.choice.then((choice) => {
      clearTimeout(timer)
      resolve(choice)
    })
  })
}
