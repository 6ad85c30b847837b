import { russianOrder } from '@/core/russianOrder'
import { listFolders, parentFolder } from '@/notes/folders/folderList'
import type { Note } from '@/notes/store/vaultFormat'
import { buildLinkGraph, type LinkGraphEntry } from '@/notes/text/noteContext'
import { factsOf } from '@/notes/text/noteFacts'
import { tagCounts } from '@/notes/text/noteSearch'

export interface GraphNode extends LinkGraphEntry {
  /** The id of its area, and of the one at the top above it. */
  area: string
  rootArea: string
}

/** Notes that belong together: a folder, a tag, or notes that link to each other. */
export interface GraphArea {
  id: string
  title: string
  folder?: string
  parentId?: string
  nodes: readonly GraphNode[]
}

export interface GraphModel {
  nodes: ReadonlyMap<string, GraphNode>
  areas: readonly GraphArea[]
  /** The notes linked in either direction. */
  neighbors: ReadonlyMap<string, ReadonlySet<string>>
}

type Neighbors = ReadonlyMap<string, ReadonlySet<string>>

const compareRu = (a: string, b: string): number => russianOrder.compare(a, b)
const folderAreaId = (path: string) => `folder:${path}`
const UNLINKED = 'unlinked'

function neighborsOf(entries: readonly LinkGraphEntry[]): Neighbors {
  const neighbors = new Map(entries.map(({ id }) => [id, new Set<string>()]))
  for (const { id, links } of entries)
    for (const other of links)
      if (other !== id) {
        neighbors.get(id)!.add(other)
        neighbors.get(other)!.add(id)
      }
  return neighbors
}

/** For notes without a folder: the area of each, as their tags and then their neighbours have it. */
function tagAreas(notes: readonly Note[], neighbors: Neighbors): Map<string, string> {
  const loose = notes.filter(({ folder }) => !folder)
  const counts = new Map(tagCounts(loose).map(({ tag, count }) => [tag, count]))
  const tagged = new Map<string, string>()
  for (const note of loose) {
    const [first] = factsOf(note).tags.toSorted((a, b) => counts.get(b)! - counts.get(a)! || compareRu(a, b))
    if (first !== undefined) tagged.set(note.id, `tag:${first}`)
  }
  const areas = new Map(tagged)
  for (const { id } of loose) {
    if (tagged.has(id)) continue
    const votes = new Map<string, number>()
    for (const neighbor of neighbors.get(id)!) {
      const area = tagged.get(neighbor)
      if (area) votes.set(area, (votes.get(area) ?? 0) + 1)
    }
    const [winner] = [...votes].toSorted((a, b) => b[1] - a[1] || compareRu(a[0], b[0]))
    if (winner) areas.set(id, winner[0])
  }
  return areas
}

/** Groups what is left by links among it. The first of a group names it. */
function clusters(left: readonly GraphNode[], neighbors: Neighbors, order: (a: GraphNode, b: GraphNode) => number) {
  const remaining = new Map(left.map((node) => [node.id, node]))
  const groups: { id: string; title: string; members: GraphNode[] }[] = []
  for (const start of left) {
    if (!remaining.delete(start.id)) continue
    const members = [start]
    for (const member of members)
      for (const id of neighbors.get(member.id)!) {
        const next = remaining.get(id)
        if (next && remaining.delete(id)) members.push(next)
      }
    const leader = members.toSorted(order)[0]!
    const isAlone = members.length === 1 && neighbors.get(leader.id)!.size === 0
    groups.push(
      isAlone
        ? { id: UNLINKED, title: 'Без связей', members }
        : { id: `cluster:${leader.id}`, title: leader.title, members },
    )
  }
  return groups
}

export function buildZozazudGraph(notes: readonly Note[]): GraphModel {
  const entries = buildLinkGraph(notes)
  const neighbors = neighborsOf(entries)
  const byLinks = (a: GraphNode, b: GraphNode) =>
    neighbors.get(b.id)!.size - neighbors.get(a.id)!.size || compareRu(a.title, b.title) || compareRu(a.id, b.id)

  const placed = tagAreas(notes, neighbors)
  const titles = new Map<string, string>()
  const nodes = entries.map((entry, index): GraphNode => {
    const { folder } = notes[index]!
    if (folder) return { ...entry, area: folderAreaId(folder), rootArea: folderAreaId(folder.split('/', 1)[0]!) }
    const area = placed.get(entry.id) ?? ''
    return { ...entry, area, rootArea: area }
  })
  for (const area of placed.values()) titles.set(area, `#${area.slice('tag:'.length)}`)
  for (const { id, title, members } of clusters(
    nodes.filter(({ area }) => !area),
    neighbors,
    byLinks,
  )) {
    titles.set(id, title)
    for (const member of members) member.area = member.rootArea = id
  }

  // All nodes are sorted once, and fill their areas in that order.
  const members = new Map<string, GraphNode[]>()
  const join = (area: string, node: GraphNode) => {
    const list = members.get(area)
    if (list) list.push(node)
    else members.set(area, [node])
  }
  const folders = new Map(notes.map(({ id, folder }) => [id, folder]))
  for (const node of nodes.toSorted(byLinks)) {
    const folder = folders.get(node.id)
    if (!folder) join(node.area, node)
    for (let path = folder ?? ''; path; path = parentFolder(path)) join(folderAreaId(path), node)
  }

  const areas: GraphArea[] = listFolders(notes).map(({ path, title, parent }) => ({
    id: folderAreaId(path),
    title,
    folder: path,
    ...(parent && { parentId: folderAreaId(parent) }),
    nodes: members.get(folderAreaId(path))!,
  }))
  for (const [id, title] of titles) areas.push({ id, title, nodes: members.get(id) ?? [] })
  areas.sort(
    (a, b) =>
      Number(a.id === UNLINKED) - Number(b.id === UNLINKED) ||
      b.nodes.length - a.nodes.length ||
      compareRu(a.title, b.title) ||
      compareRu(a.id, b.id),
  )
  return { nodes: new Map(nodes.map((node) => [node.id, node])), areas, neighbors }
}

/** How many links each note around the centre is away, the nearest first. */
export function graphNeighbourhood({ neighbors }: GraphModel, centre: string, depth: number): Map<string, number> {
  const distances = new Map<string, number>()
  if (!neighbors.has(centre)) return distances
  distances.set(centre, 0)
  for (const [id, distance] of distances) {
    if (distance >= depth) continue
    for (const next of [...neighbors.get(id)!].toSorted(compareRu))
      if (!distances.has(next)) distances.set(next, distance + 1)
  }
  return distances
}
