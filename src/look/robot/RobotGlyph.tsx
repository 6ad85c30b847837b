import { robotFaces } from './robotFaces'
import { robotHead, robotLimbsPath } from './robotShape'

/** The robot as an icon of 24 units, for the place inside its picture. */
export const RobotGlyph = () => (
  <g transform="translate(-.1 .5) scale(.11)" strokeWidth="10" strokeLinecap="round" strokeLinejoin="round">
    <path d={robotLimbsPath} />
    <circle cx={robotHead.x} cy={robotHead.y} r={robotHead.radius} />
    <path className="ic-fill" d={robotFaces.idle.join('')} />
    <path className="ic-acc-s" d="M90 14q20-10 40 0" strokeWidth="8" />
  </g>
)
