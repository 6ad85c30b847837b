/*
 * Lets people in a channel propose links and vote on them. A pasted text becomes a proposal only
 * if the link parser knows it; it is then put at the head of the local list and handed to the
 * port. Votes are kept apart, by proposal id, and come together with the proposals only when
 * sorting.
 */
import { sendProposal } from '@/domvara/ports'
import type { LinkProposal, ShuttleState } from '@/domvara/state/records'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NOT_ACTIVE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'
import { parseShareLink } from '@/domvara/talk/shareLinks'

const MAX_PROPOSALS = 10
const MOST_VOTED = 50

type Votes = ShuttleState['votes']

export function proposeLink(text: string): ShuttleResult {
  const { channelId, displayName, proposals } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  const link = parseShareLink(text)
  if (!link) return refused('Это не ссылка «Поделиться» из поддерживаемого сервиса.')
  // The mark "(вы)" is for this window's list; the port below gets the plain name.
  const proposal = { ...link, id: newShuttleId(), fromName: `${displayName} (вы)`, at: Date.now() }
  setShuttleState({ proposals: [proposal, ...proposals].slice(0, MAX_PROPOSALS) })
  sendProposal(link.url, displayName)
  return DONE
}

/**
 * Never changes the map it is given: the answer is that same map when nothing changes, otherwise a
 * new one.
 */
export function toggleVote(votes: Votes, proposalId: string, voter: string, on: boolean): Votes {
  const before = votes.get(proposalId) ?? []
  // A second "yes" of one voter, or a "no" of somebody who never voted, ends here, so each voter
  // counts once.
  if (before.includes(voter) === on) return votes
  const voters = on ? [...before, voter] : before.filter((other) => other !== voter)
  const next = new Map(votes)
  // A proposal without voters loses its entry, so it takes up no place among the 50.
  if (voters.length > 0) next.set(proposalId, voters)
  else next.delete(proposalId)
  // A map keeps the order of first insertion, and a further vote doesn't move an entry. With 51
  // entries the one voted on earliest is dropped.
  return new Map([...next].slice(-MOST_VOTED))
}

export function voteForProposal(id: string, on: boolean): ShuttleResult {
  const { channelId, votes, selfId } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  setShuttleState({ votes: toggleVote(votes, id, selfId, on) })
  return DONE
}

/** What most people want is first, then what is new. */
export function sortProposalsByVotes(proposals: readonly LinkProposal[], votes: Votes): LinkProposal[] {
  const count = ({ id }: LinkProposal) => votes.get(id)?.length ?? 0
  // With votes of 1, 3 and 3 the two threes come first, the newer of them at the top.
  return proposals.toSorted((a, b) => count(b) - count(a) || b.at - a.at)
}
