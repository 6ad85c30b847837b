import { RobotGlyph } from '../../robot/RobotGlyph'
/** States, protection and repair. */
export const statusGlyphs = {
  check: <path d="m4.5 12.8 5 5L19.5 6.5" />,
  'check-double': (
    <>
      <path d="m2.8 12.8 4.3 4.3L15 8" />
      <path d="m11.7 16.5.6.6L20.2 8" />
      <circle className="ic-acc" cx="20.5" cy="4" r="1.2" />
    </>
  ),
  eye: (
    <>
      <path d="M2.8 12C5.2 7.9 8.3 5.9 12 5.9s6.8 2 9.2 6.1c-2.4 4.1-5.5 6.1-9.2 6.1S5.2 16.1 2.8 12z" />
      <circle className="ic-acc" cx="12" cy="12" r="2.2" />
    </>
  ),
  'eye-off': (
    <>
      <path d="M2.8 12C5.2 7.9 8.3 5.9 12 5.9s6.8 2 9.2 6.1c-2.4 4.1-5.5 6.1-9.2 6.1S5.2 16.1 2.8 12zM3.8 3.8l16.4 16.4" />
      <circle className="ic-acc" cx="12" cy="12" r="2.2" />
    </>
  ),
  lock: (
    <>
      <path d="M4.8 10.5h14.4v10H4.8zM8 10.5V7.8a4 4 0 0 1 8 0v2.7" />
      <circle className="ic-acc" cx="12" cy="15.5" r="1.5" />
    </>
  ),
  unlock: (
    <>
      <path d="M4.8 10.5h14.4v10H4.8zM8 10.5V7a4 4 0 0 1 7.3-2.2" />
      <circle className="ic-acc" cx="12" cy="15.5" r="1.5" />
    </>
  ),
  shield: (
    <>
      <path d="M12 3.4 19.5 6v5.5c0 4.4-2.8 7.5-7.5 9.3-4.7-1.8-7.5-4.9-7.5-9.3V6z" />
      <circle className="ic-acc" cx="12" cy="11.3" r="1.5" />
    </>
  ),
  link: (
    <>
      <path d="m11.5 7.3 2-2a3.7 3.7 0 0 1 5.2 5.2l-2 2M12.5 16.7l-2 2a3.7 3.7 0 0 1-5.2-5.2l2-2" />
      <path className="ic-acc-s" d="m10.2 13.8 3.6-3.6" />
    </>
  ),
  power: (
    <>
      <path d="M7.3 6.2a8 8 0 1 0 8.4 0M11.5 3.8v7.5" />
      <circle className="ic-acc" cx="19.7" cy="4.7" r="1.5" />
    </>
  ),
  warning: (
    <>
      <path d="M12 4.7 20.6 19.7H3.4zM12 10v4" />
      <circle className="ic-acc" cx="12" cy="16.9" r="1.2" />
    </>
  ),
  bug: (
    <>
      <path d="M8 10h8v5.8a4 4 0 0 1-8 0zM9 10V8.3a3 3 0 0 1 6 0V10M8 13.2H3.8M16 13.2h4.2M8.3 17l-3.5 2.7M15.7 17l3.5 2.7M8 10 5.2 7.5M16 10l2.5-2.2" />
      <circle className="ic-acc" cx="19.5" cy="4.5" r="1.5" />
    </>
  ),
  wrench: (
    <>
      <path d="M5.3 3.9 8.6 7.2 7.8 8.6 6.2 9.2 3.2 6.2a5 5 0 0 0 6.5 6.2l7.4 7.9 3.1-3.1-7.9-7.4A5 5 0 0 0 5.3 3.9z" />
      <circle className="ic-acc" cx="18.8" cy="5" r="1.5" />
    </>
  ),
  log: (
    <>
      <path d="M8.5 5.5h6M8.5 12h11.7M8.5 18.5h11.7" />
      <path className="ic-fill" d="M3.8 4.5h2v2h-2zM3.8 11h2v2h-2zM3.8 17.5h2v2h-2z" />
      <circle className="ic-acc" cx="19" cy="5.5" r="1.5" />
    </>
  ),
  star: (
    <>
      <path d="m11.5 4.2 2.5 5.4 5.9.7-4.4 4 1.2 5.8-5.2-2.9-5.2 2.9 1.2-5.8-4.4-4 5.9-.7z" />
      <circle className="ic-acc" cx="18.8" cy="4.8" r="1.5" />
    </>
  ),
  ingot: (
    <>
      <path d="M5.4 13.2h9.4l1.9 6.3H3.5zM5.4 13.2 8.9 9h8.5l3.1 5.5-3.8 5M14.8 13.2 17.4 9" />
      <circle className="ic-acc" cx="19.3" cy="4.7" r="1.5" />
    </>
  ),
  poop: (
    <>
      <path d="M11.5 3.8c2.3 1.3 3.3 3 2.4 4.7 2.4.2 3.3 2.4 2 4.3 2.7.3 3.9 1.9 3.9 3.7 0 2.2-1.6 3.7-3.9 3.7H7.6c-2.3 0-3.9-1.5-3.9-3.7 0-1.8 1.2-3.4 3.9-3.7-1.3-1.9-.4-4.1 2-4.3 1.7-.9 2.1-2.6 1.9-4.7z" />
      <path className="ic-fill" d="M8.7 14.6h1.7v1.7H8.7zM13.2 14.6h1.7v1.7h-1.7z" />
      <circle className="ic-acc" cx="19" cy="5" r="1.5" />
    </>
  ),
  'planet-status': (
    <>
      <circle cx="11.5" cy="13" r="4.9" />
      <ellipse
        cx="11.5"
        cy="13"
        rx="9.3"
        ry="2.9"
        transform="rotate(-26 11.5 13)"
        pathLength="100"
        strokeDasharray="61 28 11"
        strokeLinecap="butt"
      />
      <circle className="ic-acc" cx="20.3" cy="4.7" r="1.5" />
    </>
  ),
  'planet-lock': (
    <>
      <path d="M10 19.5A7.6 7.6 0 1 1 17.8 10.6M12.8 14.3h7.7v6.2h-7.7zM14.6 14.3v-.8a2 2 0 0 1 4.1 0v.8M5.2 8.8h5.5" />
      <circle className="ic-acc" cx="19" cy="4.7" r="1.5" />
    </>
  ),
  'tre-dj': <RobotGlyph />,
}
