import { classifyIceUrl, type IceServerKind, type IceTransport } from '@/calls/ice/iceUrl'
import { wholeUpTo } from '@/calls/ice/checkedValues'
import { recordOf } from '@/core/json'

/** How often one kind of server answered with one error. */
export interface CandidateIssue {
  server: IceServerKind
  transport: IceTransport
  code: number
  count: number
}

const CANDIDATE_ISSUE_LIMIT = 12
const CANDIDATE_ISSUE_COUNT_CAP = 1000
const HIGHEST_CODE = 799

const SERVERS: readonly unknown[] = ['stun', 'turn']
const TRANSPORTS: readonly unknown[] = ['udp', 'tcp', 'tls', 'unknown']

function checkedIssue(value: unknown): CandidateIssue | null {
  const { server, transport, code, count } = recordOf(value)
  const known = SERVERS.includes(server) && TRANSPORTS.includes(transport) && wholeUpTo(HIGHEST_CODE, code)
  if (!known || !wholeUpTo(CANDIDATE_ISSUE_COUNT_CAP, count) || count === 0) return null
  return { server, transport, code, count } as CandidateIssue
}

/** Adds a tally to those that are there, or to their end. */
function withIssue(issues: readonly CandidateIssue[], issue: CandidateIssue): CandidateIssue[] {
  const same = ({ server, transport, code }: CandidateIssue) =>
    server === issue.server && transport === issue.transport && code === issue.code
  if (!issues.some(same)) return [...issues, issue].slice(0, CANDIDATE_ISSUE_LIMIT)
  const added = (count: number) => Math.min(count + issue.count, CANDIDATE_ISSUE_COUNT_CAP)
  return issues.map((old) => (same(old) ? { ...old, count: added(old.count) } : old))
}

/** Passes what a stored report or a peer holds; null for what is no list. */
export const summarizeCandidateIssues = (value: unknown): CandidateIssue[] | null =>
  Array.isArray(value)
    ? value
        .slice(0, CANDIDATE_ISSUE_LIMIT)
        .flatMap((item) => checkedIssue(item) ?? [])
        .reduce<CandidateIssue[]>(withIssue, [])
    : null

/** Counts one error of a connection. */
export function noteCandidateIssue(
  current: readonly CandidateIssue[] | null | undefined,
  { url, errorCode: code }: { url: string | null; errorCode: number },
): CandidateIssue[] {
  const issues = summarizeCandidateIssues(current) ?? []
  const found = classifyIceUrl(url)
  return found && wholeUpTo(HIGHEST_CODE, code) ? withIssue(issues, { ...found, code, count: 1 }) : issues
}
