import { vi } from 'vitest'
import { type CallSession, isLiveCall } from '@/calls/lifecycle/callSession'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import type { LogLevel } from '@/core/log/logger'
import { Disk } from '@/shell/testing/disk'
import { SimulatedMedia } from '@/shell/testing/media'
import { currentProgram, Program } from '@/shell/testing/program'
import { inTime, pass, sessionIsAway, settle } from '@/shell/testing/simulation'
import { type Person, serviceUrl } from '@/xmpp/testing/people'

export type Platform = 'web' | 'desktop' | 'phone'

/** All that tests may call in a program. What is missing here joins with its module. */
async function loadParts() {
  return {
    ...(await import('@/calls/engineDoor')),
    ...(await import('@/chat/actions/deleteMessages')),
    ...(await import('@/chat/actions/forwardMessage')),
    ...(await import('@/chat/composer/sendAttachments')),
    ...(await import('@/chat/menus/clearChats')),
    ...(await import('@/core/appBus')),
    ...(await import('@/core/ask/confirm')),
    ...(await import('@/core/chatprefs/chatPrefs')),
    ...(await import('@/core/ids')),
    ...(await import('@/core/pageHolds')),
    ...(await import('@/core/session/messagePreview')),
    ...(await import('@/core/session/sessionStore')),
    ...(await import('@/core/session/storedMessages')),
    ...(await import('@/core/settings/settingsStore')),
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
    ...(await import('@/crypto/notesPorts')),
    ...(await import('@/crypto/recovery/messageRecovery')),
    ...(await import('@/crypto/trust/deviceTrust')),
    ...(await import('@/crypto/trust/roomPeople')),
    ...(await import('@/crypto/trust/roomRecipients')),
    ...(await import('@/crypto/trust/trustMap')),
    ...(await import('@/media/download/attachmentBytes')),
    ...(await import('@/media/location/geoLink')),
    ...(await import('@/media/location/geoSession')),
    ...(await import('@/media/location/linkGps')),
    ...(await import('@/media/location/liveSharing')),
    ...(await import('@/media/location/peoplePositions')),
    ...(await import('@/media/location/placeChoice')),
    ...(await import('@/media/outbox/fileOutbox')),
    ...(await import('@/media/outbox/keptFiles')),
    ...(await import('@/media/outbox/videoNotes')),
    ...(await import('@/xmpp/actions/editAndRetract')),
    ...(await import('@/xmpp/archive/chatHistoryPages')),
    ...(await import('@/xmpp/client/sessionRuntime')),
    ...(await import('@/xmpp/history/localHistory')),
    ...(await import('@/xmpp/outbox/appTextOutbox')),
    ...(await import('@/xmpp/outbox/outboxStore')),
    ...(await import('@/xmpp/outbox/textOutbox')),
    ...(await import('@/xmpp/ports')),
    ...(await import('@/xmpp/rooms/bookmarks')),
    ...(await import('@/xmpp/rooms/createRoom')),
    ...(await import('@/xmpp/rooms/joinRoom')),
    ...(await import('@/xmpp/sending/reactions')),
    ...(await import('@/xmpp/sending/retryMessage')),
    ...(await import('@/xmpp/sending/sendFile')),
    ...(await import('@/xmpp/sending/sendText')),
    ...(await import('@/xmpp/session/closeSession')),
    ...(await import('@/xmpp/session/connect')),
  }
}

/** As the login form does it. */
async function restoreProfile() {
  const { decisionsRestored } = await import('@/core/decisionCopy')
  const { useSettings } = await import('@/core/settings/settingsStore')
  const { loadProfile } = await import('@/core/account/savedAccount')
  const { openTabChannel } = await import('@/core/tabChannel')
  await import('@/core/chatprefs/chatPrefs')
  openTabChannel()
  await decisionsRestored()
  const { settings } = await loadProfile()
  if (settings && Object.keys(settings).length > 0) useSettings.getState().applyFromDisk(settings)
}

/** Wires more than chats and calls: what lies above them comes before them. */
export type WireMore = () => Promise<unknown>

/** As `shell` starts the program, without its screens. */
async function startProgram(platform: Platform, wireMore?: WireMore) {
  vi.resetModules()
  vi.doMock('@/calls/peer/peerMediaSession', () => ({ PeerMediaSession: SimulatedMedia }))
  vi.doMock('@/core/platform/detect', async (original) => ({
    ...(await original<object>()),
    detectPlatform: () => (platform === 'phone' ? 'android' : platform),
  }))
  vi.doMock('@/core/notify/toast', async (original) => ({
    ...(await original<object>()),
    showToast: (text: string) => void currentProgram()?.toasts.push(text),
  }))
  vi.doMock('@/look/canvas/canReadCanvas', () => ({ canReadCanvas: () => false }))
  const { log } = await import('@/core/log/logger')
  log.setMinLevel((import.meta.env.LOG as LogLevel | undefined) ?? 'error')
  await restoreProfile()
  const { wireCalls } = await import('@/calls/wiring')
  const { wireMedia } = await import('@/media/wiring')
  const { wireEncryption } = await import('@/crypto/wiring')
  const { wireMessaging } = await import('@/xmpp/wiring')
  const { decisionsRestored } = await import('@/core/decisionCopy')
  const { useSettings } = await import('@/core/settings/settingsStore')
  const { markReadWhileLooking } = await import('@/shell/duties/readMarking')
  const { reviveConnection } = await import('@/shell/duties/reconnectKicks')
  const { useShell } = await import('@/shell/main/shellStore')
  const parts = await loadParts()
  parts.useConfirmDialog.subscribe((question) => question?.answer(true)) // nobody thinks better of it
  await decisionsRestored()
  await wireMore?.()
  wireCalls()
  wireMedia()
  wireEncryption()
  wireMessaging()
  parts.followSignOuts()
  parts.initLocalHistory()
  parts.getTextOutbox()
  useShell.setState({ screen: 'chats' })
  markReadWhileLooking()
  reviveConnection()
  parts.startLiveGeoSharing()
  if (useSettings.getState().xmppWsUrl !== serviceUrl) useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  const { callController: calls } = await parts.loadCallEngine()
  return { ...parts, calls }
}
export type Parts = Awaited<ReturnType<typeof startProgram>>

const BACKUP_PASSWORD = 'correct horse'
/** Until somebody has found his file. The server tells of everybody's devices meanwhile. */
const CHOOSING_MS = 5000
/** Until the others have begun anew with restored keys. */
const RESTORED_MS = 20_000

/** Somebody's device, on which the program is opened and closed. */
export class TestDevice {
  readonly name: string
  /** Who uses it now. */
  person: Person
  readonly platform: Platform
  disk = new Disk()
  /** So far its clock is ahead. */
  clockMs = 0
  program!: Program
  private parts: Parts | undefined
  /** What it answers a program without keys: a backup, or that this device is new. */
  backup: BackupEnvelope | undefined
  /** Sees each stanza that the program writes, before it leaves. */
  onWritten: (stanza: string) => void = () => {}
  wireMore?: WireMore
  /** The program runs, and has heard nothing yet. */
  onStarted: () => void = () => {}

  constructor(name: string, person: Person, platform: Platform) {
    this.name = name
    this.person = person
    this.platform = platform
  }
  toString = () => this.name

  get isOpen(): boolean {
    return this.parts !== undefined && this.program.isOpen
  }
  get hasLine(): boolean {
    return this.isOpen && this.program.hasServer && this.program.hasNetwork
  }
  /** It is online and knows it. */
  get isReady(): boolean {
    return this.hasLine && this.does(({ useSession }) => useSession.getState().conn === 'online')
  }

  get isAwake(): boolean {
    return this.isOpen && !this.program.isAsleep
  }
  /** The call on its screen, until it is over. */
  get call(): CallSession | undefined {
    const session = this.isOpen ? this.does(({ calls }) => calls.current) : null
    return isLiveCall(session) ? session : undefined
  }
  get rings(): boolean {
    return this.call?.direction === 'incoming' && this.call.state === 'ringing'
  }

  /** `isReload`: in the same tab as before. */
  async open({ hasLine = true, isReload = false } = {}): Promise<void> {
    const shell = this.platform === 'web' ? undefined : this.platform === 'phone' ? 'android' : 'win32'
    const session = isReload ? this.program?.globals.sessionStorage : undefined
    this.parts = undefined // until they are loaded
    this.program = new Program(this.name, this.disk, shell, (stanza) => this.onWritten(stanza), session)
    this.program.hasServer = this.program.hasNetwork = hasLine
    this.program.clockMs = this.clockMs
    await this.program.run(async () => {
      this.parts = await startProgram(this.platform, this.wireMore)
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
    const { openBackup, restoreBackup, resolveBackupGate } = this.parts!
    if (backup) await restoreBackup(await openBackup(BACKUP_PASSWORD, backup))
    resolveBackupGate(backup ? 'restored' : 'new')
  }

  /** What it answers at once, also when the device sleeps. */
  does<T>(work: (parts: Parts) => T): T {
    return this.program.run(() => work(this.parts!))
  }

  makesBackup(): Promise<BackupEnvelope> {
    return inTime(this.does(({ createBackup }) => createBackup(BACKUP_PASSWORD)))
  }
  /** While it runs. The others then begin anew with the restored keys. */
  async restores(file: BackupEnvelope) {
    const restore = this.does(async ({ openBackup, replaceKeysInUse }) =>
      replaceKeysInUse(await openBackup(BACKUP_PASSWORD, file)),
    )
    const outcome = await inTime(restore)
    await pass(RESTORED_MS)
    return outcome
  }
  /** On another computer: the old one is lost. */
  async beginsAnewWith(file: BackupEnvelope): Promise<void> {
    await this.close('killed')
    Object.assign(this, { disk: new Disk(), backup: file })
    await this.open()
    await pass(RESTORED_MS)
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
        await this.does((parts) => {
          parts.flushChatPrefs()
          const account = [parts.notesVault.flushZozazudNow(), parts.flushLocalHistoryNow(), parts.flushOmemoNow()]
          return Promise.all([parts.flushSettingsMirror(), ...account])
        })
      program.run(() => window.dispatchEvent(Object.assign(new Event('pagehide'), { persisted: false })))
    } else this.disk.local.forgetLast(forgottenMs)
    program.end()
    this.disk.forget(program)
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
