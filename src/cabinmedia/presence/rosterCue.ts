interface VoiceRoster {
  room: string
  /** The own nick. */
  self: string
  voiceOn: boolean
  /** Who is in voice is known. */
  rosterReady: boolean
  inVoice: readonly string[]
  preparing: readonly string[]
}

/** Tells who came into the voice and who left it, but not of those who were there before the user. */
export class VoiceRosterCue {
  private room = ''
  private self = ''
  private armed = false
  private seen = new Set<string>()
  private readonly cue: (kind: 'joined' | 'left', nicks: string[]) => void

  constructor(cue: (kind: 'joined' | 'left', nicks: string[]) => void) {
    this.cue = cue
  }

  update({ room, self, voiceOn, rosterReady, inVoice, preparing }: VoiceRoster): void {
    if (room !== this.room || self !== this.self) {
      this.reset()
      this.room = room
      this.self = self
    }
    const now = new Set(inVoice)
    now.delete('')
    now.delete(self)
    const tells = voiceOn && rosterReady && self !== '' && room !== ''
    if (!tells || !this.armed) {
      this.seen = now
      this.armed = tells
      return
    }
    const joined = [...now].filter((nick) => !this.seen.has(nick) && !preparing.includes(nick))
    const left = [...this.seen].filter((nick) => !now.has(nick))
    for (const nick of joined) this.seen.add(nick)
    for (const nick of left) this.seen.delete(nick)
    if (left.length > 0) this.cue('left', left)
    if (joined.length > 0) this.cue('joined', joined)
  }

  reset(): void {
    this.room = this.self = ''
    this.armed = false
    this.seen = new Set()
  }
}
