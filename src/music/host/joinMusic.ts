import { clockPings, type ClockPings } from '@/music/clock/clockPings'
import {
  followHandovers,
  hearHandoverAnswer,
  hearHandoverRequest,
  type PrivateWay,
} from '@/music/host/handoverRequests'
import {
  askForState,
  hearClaim,
  hearHandover,
  hearStateRequest,
  hearTheirState,
  loseLine,
  regainLine,
  watchHost,
} from '@/music/host/hostProtocol'
import { dropSongs, followSongs, hearCommand, hearWish, passOn } from '@/music/host/memberCommands'
import { isHost, type MusicParty, type MusicWorld, newParty } from '@/music/host/musicParty'
import type { MusicMessage } from '@/music/wire/musicMessage'

/** How a message came. */
export interface Arrival {
  /** By the time of this music, before it was opened. */
  at: number
  /** None for one to the whole room. */
  private?: PrivateWay
}

export interface JoinedMusic {
  readonly party: MusicParty
  /** From somebody else's nick. */
  hear: (from: string, message: MusicMessage, arrival: Arrival) => void
  /** Once a second. */
  tick: () => void
  /** The room's people, their keys or the own place there may have changed. */
  followPeople: () => void
  lineLost: () => void
  lineBack: () => Promise<void>
  end: () => void
}

/** Takes part in the music of a room, from now on until `end`. */
export function joinMusic(world: MusicWorld): JoinedMusic {
  const party = newParty({
    ...world,
    changed() {
      if (party.hasEnded) return
      pings.follow()
      followSongs(party)
      world.changed()
    },
  })
  const pings: ClockPings = clockPings(party)

  const hear = (from: string, message: MusicMessage, arrival: Arrival) => {
    switch (message.kind) {
      case 'state':
        return passOn(party, hearTheirState(party, from, message.state))
      case 'state-req':
        return hearStateRequest(party, from)
      case 'wish':
        return hearWish(party, from, message.wish)
      case 'cmd':
        return hearCommand(party, from, message.cmd)
      case 'claim':
        return hearClaim(party, from, message.rev)
      case 'handover':
        return hearHandover(party, from, message.to, message.rev)
      case 'handover-request':
        return arrival.private && hearHandoverRequest(party, from, message.id, arrival.private)
      case 'handover-answer':
        return arrival.private && hearHandoverAnswer(party, from, message, arrival.private)
      case 'ping':
        return isHost(party) && pings.answer(from, message.id, message.t1, arrival.at)
      case 'pong':
        return pings.hear(message, arrival.at)
    }
  }

  return {
    party,
    hear(from, message, arrival) {
      if (!party.hasEnded) hear(from, message, arrival)
    },
    tick() {
      watchHost(party)
      followHandovers(party)
      followSongs(party)
      pings.follow()
    },
    followPeople() {
      followHandovers(party)
      void askForState(party)
    },
    lineLost() {
      loseLine(party)
      pings.stop()
    },
    async lineBack() {
      if (party.hasEnded) return
      const back = regainLine(party)
      pings.startAnew()
      await back
    },
    end() {
      party.hasEnded = true
      pings.stop()
      dropSongs(party, new Error('Каюта или аккаунт сменились – действие отменено'))
    },
  }
}
