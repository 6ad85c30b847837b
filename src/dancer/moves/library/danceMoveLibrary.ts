/*
 * Joins the moves of all styles into one table under their names.
 */
import { classical } from '@/dancer/moves/library/classical'
import { electro } from '@/dancer/moves/library/electro'
import { groove } from '@/dancer/moves/library/groove'
import { metal } from '@/dancer/moves/library/metal'
import { minor } from '@/dancer/moves/library/minor'
import type { DanceMove } from '@/dancer/moves/library/moveKeys'
import { rap } from '@/dancer/moves/library/rap'
import { rock } from '@/dancer/moves/library/rock'
import { salsa } from '@/dancer/moves/library/salsa'

/**
 * Names have to differ between styles: with a duplicate, the later spread silently wins.
 */
const moves = {
  ...rap,
  ...rock,
  ...metal,
  ...electro,
  ...salsa,
  ...classical,
  ...groove,
  ...minor,
}

/**
 * Widens each move to `DanceMove`, so readers see its optional fields, while the keys stay exact.
 */
export const danceMoveLibrary: Record<keyof typeof moves, DanceMove> = moves
