import {
  GOLDEN_ANGLE,
  GRAPH_STAGE_HEIGHT,
  GRAPH_STAGE_WIDTH,
  layoutGraphAreas,
  type PlacedArea,
  TINTS,
} from '@/notes/graph/graphLayout'
import { type GraphArea, type GraphModel, graphNeighbourhood, type GraphNode } from '@/notes/graph/graphModel'

const AREAS_PER_PAGE = 12
export const NODES_PER_PAGE = 12

/** What the user looks at. */
export interface GraphState {
  scope: 'all' | 'near'
  centre: string
  depth: 1 | 2
  /** The open area. */
  area?: string
  areaPage: number
  notePage: number
}

export interface PlacedNode {
  node: GraphNode
  x: number
  y: number
  tint: number
}

interface Page<T> {
  items: readonly T[]
  at: number
  pages: number
  total: number
}

export interface GraphView {
  current?: GraphArea
  topAreas: readonly GraphArea[]
  childAreas: readonly GraphArea[]
  /** Nothing is chosen yet: all areas show. */
  overview: boolean
  /** Areas to draw; none where notes are drawn. */
  field?: Page<GraphArea>
  placedAreas: readonly PlacedArea[]
  listed: Page<GraphNode>
  placedNodes: readonly PlacedNode[]
  centre?: GraphNode
}

function pageOf<T>(all: readonly T[], wanted: number, size: number): Page<T> {
  const pages = Math.max(1, Math.ceil(all.length / size))
  const at = Math.min(Math.max(0, wanted), pages - 1)
  return { items: all.slice(at * size, (at + 1) * size), at, pages, total: all.length }
}

const OWN = 'own:'

/** The notes that lie in a folder itself, without those of the folders below it. */
const ownAreaOf = (folder: GraphArea): GraphArea => ({
  id: OWN + folder.id,
  folder: folder.folder,
  parentId: folder.id,
  title: 'В этой папке',
  nodes: folder.nodes.filter(({ area }) => area === folder.id),
})

export function findArea({ areas }: GraphModel, id = ''): GraphArea | undefined {
  const isOwn = id.startsWith(OWN)
  const area = areas.find((candidate) => candidate.id === (isOwn ? id.slice(OWN.length) : id))
  return area && isOwn ? ownAreaOf(area) : area
}

function fieldOf(current: GraphArea, children: readonly GraphArea[]): readonly GraphArea[] {
  const own = ownAreaOf(current)
  return children.length === 0 || own.nodes.length === 0 ? children : [...children, own]
}

export function graphView(model: GraphModel, state: GraphState, active: string): GraphView {
  const centre = model.nodes.get(state.centre) ?? model.nodes.get(active)
  const topAreas = model.areas.filter(({ parentId }) => !parentId)
  const current = state.scope === 'all' ? findArea(model, state.area) : undefined
  const childAreas = current ? model.areas.filter(({ parentId }) => parentId === current.id) : []
  const overview = state.scope === 'all' && !current
  const isField = overview || childAreas.length > 0
  const fieldAreas = overview ? topAreas : current ? fieldOf(current, childAreas) : []
  const field = isField ? pageOf(fieldAreas, state.areaPage, AREAS_PER_PAGE) : undefined

  const near = centre && !current ? graphNeighbourhood(model, centre.id, state.depth) : new Map<string, number>()
  const nearNodes = [...near.keys()].filter((id) => id !== centre?.id).map((id) => model.nodes.get(id)!)
  const listed = pageOf(current ? current.nodes : nearNodes, state.notePage, NODES_PER_PAGE)

  const tintOf = ({ rootArea }: GraphNode) =>
    Math.max(
      0,
      topAreas.findIndex(({ id }) => id === rootArea),
    ) % TINTS
  const placedNodes: PlacedNode[] = []
  if (!isField) {
    const middle = { x: GRAPH_STAGE_WIDTH / 2, y: GRAPH_STAGE_HEIGHT / 2 }
    if (state.scope === 'near' && centre) placedNodes.push({ node: centre, ...middle, tint: 0 })
    for (const [index, node] of listed.items.entries()) {
      const angle = index * GOLDEN_ANGLE - Math.PI / 2
      const distance = state.scope === 'all' ? 95 + Math.sqrt(index + 1) * 51 : near.get(node.id) === 1 ? 180 : 330
      const x = middle.x + Math.cos(angle) * distance
      placedNodes.push({ node, x, y: middle.y + Math.sin(angle) * distance * 0.62, tint: tintOf(node) })
    }
  }
  const placedAreas = field ? layoutGraphAreas(field.items) : []
  return { current, topAreas, childAreas, overview, field, placedAreas, listed, placedNodes, centre }
}

/** The way down to an area, itself last. */
export function ancestorsOf(areas: readonly GraphArea[], area: GraphArea): GraphArea[] {
  const parent = areas.find(({ id }) => id === area.parentId)
  return [...(parent ? ancestorsOf(areas, parent) : []), area]
}

/** How many links lead from area to area. */
export function bundlesOf(model: GraphModel, placed: readonly PlacedArea[]) {
  const places = new Map<string, PlacedArea>()
  for (const place of placed) for (const { id } of place.area.nodes) places.set(id, place)
  const bundles = new Map<string, { from: PlacedArea; to: PlacedArea; count: number }>()
  for (const { id, links } of model.nodes.values()) {
    const from = places.get(id)
    if (!from) continue
    for (const target of links) {
      const to = places.get(target)
      if (!to || to === from) continue
      const key = JSON.stringify([from.area.id, to.area.id].toSorted())
      const bundle = bundles.get(key)
      if (bundle) bundle.count++
      else bundles.set(key, { from, to, count: 1 })
    }
  }
  return [...bundles.values()]
}
