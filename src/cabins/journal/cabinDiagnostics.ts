/*
 * Keeps one journal for the current conversation and feeds it from cabin, screen, camera, voice
 * and window events plus timed connection samples. sync() copies the cabin's state and begins a
 * journal when the conversation or room changes; note() adds single events while one is active.
 * Both end in publish(), which tells subscribers and plans a delayed write. Storage waits until
 * findOwner() has hashed the account, and followAccount() resets everything when another one signs
 * in. start() must run before anything is followed, and refresh() calls it too.
 */
import { onCameraEvent } from '@/cabinmedia/camera/cameraErrors'
import { onScreenDiagnostic } from '@/cabinmedia/screen/screenEvents'
import { onCabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { onVoiceNotice } from '@/cabinmedia/voice/voiceNotices'
import { isEventCode, type RECIPIENT_REVIEW_CODES } from '@/cabins/journal/eventCodes'
import { addChange, addEvent, changeJournal, type Journal, newJournal, peerIdOf } from '@/cabins/journal/journal'
import type { CabinDiagnosticsSnapshot, EventLevel } from '@/cabins/journal/journalFormat'
import { mirrorCabin, readCabinActivity } from '@/cabins/journal/mirrorCabin'
import { rejectedSignalCode } from '@/cabins/journal/rejectedSignal'
import { addSamples } from '@/cabins/journal/samplePeers'
import { journalReport, readStoredJournal, removeStoredJournal, writeJournal } from '@/cabins/journal/storedJournal'
import { cabinSession } from '@/cabins/ports'
import { onTresicDiagnostic } from '@/cabins/tresicDiagnostics'
import { onDisplayCaptureEvent } from '@/calls/capture/captureEvents'
import { toHex } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { detectPlatform } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { onWindowModeChange, windowMode } from '@/core/window/windowMode'

/*
 * The journal of the cabin that the user is in: what state everything had and when it changed, for whoever has to
 * find out why somebody isn't heard. It holds no names, addresses or texts.
 */

const SAMPLE_MS = 3000
const HIDDEN_SAMPLE_MS = 10_000
const WRITE_MS = 500

/**
 * Replaced by a new object when a conversation begins or the account changes, so work that waited
 * can compare references to learn whether its journal is still the current one.
 */
let journal = newJournal(null)
/** Whose journal it is; empty while nobody is signed in. */
let account = ''
/** The account as the stored journal names it. Nothing is stored before it is known. */
let owner: string | null = null
let running = false
let sampling = false
let sampleTimer: ReturnType<typeof setTimeout> | undefined
let writeTimer: ReturnType<typeof setTimeout> | undefined
/** What was last taken over from the cabin. */
let mirrored = ''
const listeners = signal()

const signedIn = () => bareJid(useSession.getState().jid).trim()
/**
 * The store may already name another account while followAccount() hasn't run yet; until then this
 * is false and nothing is noted or written.
 */
const isOurs = () => account !== '' && signedIn() === account

function write(): void {
  writeTimer = undefined
  if (owner !== null && isOurs()) writeJournal(owner, journal.snapshot)
}

function publish(): void {
  listeners.tell()
  // Changes that come while a write is waiting share it: at 0, 100 and 400 ms they give one write
  // at about 500 ms, holding the newest snapshot.
  if (owner !== null && journal.snapshot.startedAt !== null) writeTimer ??= setTimeout(write, WRITE_MS)
}

/** Writes into the journal of the running conversation, if there is one. */
function note(add: (current: Journal) => void): void {
  if (!journal.snapshot.active || !isOurs()) return
  add(journal)
  // Adding an event leaves updatedAt alone; this call without changes moves it.
  changeJournal(journal)
  publish()
}

const noteEvent = (code: string, level: EventLevel) => note((current) => addEvent(current, code, level))

function noteWindow(current: Journal): void {
  const mode = windowMode()
  addChange(current, 'window', mode, `WINDOW_${mode.toUpperCase()}`)
}

function begin(room: string | null, active: boolean): void {
  const { lastVoiceExit } = journal.snapshot
  // Coming back to the same room keeps the reason for the last voice exit, while another room
  // starts without it.
  const kept = journal.room === room && lastVoiceExit
  journal = newJournal(room, { active, startedAt: Date.now(), ...(kept && { lastVoiceExit }) })
  changeJournal(journal)
  addEvent(journal, 'SESSION_STARTED')
  if (detectPlatform() === 'desktop') noteWindow(journal)
}

function sync(): void {
  if (!isOurs()) return
  const activity = readCabinActivity()
  const wasActive = journal.snapshot.active
  const { room, active } = activity
  const begins = active && (!wasActive || journal.room !== room)
  const state = JSON.stringify(activity)
  // Skips a state that was already mirrored, and also anything that happens while no conversation
  // runs or has just ended. The end itself passes, since wasActive is still true then, so the
  // journal gets its last state.
  if (!begins && (state === mirrored || !(active || wasActive))) return scheduleSample()
  mirrored = state
  if (begins) begin(room, true)
  mirrorCabin(journal, activity)
  if (!active) stopSampling()
  publish()
  scheduleSample()
}

/**
 * Cancels just the waiting timer. Sampling already under way goes on, and refresh() decides
 * afterwards whether its result still counts.
 */
function stopSampling(): void {
  clearTimeout(sampleTimer)
  sampleTimer = undefined
}

function scheduleSample(): void {
  if (!journal.snapshot.active || sampleTimer !== undefined || sampling) return
  const interval = document.hidden ? HIDDEN_SAMPLE_MS : SAMPLE_MS
  // With the last sample 1 second ago the wait is 2000 ms in a visible window and 9000 ms in a
  // hidden one. A new journal has lastSample 0, so its first sample comes at once.
  const wait = Math.max(0, journal.lastSample + interval - Date.now())
  sampleTimer = setTimeout(() => {
    sampleTimer = undefined
    void refresh()
  }, wait)
}

/** Looks at all connections now, unless that was done a moment ago. Never rejects. */
async function refresh(): Promise<void> {
  start()
  const current = journal
  if (!current.snapshot.active || sampling) return
  if (Date.now() - current.lastSample < SAMPLE_MS) return scheduleSample()
  sampling = true
  // Set before the work, so a failed attempt also waits a full interval before the next.
  current.lastSample = Date.now()
  const isWanted = () => journal === current && current.snapshot.active && isOurs()
  try {
    const { takeSamples } = await import('@/cabins/journal/takeSamples')
    const samples = await takeSamples(current.room)
    // The conversation or the account may have changed meanwhile; a late result is then dropped
    // and not put into the new journal.
    if (!isWanted()) return
    addSamples(current, samples)
    publish()
  } catch {
    if (!isWanted()) return
    // Repeated failures leave one event as long as the flag stays at "failed".
    addChange(current, 'sample', 'failed', 'SAMPLE_FAILED', 'warn')
    changeJournal(current, { unavailable: true })
    publish()
  } finally {
    // Runs after the early returns above as well; otherwise the flag would stay set and no sample
    // would be taken again.
    sampling = false
    scheduleSample()
  }
}

async function findOwner(): Promise<void> {
  const whose = account
  try {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(whose))
    // Another account may have signed in during hashing, and its journal must not get this owner.
    if (account !== whose) return
    owner = toHex(new Uint8Array(digest))
  } catch {
    if (account === whose) removeStoredJournal()
    return
  }
  const { startedAt, active } = journal.snapshot
  // A conversation may have begun while the digest was computed; the stored journal is taken up
  // only if the current one is still untouched.
  const stored = startedAt === null && !active ? readStoredJournal(owner) : null
  if (stored) journal = newJournal(null, { ...stored, active: false, voice: 'off', unavailable: true })
  sync()
  publish()
}

/** Each account has its own journal, and finds none of another's. */
function followAccount(): void {
  const next = signedIn()
  if (next === account) return
  // On the first call account is still empty, so what an earlier run stored survives for
  // findOwner() to read. Signing out or switching removes it.
  if (account) removeStoredJournal()
  account = next
  owner = null
  stopSampling()
  clearTimeout(writeTimer)
  writeTimer = undefined
  mirrored = ''
  journal = newJournal(null)
  publish()
  if (!account) return
  void findOwner()
  sync()
}

function snapshotForActiveRoom(room: string): CabinDiagnosticsSnapshot | null {
  return journal.snapshot.active && journal.room === bareJid(room) && isOurs() ? journal.snapshot : null
}

const ofFailure = (code: string): EventLevel => (/FAILED|MISSING|GONE|TIMEOUT/.test(code) ? 'error' : 'info')

/** Once: whatever tells something of the cabin is listened to from now on. */
function start(): void {
  if (running) return
  running = true
  cabinSession.on(sync)
  onCabinScreenState(sync)
  onScreenDiagnostic(({ code, identity, kind, failed }) =>
    note((current) => {
      // Asked for before the event is added, because a connection seen for the first time gets its
      // PEER_ADDED here, which should stand ahead of its first event.
      const id = peerIdOf(current, identity, kind)
      addEvent(current, code, failed ? 'error' : 'info', id)
      if (!failed || !isEventCode(code)) return
      const peers = current.snapshot.peers.map((peer) => (peer.id === id ? { ...peer, failure: code } : peer))
      changeJournal(current, { peers })
    }),
  )
  onCameraEvent((code) =>
    noteEvent(code, ['CAMERA_REQUESTED', 'CAMERA_ON', 'CAMERA_OFF'].includes(code) ? 'info' : 'warn'),
  )
  onVoiceNotice((room, code) => {
    const current = snapshotForActiveRoom(room)
    if (!current || current.voice === 'off') return
    changeJournal(journal, { lastVoiceExit: { at: Date.now(), code } })
    publish()
  })
  onDisplayCaptureEvent((code) => noteEvent(code, ofFailure(code)))
  onTresicDiagnostic((room, code, detail) => {
    if (!snapshotForActiveRoom(room)) return
    // Named separately because UNAVAILABLE matches none of the words in ofFailure(), which would
    // make it "info".
    const level = code === 'TRESIC_TARGETS_UNAVAILABLE' ? 'warn' : ofFailure(code)
    note((current) => addEvent(current, code, level, detail && peerIdOf(current, detail.identity, detail.kind)))
  })
  useSession.subscribe((now, before) => {
    if (now.jid !== before.jid) followAccount()
    if (now.conn !== before.conn) sync()
  })
  onWindowModeChange(() => {
    if (detectPlatform() === 'desktop') note(noteWindow)
    // The waiting timer was computed for the old visibility; dropping it lets the interval be
    // chosen anew.
    stopSampling()
    scheduleSample()
  })
  followAccount()
}

/** Why the members of a cabin weren't approved, which may be before anybody speaks. */
function recipientReviewError(jid: string, code: (typeof RECIPIENT_REVIEW_CODES)[number]): void {
  const room = bareJid(jid)
  if (!isOurs() || cabinSession.snapshot().room !== room) return
  // Begins an inactive journal when this room has none yet. The event is then added directly,
  // since note() ignores inactive journals.
  if (journal.room !== room || journal.snapshot.startedAt === null) begin(room, false)
  addEvent(journal, code, code === 'RECIPIENT_REVIEW_ROSTER_CHANGED' ? 'warn' : 'error')
  changeJournal(journal)
  publish()
}

export const cabinDiagnostics = {
  start,
  subscribe: listeners.subscribe,
  snapshot: (): CabinDiagnosticsSnapshot => journal.snapshot,
  /** None when the room isn't the one that the user is talking in. */
  snapshotForActiveRoom,
  report: (): string => journalReport(journal.snapshot),
  refresh,
  recipientReviewError,
  /** A member's encrypted signal couldn't be opened. */
  signalRejected(sender: string, failure: unknown): void {
    // The sender's bare address is the room itself, so signals from other rooms are left out.
    if (bareJid(sender) === journal.room) noteEvent(rejectedSignalCode(failure), 'error')
  },
}
