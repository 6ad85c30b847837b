import { openProposal } from '@/domvara/ports'
import { LineForm } from '@/domvara/screen/LineForm'
import { useView, useViewField } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { LinkProposal } from '@/domvara/state/records'
import { proposeLink, sortProposalsByVotes, voteForProposal } from '@/domvara/talk/proposals'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'

const PROPOSAL_KIND_LABELS: Readonly<Record<LinkProposal['kind'], string>> = {
  music: 'Трек',
  video: 'Видео',
  stream: 'Трансляция',
}

function Proposal({ proposal, voters }: { proposal: LinkProposal; voters: readonly string[] }) {
  const { report } = useView()
  const selfId = useShuttle((state) => state.selfId)
  const { id, url, itemId, fromName } = proposal
  const kind = PROPOSAL_KIND_LABELS[proposal.kind]
  const isMine = voters.includes(selfId)
  return (
    <li>
      <Button
        small
        aria-pressed={isMine}
        className="household-vote"
        aria-label={`${isMine ? 'Убрать голос' : 'Голос за'}: ${kind} от ${fromName}`}
        onClick={() => report(voteForProposal(id, !isMine))}
      >
        +{voters.length}
      </Button>
      <div className="household-grow">
        <span>
          <strong>{kind}</strong>
          {itemId && ` · ${itemId}`}
        </span>
        <small>от {fromName}</small>
      </div>
      <Button small onClick={() => report(openProposal(url))}>
        Открыть
      </Button>
    </li>
  )
}

/** Links that people would like to share, the most wanted first. */
export function ProposalsCard() {
  const { report } = useView()
  const [link, setLink] = useViewField('link')
  const { proposals, votes } = useShuttle((state) => ({ proposals: state.proposals, votes: state.votes }))
  return (
    <Card title="Предложить по ссылке">
      <LineForm
        label="Ссылка «Поделиться»"
        hideLabel
        placeholder="Ссылка «Поделиться»"
        value={link}
        onChange={setLink}
        submit="Предложить"
        onSubmit={() => report(proposeLink(link), undefined, () => setLink(''))}
      />
      {proposals.length === 0 ? (
        <p className="ui-hint">
          Предложения видят все в каюте. Открываются во внешнем приложении; «+» – голос за, наверху самые желанные.
        </p>
      ) : (
        <ul className="household-queue">
          {sortProposalsByVotes(proposals, votes).map((proposal) => (
            <Proposal key={proposal.id} proposal={proposal} voters={votes.get(proposal.id) ?? []} />
          ))}
        </ul>
      )}
    </Card>
  )
}
