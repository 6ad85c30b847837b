import type { CallSession } from '@/calls/lifecycle/callSession'
import { TONE_REPEAT_MS, type WaitingTone } from '@/calls/sound/callTones'
import { CallTonePlayer, stopAllTones } from '@/calls/sound/tonePlayer'

const active = new Set<CallStateTones>()
/** The browser keeps the page asleep, to show it again on a step back. */
let pageKept = false

function waitingTone({ state, direction, answeredAt }: CallSession): WaitingTone | undefined {
  if (state === 'connecting' || state === 'active' || answeredAt) return 'connecting'
  if (direction === 'incoming') return undefined
  return state === 'proposing' ? 'dialing' : state === 'ringing' ? 'ringback' : undefined
}

/** Turns the states of a call into tones: dialing, ringback, connected, ended. */
export class CallStateTones {
  private readonly player: Pick<CallTonePlayer, 'play' | 'stop'>
  /** Id and peer of the call that it follows. */
  private call = ''
  private connected = false
  private participated = false
  private finished = false
  private suspended = pageKept
  private waiting: WaitingTone | undefined
  private repeat: ReturnType<typeof setInterval> | undefined

  constructor(player: Pick<CallTonePlayer, 'play' | 'stop'> = new CallTonePlayer()) {
    this.player = player
  }

  /** `mediaConnected`: the peer can be heard. */
  update(session: CallSession, mediaConnected: boolean): void {
    const call = `${session.id} ${session.peerJid}`
    if (call !== this.call) {
      this.reset()
      this.call = call
    }
    if (this.finished) return
    active.add(this)
    const { state, direction, error } = session
    if (state === 'ended' || state === 'failed') {
      this.stopWaiting()
      this.finished = true
      active.delete(this)
      if (this.suspended || !(direction === 'outgoing' || this.participated || this.connected)) return
      this.player.play(state === 'failed' || (!this.connected && error) ? 'failed' : 'ended')
      return
    }
    if (state === 'connecting' || state === 'active') this.participated = true
    if (this.connected) return
    if (mediaConnected) {
      this.stopWaiting()
      this.connected = true
      if (!this.suspended) this.player.play('connected')
    } else this.wait(waitingTone(session))
  }

  private wait(tone: WaitingTone | undefined): void {
    if (tone === this.waiting) return
    this.stopWaiting()
    this.waiting = tone
    if (!tone || this.suspended) return
    this.player.play(tone)
    this.repeat = setInterval(() => this.player.play(tone), TONE_REPEAT_MS[tone])
  }

  stopWaiting(): void {
    clearInterval(this.repeat)
    this.repeat = undefined
    this.waiting = undefined
    this.player.stop()
  }

  /** No closing tone will play for this call. */
  silence(): void {
    this.stopWaiting()
    this.finished = true
    active.delete(this)
  }

  suspendForCache(): void {
    this.stopWaiting()
    this.suspended = true
  }

  /** What it waited with begins again with the next `update`. */
  resumeFromCache(): void {
    this.suspended = false
    this.waiting = undefined
  }

  reset(): void {
    this.stopWaiting()
    this.call = ''
    this.connected = this.participated = this.finished = false
    this.suspended = pageKept
    active.delete(this)
  }
}

if (typeof window !== 'undefined') {
  // Not when a tab goes to the background: people wait for the answer while they look elsewhere.
  window.addEventListener('pagehide', ({ persisted }) => {
    pageKept = persisted
    stopAllTones()
    for (const tones of active) {
      if (persisted) tones.suspendForCache()
      else tones.silence()
    }
  })
  window.addEventListener('pageshow', ({ persisted }) => {
    if (!persisted) return
    pageKept = false
    for (const tones of active) tones.resumeFromCache()
  })
}
