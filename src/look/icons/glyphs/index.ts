import { callGlyphs } from './calls'
import { chatGlyphs } from './chat'
import { mediaGlyphs } from './media'
import { navigationGlyphs } from './navigation'
import { statusGlyphs } from './status'

/** The set that most icons come from: square line drawings, many with an accent part. */
export const ORBIT_ICON_GLYPHS = {
  ...navigationGlyphs,
  ...callGlyphs,
  ...chatGlyphs,
  ...mediaGlyphs,
  ...statusGlyphs,
}
