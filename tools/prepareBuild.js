// Runs before `npm run build`: makes what the page carries and no package brings.
import { makeCurveLibrary } from './setup.js'

makeCurveLibrary()
