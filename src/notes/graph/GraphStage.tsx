/*
 * Draws the note map in two layers: an SVG with mist, blobs, dots and lines, and real buttons over
 * it for areas and notes. The SVG is stretched to its box without keeping proportions, so the
 * percentages that place the buttons hit the same points as the drawing's coordinates. Positions
 * come ready in `view`, and zoom and selection belong to the caller. Presses and pinches are only
 * reported through the callbacks.
 */
import { type CSSProperties, type TouchEvent, useId, useRef } from 'react'
import { Icon } from '@/look/icons/Icon'
import {
  areaBlobPath,
  GOLDEN_ANGLE,
  GRAPH_PARTICLES_MAX,
  GRAPH_STAGE_HEIGHT,
  GRAPH_STAGE_WIDTH,
  type PlacedArea,
  TINTS,
} from '@/notes/graph/graphLayout'
import type { GraphModel } from '@/notes/graph/graphModel'
import { bundlesOf, type GraphView, type PlacedNode } from '@/notes/graph/graphView'

interface StageProps {
  model: GraphModel
  view: GraphView
  selected: string
  /**
   * A factor of the frame's width: 1 fills the frame, 2 is twice as wide and scrolls.
   */
  zoom: number
  /**
   * Gets the raw factor of a pinch, so the receiver has to round it and keep it in range.
   */
  onZoom: (zoom: number) => void
  onOpenArea: (id: string) => void
  onSelect: (id: string) => void
}

/** More names than these lie over each other on a phone, where the map is then wider than the screen. */
const MOST_SIDE_BY_SIDE = 4

const tintClass = (tint: number) => `notes-tint-${tint}`

/** A map that is wider than its frame opens with the middle in view. */
function showMiddle(frame: HTMLElement | null): void {
  // A map 900 wide in a frame of 400 scrolls to 250. React calls a ref function again when its
  // identity changes; this one is defined outside the component, so later renders don't undo the
  // reader's scrolling. It gets null on unmount.
  if (frame) frame.scrollLeft = (frame.scrollWidth - frame.clientWidth) / 2
}

/** Where a button stands over the drawing. */
const placeAt = (x: number, y: number): CSSProperties => ({
  left: `${(x / GRAPH_STAGE_WIDTH) * 100}%`,
  top: `${(y / GRAPH_STAGE_HEIGHT) * 100}%`,
})

/**
 * `bend` is the control point of a quadratic curve: the line leans towards it but doesn't reach it
 * unless the points lie in a row.
 */
const curve = (from: { x: number; y: number }, to: { x: number; y: number }, bend: { x: number; y: number }) =>
  `M${from.x} ${from.y}Q${bend.x} ${bend.y} ${to.x} ${to.y}`

function AreaDrawing({ place, mist }: { place: PlacedArea; mist: string }) {
  const { area, x, y, radius, tint } = place
  // Large areas show only their first notes as dots; the number on the area's button still counts
  // them all.
  const particles = area.nodes.slice(0, GRAPH_PARTICLES_MAX)
  return (
    <g className={tintClass(tint)}>
      <ellipse className="notes-mist" cx={x} cy={y} rx={radius * 1.3} ry={radius} fill={`url(#${mist}-${tint})`} />
      <path className="notes-blob" d={areaBlobPath(place)} />
      {particles.map(({ id, links }, index) => {
        // Turning by the golden angle each time keeps the dots from lining up in spokes.
        const angle = index * GOLDEN_ANGLE
        // The square root gives each dot about the same space, where a plain fraction would crowd
        // the middle. With 4 dots and a radius of 100 the first lies about 27 from the centre and
        // the last about 71.
        const distance = Math.sqrt((index + 0.5) / particles.length) * radius * 0.76
        // The factor 0.51 flattens the spiral, and the shift of 0.13 radii moves it down, which
        // leaves the upper part of the blob to the area's button. Notes with links get the larger
        // dot.
        return (
          <circle
            key={id}
            cx={x + Math.cos(angle) * distance}
            cy={y + Math.sin(angle) * distance * 0.51 + radius * 0.13}
            r={links.length > 0 ? 3.5 : 2.4}
          />
        )
      })}
    </g>
  )
}

/**
 * Draws links only between the notes that are placed in this view. Two notes that link to each
 * other get two paths along the same arc, each with its own key.
 */
function Edges({ nodes, selected }: { nodes: readonly PlacedNode[]; selected: string }) {
  const places = new Map(nodes.map((place) => [place.node.id, place]))
  return nodes.flatMap((from) =>
    from.node.links.flatMap((id) => {
      const to = places.get(id)
      // The target may not be placed in this view, and a note that links to itself has no line to
      // draw.
      if (!to || to === from) return []
      // The arc rises with the horizontal distance: 120 apart lifts the control point by 20, and
      // from 264 on it stays at 44. Smaller `y` is higher up, hence the subtraction.
      const rise = Math.min(44, Math.abs(from.x - to.x) / 6)
      const bend = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 - rise }
      const strong = from.node.id === selected || id === selected
      return (
        <path
          key={`${from.node.id} ${id}`}
          className={strong ? 'notes-edge notes-edge-strong' : 'notes-edge'}
          d={curve(from, to, bend)}
        />
      )
    }),
  )
}

/**
 * The distance between the first two fingers in pixels, or 0 when fewer than two touch.
 */
function apart({ touches }: TouchEvent): number {
  const [one, other] = [touches[0], touches[1]]
  return one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) : 0
}

/** Two fingers enlarge the map, and not the page. */
function usePinch(zoom: number, onZoom: (zoom: number) => void) {
  // A ref, because the start of a gesture must outlive the renders that each zoom change causes,
  // without causing one itself.
  const start = useRef({ apart: 0, zoom })
  return {
    // This fires again when the second finger lands, so the distance and the zoom are taken anew
    // at the moment the pinch really begins. One finger alone stores 0, and moves are then
    // ignored.
    onTouchStart: (event: TouchEvent) => void (start.current = { apart: apart(event), zoom }),
    onTouchMove(event: TouchEvent) {
      const now = apart(event)
      // Measured from the start of the gesture and not from the last move, so steps don't
      // multiply. From 100 to 150 pixels at zoom 1 asks for 1.5.
      if (now && start.current.apart) onZoom((start.current.zoom * now) / start.current.apart)
    },
  }
}

/** The map: areas with their notes as dots, or the notes themselves with their links. */
export function GraphStage({ model, view, selected, zoom, onZoom, onOpenArea, onSelect }: StageProps) {
  // Gradient ids are shared by the whole page, so each map needs a prefix of its own.
  const mist = useId()
  const { placedAreas, placedNodes, field } = view
  // Without a field of areas the map always gets the wide class; with one, only from five areas
  // on.
  const wide = !field || placedAreas.length > MOST_SIDE_BY_SIDE
  return (
    <div
      ref={showMiddle}
      className="notes-stage-box"
      tabIndex={0}
      role="group"
      aria-label="Карта заметок"
      {...usePinch(zoom, onZoom)}
    >
      <div className={`notes-stage${wide ? ' notes-stage-wide' : ''}`} style={{ width: `${zoom * 100}%` }}>
        <svg viewBox={`0 0 ${GRAPH_STAGE_WIDTH} ${GRAPH_STAGE_HEIGHT}`} preserveAspectRatio="none" aria-hidden>
          <defs>
            {Array.from({ length: TINTS }, (_, tint) => (
              <radialGradient key={tint} id={`${mist}-${tint}`} className={tintClass(tint)}>
                <stop offset="0" stopOpacity="0.24" />
                <stop offset="0.68" stopOpacity="0.1" />
                <stop offset="1" stopOpacity="0" />
              </radialGradient>
            ))}
          </defs>
          {!field && <ellipse className="notes-mist" cx="480" cy="300" rx="390" ry="246" fill={`url(#${mist}-0)`} />}
          {placedAreas.map((place) => (
            <AreaDrawing key={`${place.area.id} ${place.area.title}`} place={place} mist={mist} />
          ))}
          {bundlesOf(model, placedAreas).map(({ from, to, count }) => (
            <path
              key={`${from.area.id} ${to.area.id}`}
              className="notes-bundle"
              strokeWidth={Math.min(6, 1 + Math.log2(count))}
              d={curve(from, to, { x: 480, y: 250 })}
            />
          ))}
          <Edges nodes={placedNodes} selected={selected} />
        </svg>
        {placedAreas.map(({ area, x, y, radius, tint }) => (
          <button
            key={`${area.id} ${area.title}`}
            type="button"
            className={`notes-area ${tintClass(tint)}`}
            style={placeAt(x, y - radius * 0.51)}
            title={area.folder ?? area.title}
            onClick={() => onOpenArea(area.id)}
          >
            {area.folder !== undefined && <Icon name="archive" size={14} />}
            <span className="ui-cut">{area.title}</span>
            <small>{area.nodes.length}</small>
          </button>
        ))}
        {placedNodes.map(({ node, x, y, tint }) => (
          <button
            key={node.id}
            type="button"
            className={`notes-node ${tintClass(tint)}`}
            style={placeAt(x, y)}
            title={node.title}
            aria-label={node.title}
            aria-pressed={node.id === selected}
            onClick={() => onSelect(node.id)}
          >
            <span className="notes-dot" />
            <span className="ui-cut">{node.title}</span>
          </button>
        ))}
      </div>
    </div>
  )
}
