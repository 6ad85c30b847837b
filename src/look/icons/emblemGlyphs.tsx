/** The three larger drawings of the main navigation. */
export const EMBLEM_GLYPHS = {
  chat: (
    <>
      <path d="M4.6 5h13.8v11.4h-6.6L7.8 20v-3.6H4.6z" fill="currentColor" fillOpacity="0.14" />
      <path d="M8.4 9h6.2M8.4 12.4h3.4" strokeWidth="1.4" />
      {/* The orbit passes behind the box, and shows on both sides of it. */}
      <ellipse
        className="ic-acc-s"
        cx="11.5"
        cy="11.4"
        rx="11.6"
        ry="4"
        pathLength="100"
        strokeDasharray="11 28 20 32 9"
        strokeLinecap="butt"
        strokeWidth="1.1"
        transform="rotate(-20 11.5 11.4)"
      />
      <circle className="ic-acc" cx="21.3" cy="3.2" r="1.4" />
    </>
  ),
  room: (
    <>
      <path
        d="M12 2.9c3 2.6 4.4 5.7 4.4 9.1v5.2H7.6V12c0-3.4 1.4-6.5 4.4-9.1z"
        fill="currentColor"
        fillOpacity="0.14"
      />
      <path d="M6.7 13.5 4 16v4l2.7-2.1M17.3 13.5 20 16v4l-2.7-2.1" fill="currentColor" fillOpacity="0.26" />
      <circle className="ic-acc" cx="12" cy="9.8" r="1.7" />
      <path className="ic-acc" d="M10.3 18.5h3.4L12 22z" />
    </>
  ),
  services: (
    <>
      <path d="M3.8 3.8H10V10H3.8zM3.8 14H10v6.2H3.8zM14 14h6.2v6.2H14z" fill="currentColor" fillOpacity="0.16" />
      <circle className="ic-acc" cx="17.1" cy="6.9" r="2.4" />
      <ellipse
        className="ic-acc-s"
        cx="17.1"
        cy="6.9"
        rx="4.5"
        ry="0.9"
        strokeWidth="1.1"
        transform="rotate(-28 17.1 6.9)"
      />
    </>
  ),
}
