/*
 * Runs the whole graph screen: it turns the notes into a model, cuts from it the view that fits
 * the current state, and shows this as a map, chips, lists and a panel for the chosen note. The
 * model depends only on the notes, the view also on scope, area, centre, depth and pages. Presses
 * change the state through a few helpers, and the next render derives everything else from it.
 * Selection, connection limit and zoom are kept apart from that state, so changing them doesn't
 * compute the view anew.
 */
import { useMemo, useState } from 'react'
import { countOf, wordFor } from '@/core/countOf'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { connectionsOf, type LinkExcerpt } from '@/notes/graph/graphConnections'
import { GRAPH_PARTICLES_MAX, TINTS } from '@/notes/graph/graphLayout'
import { buildZozazudGraph, type GraphArea } from '@/notes/graph/graphModel'
import { GraphStage } from '@/notes/graph/GraphStage'
import {
  ancestorsOf,
  findArea,
  type GraphState,
  type GraphView,
  graphView,
  NODES_PER_PAGE,
} from '@/notes/graph/graphView'
import { SelectedNote } from '@/notes/graph/SelectedNote'
import type { Note } from '@/notes/store/vaultFormat'
import { buildTitleIndex } from '@/notes/text/titleIndex'
import './graph.css'

interface GraphProps {
  notes: readonly Note[]
  /** The note that is open beside the graph; may be empty. */
  active: string
  onOpen: (id: string, selection?: LinkExcerpt) => void
}

/**
 * Both the first number of connections shown and the step by which the list grows.
 */
const FIRST_CONNECTIONS = 8
const NOTES = ['заметка', 'заметки', 'заметок'] as const
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

/** "1–12 из 40" and the way to the others. */
function Pages({ view, onPage }: { view: GraphView; onPage: (page: number) => void }) {
  const { at, pages, items, total } = view.listed
  // The overview lists no single notes, and a single page needs no buttons.
  if (view.overview || pages < 2) return null
  // `at` counts from 0. With 40 notes in pages of 12, the last page has `at` 3 and 4 items, which
  // gives 37–40.
  const first = at * NODES_PER_PAGE + 1
  return (
    <div className="notes-pages" data-each-press>
      <Button small disabled={at === 0} onClick={() => onPage(at - 1)}>
        Назад
      </Button>
      <span>
        {first}–{first + items.length - 1} из {total}
      </span>
      <Button small disabled={at === pages - 1} onClick={() => onPage(at + 1)}>
        Ещё заметки
      </Button>
    </div>
  )
}

/**
 * The tint follows the position in the list given here and starts over after `TINTS` areas.
 */
function AreaButtons(props: { label: string; areas: readonly GraphArea[]; onOpen: (id: string) => void }) {
  const { label, areas, onOpen } = props
  return (
    <div className="ui-buttons notes-chips" role="group" aria-label={label}>
      {areas.map(({ id, title, nodes }, index) => (
        <Chip key={id} className={`notes-tint-${index % TINTS}`} onClick={() => onOpen(id)}>
          <span className="notes-dot" /> {title} <small>{nodes.length}</small>
        </Chip>
      ))}
    </div>
  )
}

export function ZozazudGraph({ notes, active, onOpen }: GraphProps) {
  // `active` only sets the first centre. When another note is opened later, this state stays as it
  // is, and the change reaches the view through the third argument of `graphView`.
  const [state, setState] = useState<GraphState>({ scope: 'all', centre: active, depth: 1, areaPage: 0, notePage: 0 })
  // Also taken from `active` just once; after that it follows presses on the graph. An empty
  // string means that nothing is chosen.
  const [selected, setSelected] = useState(active)
  const [limit, setLimit] = useState(FIRST_CONNECTIONS)
  // Runs from 1 to 2 in quarters. The buttons step by 0.25 and a pinch is rounded to the same
  // grid, so 1.37 becomes 1.25. Quarters are exact in binary, which lets the buttons compare with
  // the limits directly.
  const [zoom, setZoom] = useState(1)

  // Kept until `notes` is another array, so choosing, zooming and paging don't build the model
  // again. The notes must be replaced and not changed in place, or the graph would stay old.
  const model = useMemo(() => buildZozazudGraph(notes), [notes])
  const byId = useMemo(() => new Map(notes.map((note) => [note.id, note])), [notes])
  const view = useMemo(() => graphView(model, state, active), [model, state, active])
  const { current, topAreas, childAreas, overview, field, placedAreas, listed, centre } = view

  // Merges into the state of this render. Two calls in one handler would both start from the same
  // old state and the second would undo the first, so each helper passes all its fields in one
  // call.
  const change = (next: Partial<GraphState>) => setState({ ...state, ...next })
  const select = (id: string) => {
    setSelected(id)
    // A newly chosen note starts with the short list again, even if the previous one was unfolded.
    setLimit(FIRST_CONNECTIONS)
  }
  const setScope = (scope: GraphState['scope']) => {
    // Going to `all` also closes the open area, while `near` leaves it in the state. The explicit
    // undefined is needed, since a missing key would let the old area through the merge. Both
    // pages go back to 0 because another list may have fewer of them.
    change({ scope, areaPage: 0, notePage: 0, ...(scope === 'all' && { area: undefined }) })
    setZoom(1)
  }
  const openArea = (id: string) => {
    change({ area: id, scope: 'all', areaPage: 0, notePage: 0 })
    // Chooses the first note of the area, or nothing if the area is unknown or has no notes. The
    // lookup uses the model, which doesn't depend on the state just set.
    select(findArea(model, id)?.nodes[0]?.id ?? '')
    setZoom(1)
  }
  const centreOn = (id: string) => {
    // The depth is kept, so a view of two steps stays at two steps around the new centre.
    change({ centre: id, scope: 'near', notePage: 0 })
    select(id)
    setZoom(1)
  }

  // Counts links by direction: two notes that link to each other add 2.
  const links = sum([...model.nodes.values()].map((node) => node.links.length))
  // Areas without a folder of their own are shown on the map but not counted as folders.
  const folders = model.areas.filter(({ folder }) => folder !== undefined).length
  // Covers just the areas placed in the current view, not all notes.
  const inAreas = sum(placedAreas.map(({ area }) => area.nodes.length))
  // Applies the same cap for each area as the drawing does. When this is less than `inAreas`, the
  // line under the map also says how many dots are drawn.
  const dots = sum(placedAreas.map(({ area }) => Math.min(GRAPH_PARTICLES_MAX, area.nodes.length)))
  // The overview hides the panel without forgetting the selection. An id that is empty or no
  // longer in the model gives undefined as well. For a chosen note, `model.neighbors` must have an
  // entry, because the panel reads its size without a check.
  const chosen = overview ? undefined : model.nodes.get(selected)

  return (
    <section className="notes-graph" aria-label="Граф заметок">
      <div className="notes-graph-bar">
        <div className="ui-buttons notes-chips" role="group" aria-label="Вид графа">
          <Chip selected={state.scope === 'all'} onClick={() => setScope('all')}>
            Все области
          </Chip>
          <Chip selected={state.scope === 'near'} disabled={!centre} onClick={() => setScope('near')}>
            Рядом
          </Chip>
          {state.scope === 'near' && (
            <Chip
              selected={state.depth === 2}
              onClick={() => change({ depth: state.depth === 2 ? 1 : 2, notePage: 0 })}
            >
              2 шага
            </Chip>
          )}
        </div>
        <div className="notes-zoom" role="group" aria-label="Масштаб графа" data-each-press>
          <Button small aria-label="Уменьшить граф" disabled={zoom <= 1} onClick={() => setZoom(zoom - 0.25)}>
            −
          </Button>
          <span>{Math.round(zoom * 100)}%</span>
          <Button small aria-label="Увеличить граф" disabled={zoom >= 2} onClick={() => setZoom(zoom + 0.25)}>
            +
          </Button>
        </div>
      </div>
      <p className="notes-graph-sum">
        <b>{notes.length}</b> {wordFor(notes.length, ...NOTES)}
        {folders > 0 && (
          <>
            {' · '}
            <b>{folders}</b> {wordFor(folders, 'папка', 'папки', 'папок')}
          </>
        )}
        {' · '}
        <b>{links}</b> {wordFor(links, 'связь', 'связи', 'связей')}
      </p>
      {current && (
        <nav className="notes-trail" aria-label="Путь на графе">
          <button type="button" onClick={() => setScope('all')}>
            Все области
          </button>
          {ancestorsOf(model.areas, current).map(({ id, title }) => (
            <span key={id}>
              /{' '}
              <button
                type="button"
                aria-current={id === current.id ? 'location' : undefined}
                onClick={() => openArea(id)}
              >
                {title}
              </button>
            </span>
          ))}
        </nav>
      )}
      {notes.length === 0 ? (
        <p>Добавьте заметки, чтобы построить граф.</p>
      ) : (
        <GraphStage
          model={model}
          view={view}
          selected={selected}
          zoom={zoom}
          onZoom={(wanted) => setZoom(Math.min(2, Math.max(1, Math.round(wanted * 4) / 4)))}
          onOpenArea={openArea}
          onSelect={select}
        />
      )}
      {field && notes.length > 0 && (
        <p className="notes-graph-sum">
          {countOf(inAreas, ...NOTES)} в областях
          {dots < inAreas && ` · ${countOf(dots, 'точка', 'точки', 'точек')} на карте`}
          {links > 0 && ' · Линии – ссылки между заметками'}
        </p>
      )}
      {field && field.pages > 1 && (
        <div className="notes-pages" data-each-press>
          <Button small disabled={field.at === 0} onClick={() => change({ areaPage: field.at - 1 })}>
            Предыдущие области
          </Button>
          <span>
            {field.at + 1} / {field.pages}
          </span>
          <Button small disabled={field.at === field.pages - 1} onClick={() => change({ areaPage: field.at + 1 })}>
            Следующие области
          </Button>
        </div>
      )}
      {overview && topAreas.length > 0 && <AreaButtons label="Области и папки" areas={topAreas} onOpen={openArea} />}
      {childAreas.length > 0 && <AreaButtons label="Вложенные папки" areas={childAreas} onOpen={openArea} />}
      {current && <p className="notes-graph-sum">В области – {countOf(listed.total, ...NOTES)}</p>}
      <Pages view={view} onPage={(notePage) => change({ notePage })} />
      {!overview && listed.total > 0 && (
        <ul className="ui-buttons notes-chips" aria-label="Заметки на графе">
          {listed.items.map(({ id, title }) => (
            <li key={id}>
              <Chip selected={id === selected} onClick={() => select(id)}>
                {title}
              </Chip>
            </li>
          ))}
        </ul>
      )}
      {state.scope === 'near' && centre && listed.total === 0 && (
        <p>У этой заметки пока нет связей. Все заметки доступны в областях.</p>
      )}
      {chosen && (
        <SelectedNote
          node={chosen}
          connections={connectionsOf(model, byId, buildTitleIndex(notes), chosen.id, limit)}
          hasMore={model.neighbors.get(chosen.id)!.size > limit}
          isCentre={state.scope === 'near' && chosen.id === centre?.id}
          onOpen={onOpen}
          onCentre={() => centreOn(chosen.id)}
          onMore={() => setLimit(limit + FIRST_CONNECTIONS)}
        />
      )}
    </section>
  )
}
