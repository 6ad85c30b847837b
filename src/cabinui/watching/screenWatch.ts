import { loadRoomScreens } from '@/cabinmedia/meshDoor'
import type { RoomScreenManager } from '@/cabinmedia/screen/roomScreenManager'
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { isOpenCabin } from '@/cabinui/chat/paneVisibility'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'

export interface WatchView {
  expanded: boolean
  silent: boolean
  /** Whose screen didn't come. */
  failed: string | null
}

type Screens = Pick<RoomScreenManager, 'watch' | 'stopWatch'>

const START: WatchView = { expanded: false, silent: true, failed: null }
const isPageVisible = () => document.visibilityState === 'visible'

/**
 * Which screen of a cabin the user watches. Unless he decides otherwise, it is the first one, small and silent, for as
 * long as the page is looked at.
 */
export class ScreenWatch {
  readonly #account: string
  readonly #room: string
  readonly #load: () => Promise<Screens>
  readonly #listeners = signal()
  #view = START
  #live = false
  /** Every request and every end raises it: whatever waited then does nothing more. */
  #generation = 0
  /** Who was tried since he began to show; automatically nobody is tried twice. */
  readonly #attempted = new Set<string>()
  #pending: string | null = null
  /** Watched by no wish of the user. */
  #automatic: string | null = null
  #manager: Screens | undefined
  /** Whose screen was there at the last look. */
  #seen: string | null = null
  #sharers: readonly string[] = []
  #disabled = false

  constructor(account: string, room: string, load: () => Promise<Screens> = loadRoomScreens) {
    this.#account = account
    this.#room = room
    this.#load = load
  }

  readonly view = (): WatchView => this.#view
  readonly subscribe = this.#listeners.subscribe

  /** The cabin's screen is shown. The answer ends that. */
  readonly start = (): (() => void) => {
    this.#live = true
    return () => {
      if (this.#pending && this.#pending === this.#automatic) this.#attempted.delete(this.#pending)
      this.#live = false
      this.#endAutomatic()
      this.#set(START)
    }
  }

  /** To be called whenever one of these changed, or the page's visibility, the connection or the watched screen. */
  readonly follow = (sharers: readonly string[], disabled: boolean): void => {
    this.#sharers = sharers
    this.#disabled = disabled
    for (const nick of this.#attempted) if (!sharers.includes(nick)) this.#attempted.delete(nick)
    this.#noteLostScreen()
    if (this.#automatic && (disabled || !isPageVisible())) {
      this.#attempted.delete(this.#automatic)
      this.#endAutomatic()
    } else this.#watchFirst()
  }

  /** Who shows a screen ends it for whoever is away for long: it is asked for again with the next server connection. */
  #noteLostScreen(): void {
    const { watchingNick } = cabinScreenState()
    const isLost = !watchingNick && useSession.getState().conn !== 'online'
    if (this.#seen && isLost) this.#attempted.delete(this.#seen)
    this.#seen = watchingNick
  }

  readonly request = async (nick: string, expand = false, automatic = false): Promise<void> => {
    if (!this.#isCurrent() || !this.#sharers.includes(nick)) return
    const isWanted = this.#begin()
    const mine = this.#generation
    this.#pending = nick
    this.#attempted.add(nick)
    this.#automatic = automatic ? nick : null
    this.#set({ expanded: expand, silent: !expand, failed: null })
    try {
      const manager = await this.#load()
      if (!isWanted() || !this.#sharers.includes(nick)) return
      if (automatic && !isPageVisible()) {
        this.#attempted.delete(nick)
        return
      }
      this.#manager = manager
      await manager.watch(nick)
    } catch {
      if (!isWanted()) return
      // A lost server connection says nothing of the screen: he is asked again with the next one.
      if (useSession.getState().conn === 'online') this.#set({ failed: nick })
      else this.#attempted.delete(nick)
    } finally {
      if (mine === this.#generation) this.#pending = null
    }
  }

  /** Nobody is watched by himself until somebody shows anew. */
  readonly close = async (): Promise<void> => {
    for (const nick of this.#sharers) this.#attempted.add(nick)
    this.#pending = this.#automatic = this.#seen = null
    const isWanted = this.#begin()
    this.#set(START)
    try {
      const manager = await this.#load()
      if (isWanted()) await manager.stopWatch()
    } catch {
      // the other side finds out by itself
    }
  }

  readonly setSilent = (silent: boolean): void => {
    if (!silent) this.#automatic = null
    this.#set({ silent })
  }
  /** The user made it his own: it goes on when the page is hidden. */
  readonly retain = (): void => {
    this.#automatic = null
  }
  readonly expand = (): void => {
    this.#automatic = null
    this.#set({ expanded: true, silent: false })
  }
  readonly collapse = (): void => this.#set({ expanded: false })

  #begin(): () => boolean {
    const mine = ++this.#generation
    return () => mine === this.#generation && this.#isCurrent()
  }

  #isCurrent(): boolean {
    return this.#live && this.#room !== '' && this.#account !== '' && isOpenCabin(this.#account, this.#room)
  }

  #watchFirst(): void {
    const { room, stream, watchingNick, connectingNick } = cabinScreenState()
    const isWatching = room === this.#room && Boolean(stream ?? watchingNick ?? connectingNick)
    const isReady = isPageVisible() && useSession.getState().conn === 'online' && !this.#disabled
    if (!this.#isCurrent() || !isReady || isWatching || this.#pending) return
    const next = this.#sharers.find((nick) => !this.#attempted.has(nick))
    if (next) void this.request(next, false, true)
  }

  #endAutomatic(): void {
    const nick = this.#automatic
    this.#generation++
    this.#pending = this.#automatic = null
    if (!nick || !isOpenCabin(this.#account, this.#room)) return
    const { room, watchingNick, connectingNick } = cabinScreenState()
    if (room === this.#room && (watchingNick === nick || connectingNick === nick))
      void this.#manager?.stopWatch().catch(() => {})
  }

  #set(change: Partial<WatchView>): void {
    this.#view = { ...this.#view, ...change }
    this.#listeners.tell()
  }
}
