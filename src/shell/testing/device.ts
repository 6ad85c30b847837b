import { vi } from 'vitest'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import type { LogLevel } from '@/core/log/logger'
import { Disk } from '@/shell/testing/disk'
import { SimulatedMedia } from '@/shell/testing/media'
import { Program } from '@/shell/testing/program'
import { sessionIsAway, settle } from '@/shell/testing/simulation'
import { type Person, serviceUrl } from '@/xmpp/testing/people'

export type Platform = 'web' | 'desktop' | 'phone'

/** All that tests may call in a program. What is missing here joins with its module. */
async function loadParts() {
  return {
    ...(await import('@/calls/engineDoor')),
    ...(await import('@/core/appBus')),
    ...(await import('@/core/chatprefs/chatPrefs')),
    ...(await import('@/core/session/messagePreview')),
    ...(await import('@/core/session/sessionStore')),
    ...(await import('@/core/session/storedMessages')),
    ...(await import('@/crypto/backup/backupGate')),
    ...(await import('@/crypto/backup/createBackup')),
    ...(await import('@/crypto/backup/replaceKeysInUse')),
    ...(await import('@/crypto/backup/restoreBackup')),
    ...(await import('@/crypto/control/sealControl')),
    ...(await import('@/crypto/keys/snapshotFlush')),
    ...(await import('@/crypto/manager/deviceListing')),
    ...(await import('@/crypto/manager/deviceLists')),
    ...(await import('@/crypto/manager/managerState')),
    ...(await import('@/crypto/manager/ownDevices')),
    ...(await import('@/crypto/manager/pepNodes')),
    ...(await import('@/crypto/recovery/messageRecovery')),
    ...(await import('@/crypto/trust/deviceTrust')),
    ...(await import('@/crypto/trust/roomPeople')),
    ...(await import('@/crypto/trust/roomRecipients')),
    ...(await import('@/crypto/trust/trustMap')),
    ...(await import('@/xmpp/actions/editAndRetract')),
    ...(await import('@/xmpp/archive/chatHistoryPages')),
    ...(await import('@/xmpp/client/sessionRuntime')),
    ...(await import('@/xmpp/history/localHistory')),
    ...(await import('@/xmpp/outbox/appTextOutbox')),
    ...(await import('@/xmpp/outbox/outboxStore')),
    ...(await import('@/xmpp/outbox/textOutbox')),
    ...(await import('@/xmpp/ports')),
    ...(await import('@/xmpp/rooms/bookmarks')),
    ...(await import('@/xmpp/rooms/joinRoom')),
    ...(await import('@/xmpp/sending/reactions')),
    ...(await import('@/xmpp/sending/sendFile')),
    ...(await import('@/xmpp/sending/sendText')),
    ...(await import('@/xmpp/session/connect')),
  }
}

/** As `shell` starts the program, without its screens. */
async function startProgram(platform: Platform) {
  vi.resetModules()
  vi.doMock('@/calls/peer/peerMediaSession', () => ({ PeerMediaSession: SimulatedMedia }))
  vi.doMock('@/core/platform/detect', async (original) => ({
    ...(await original<object>()),
    detectPlatform: () => (platform === 'phone' ? 'android' : platform),
  }))
  vi.doMock('@/core/notify/toast', async (original) => ({ ...(await original<object>()), showToast: () => {} }))
  const { log } = await import('@/core/log/logger')
  log.setMinLevel((import.meta.env.LOG as LogLevel | undefined) ?? 'error')
  const { wireCalls } = await import('@/calls/wiring')
  const { wireEncryption } = await import('@/crypto/wiring')
  const { wireMessaging } = await import('@/xmpp/wiring')
  const { decisionsRestored } = await import('@/core/decisionCopy')
  const { useSettings } = await import('@/core/settings/settingsStore')
  const { markReadWhileLooking } = await import('@/shell/duties/readMarking')
  const { reviveConnection } = await import('@/shell/duties/reconnectKicks')
  const { useShell } = await import('@/shell/main/shellStore')
  const parts = await loadParts()
  await decisionsRestored()
  wireCalls()
  wireEncryption()
  wireMessaging()
  parts.attachments.prepareUpload.connect((uploadBlob) =>
    Promise.resolve({ uploadBlob, uploadName: 'a', uploadMime: 'b', finish: (url) => url.replace('https', 'aesgcm') }),
  )
  parts.attachments.upload.connect(() => Promise.resolve({ getUrl: 'https://share.kavinta.test/a' }))
  parts.initLocalHistory()
  parts.getTextOutbox()
  useShell.setState({ screen: 'chats' })
  markReadWhileLooking()
  reviveConnection()
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  const { callController: calls } = await parts.loadCallEngine()
  return { ...parts, calls }
}
export type Parts = Awaited<ReturnType<typeof startProgram>>

export const BACKUP_PASSWORD = 'correct horse'
/** Until somebody has found his file. The server tells of everybody's devices meanwhile. */
const CHOOSING_MS = 5000

/** Somebody's device, on which the program is opened and closed. */
export class TestDevice {
  readonly name: string
  readonly person: Person
  readonly platform: Platform
  disk = new Disk()
  program!: Program
  private parts!: Parts
  /** What it answers a program without keys: a backup, or that this device is new. */
  backup: BackupEnvelope | undefined
  /** Sees each stanza that the program writes, before it leaves. */
  onWritten: (stanza: string) => void = () => {}
  /** The program runs, and has heard nothing yet. */
  onStarted: () => void = () => {}

  constructor(name: string, person: Person, platform: Platform) {
    this.name = name
    this.person = person
    this.platform = platform
  }
  toString = () => this.name

  get isOpen(): boolean {
    return this.program?.isOpen ?? false
  }
  get hasLine(): boolean {
    return this.isOpen && this.program.hasServer && this.program.hasNetwork
  }
  /** It is online and knows it. */
  get isReady(): boolean {
    return this.hasLine && this.does(({ useSession }) => useSession.getState().conn === 'online')
  }

  async open({ hasLine = true } = {}): Promise<void> {
    const shell = this.platform === 'web' ? undefined : this.platform === 'phone' ? 'android' : 'win32'
    this.program = new Program(this.name, this.disk, shell, (stanza) => this.onWritten(stanza))
    this.program.hasServer = this.program.hasNetwork = hasLine
    await this.program.run(async () => {
      this.parts = await startProgram(this.platform)
      this.onStarted()
      const { getBackupGateAccount, onBackupGate, connectXmpp } = this.parts
      onBackupGate(
        () => getBackupGateAccount() && setTimeout(() => void this.answerForKeys(), this.backup && CHOOSING_MS),
      )
      const { name, password } = this.person
      connectXmpp({ user: name, password }).catch(() => {}) // it tries again by itself
    })
    await settle()
  }
  private async answerForKeys(): Promise<void> {
    const { backup } = this
    const { openBackup, restoreBackup, resolveBackupGate } = this.parts
    if (backup) await restoreBackup(await openBackup(BACKUP_PASSWORD, backup))
    resolveBackupGate(backup ? 'restored' : 'new')
  }

  /** What it answers at once, also when the device sleeps. */
  does<T>(work: (parts: Parts) => T): T {
    return this.program.run(() => work(this.parts))
  }

  private address = () => this.does(({ getLocalJid }) => getLocalJid())
  /** The server doesn't hear of it: it waits for a while. */
  private leaves(): void {
    const address = this.address()
    if (address && this.hasLine) sessionIsAway(address, () => this.hasLine && this.address() === address)
  }

  /** By its user, or by a system that needs the memory. A killed browser forgets what it hasn't written down. */
  async close(how: 'closed' | 'killed', forgottenMs = 0): Promise<void> {
    const { program } = this
    this.leaves()
    if (how === 'closed') {
      if (this.platform === 'desktop')
        await this.does(({ flushChatPrefs, flushLocalHistoryNow, flushOmemoNow }) => {
          flushChatPrefs()
          return Promise.all([flushLocalHistoryNow(), flushOmemoNow()])
        })
      program.run(() => window.dispatchEvent(Object.assign(new Event('pagehide'), { persisted: false })))
    } else this.disk.local.forgetLast(forgottenMs)
    program.isOpen = false
    for (const media of program.media) media.vanish()
    program.cutLines()
    await settle()
  }

  /** Until `getsBack`. Without a network nobody hears it either. */
  async loses(what: 'server' | 'network'): Promise<void> {
    const { program } = this
    this.leaves()
    program.hasServer = false
    program.hasNetwork = what === 'server'
    program.cutLines()
    for (const media of program.media) media.look()
    await settle()
  }
  async getsBack(): Promise<void> {
    const { program } = this
    program.hasServer = program.hasNetwork = true
    for (const media of program.media) media.look()
    program.does(() => void window.dispatchEvent(new Event('online')))
    await settle()
  }
}
