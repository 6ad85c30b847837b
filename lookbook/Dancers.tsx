/*
 * Draws each dance move as a row of still moments with a moving figure beside it, below a stage on
 * which the same moves can be picked. The moves come from the library, which knows their styles,
 * and from a table kept here; both are merged into pairs of move and style. The pair decides the
 * filter, the face and, for computed moves, the number of beats. Both canvases of a strip draw
 * through `drawMoment`, and their animations stop when the strip changes or goes away.
 */
import { useEffect, useRef, useState } from 'react'
import { type DanceFace, danceFace } from '@/dancer/figure/danceFace'
import { drawFigure } from '@/dancer/figure/drawFigure'
import { createFigureArt, type FigureArt } from '@/dancer/figure/figureArt'
import { type FigureColors, figureColors } from '@/dancer/figure/figureColors'
import { dancePose } from '@/dancer/moves/danceMoves'
import { danceMoveLibrary } from '@/dancer/moves/library/danceMoveLibrary'
import type { ComputedMove, LibraryMove, MoveName } from '@/dancer/moves/moveName'
import { isLibraryMove } from '@/dancer/moves/sampleMove'
import { Chip } from '@/look/controls/Chip'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import type { Pen } from '@/look/canvas/shapes'
import { useThemeSnapshot } from '@/look/canvas/themeSnapshot'
import type { DanceStyle } from '@/music/tags/danceStyle'
import { DanceFloor } from './DanceFloor'
import { LookSwitch } from './LookSwitch'

/**
 * A computed move appears in the lookbook only if it is listed here. Keep it under a single style,
 * because its name becomes a React key in `Dancers` and an option on the stage.
 */
const COMPUTED: Partial<Record<DanceStyle, readonly ComputedMove[]>> = {
  groove: ['groove', 'nod', 'bounce', 'lock', 'pivot', 'moonwalk', 'side-glide', 'slide-turn', 'gravity-lean'],
  minor: ['reach', 'shadow', 'shuffle', 'point', 'frontflip', 'salute'],
  flow: ['glide', 'wave', 'conduct', 'sweep', 'float', 'slow-bow'],
  rock: ['kick', 'stomp', 'horns', 'punch', 'backflip', 'sing'],
  rap: ['cipher', 'pocket'],
  electro: ['electro-cross', 'electro-lock'],
  salsa: ['salsa-basic', 'salsa-cross'],
  waltz: ['waltz-box', 'waltz-turn'],
}
/**
 * Library moves come first, then the computed ones. The `!` holds because the styles are the
 * table's own keys.
 */
const MOVES: readonly (readonly [MoveName, DanceStyle])[] = [
  ...(Object.keys(danceMoveLibrary) as LibraryMove[]).map((move) => [move, danceMoveLibrary[move].style] as const),
  ...(Object.keys(COMPUTED) as DanceStyle[]).flatMap((style) => COMPUTED[style]!.map((move) => [move, style] as const)),
]

const NAMES = MOVES.map(([move]) => move)

const MOMENTS = 9
const query = new URLSearchParams(location.search)

/** Draws one dancer so that his feet stand at the bottom of a box. */
function drawMoment(
  pen: Pen,
  art: FigureArt,
  [move, style]: (typeof MOVES)[number],
  beat: number,
  [x, width, height]: [number, number, number],
): void {
  // All measures scale with the box height. At a height of 96 a unit is about 0.41 px, so the
  // floor lies about 3.3 px above the bottom edge and `travel` is about 47 px.
  const unit = height / 235
  const slot = { x: x + width / 2, floor: height - 8 * unit, unit, travel: 115 * unit }
  const face: DanceFace = danceFace(style, beat, 1, 0)
  drawFigure(pen, art, { pose: dancePose(beat, 1, move), face, slot })
}

interface StripProps {
  move: (typeof MOVES)[number]
  colors: FigureColors
  height: number
}

function Strip({ move, colors, height }: StripProps) {
  const moments = useRef<HTMLCanvasElement>(null)
  const moving = useRef<HTMLCanvasElement>(null)
  // A library move brings its own length. Computed moves have none, so a waltz gets 6 beats, two
  // bars of three, and the others get 8.
  const beats = isLibraryMove(move[0]) ? danceMoveLibrary[move[0]].durationBeats : move[1] === 'waltz' ? 6 : 8
  // Rounded so that each moment in the strip starts on a whole pixel: a height of 96 gives 108,
  // and nine moments take 972.
  const width = Math.round(height * 1.12)
  useEffect(() => {
    const art = createFigureArt(colors, 2)
    // Belongs to the moving figure alone. Each frame adds twice the `seconds` it is given, which
    // makes two beats a second, and a new run of the effect starts from 0 again.
    let beat = 0
    const draw = (pen: Pen, at: number, x = 0) => drawMoment(pen, art, move, at, [x, width, height])
    const pace = { sharpness: 2, fps: { full: 60, light: 30 } }
    // The strip shows fixed beats, so one frame a second is enough; its `fps` must follow the
    // spread of `pace` to override it.
    const stops = [
      animateCanvas(moments.current!, {
        ...pace,
        fps: { full: 1, light: 1 },
        draw(pen) {
          // Dividing by `MOMENTS - 1` puts the first figure on beat 0 and the last on the closing
          // beat. With 8 beats the figures are one beat apart, with 6 they are 0.75 apart.
          for (let i = 0; i < MOMENTS; i++) draw(pen, (i * beats) / (MOMENTS - 1), i * width)
        },
      }),
      animateCanvas(moving.current!, { ...pace, draw: (pen, seconds) => draw(pen, (beat += 2 * seconds)) }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [move, colors, height, width, beats])
  return (
    <figure className="book-strip">
      <figcaption>{move[0]}</figcaption>
      <canvas ref={moments} style={{ width: width * MOMENTS, height }} />
      <canvas ref={moving} style={{ width, height }} />
    </figure>
  )
}

/** Every move as a strip of moments from its first beat to its last, and dancing. */
export function Dancers() {
  const { palette } = useThemeSnapshot()
  const [silhouette, setSilhouette] = useState(query.has('silhouettes'))
  // Entries may be names of moves or of styles: `moves=waltz,kick` keeps every waltz move and the
  // single `kick`. Without the parameter all are shown.
  const wanted = query.get('moves')?.split(',')
  const own = figureColors({ gold: palette.gold.rgb, goldLight: palette.goldLight.rgb })
  const { rgb } = palette.paper
  // One colour for every part hides the inner lines, so a pose must be readable from its outline
  // alone. `Strip` compares this object by identity, and a new one makes it set up its canvases
  // again.
  const colors = silhouette
    ? { rod: rgb, outline: rgb, seam: rgb, ink: rgb, cheek: rgb, shell: rgb, letters: rgb }
    : own
  // A missing, zero or unreadable height falls back to 60 for silhouettes and 96 for figures.
  const height = Number(query.get('height')) || (silhouette ? 60 : 96)
  return (
    <section className="book-dancers">
      <h2>Танцоры</h2>
      <DanceFloor moves={NAMES} />
      <div className="book-line">
        <Chip selected={!silhouette} onClick={() => setSilhouette(false)}>
          Фигуры
        </Chip>
        <Chip selected={silhouette} onClick={() => setSilhouette(true)}>
          Силуэты
        </Chip>
      </div>
      <div className="book-strips">
        {MOVES.filter(([name, style]) => !wanted || wanted.includes(name) || wanted.includes(style)).map((move) => (
          <Strip key={move[0]} move={move} colors={colors} height={height} />
        ))}
      </div>
    </section>
  )
}

/** `?dancers`, with `moves`, `silhouettes` and `height` for a closer look. */
export function DancersAlone() {
  return (
    <main className="book">
      <LookSwitch />
      <Dancers />
    </main>
  )
}
