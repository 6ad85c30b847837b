/** The three larger drawings of the main navigation. */
export const EMBLEM_GLYPHS = {
  chat: (
    <>
      <path d="M3.8 5h15v11.5h-7l-4.3 3.7v-3.7H3.8z" fill="currentColor" fillOpacity="0.14" />
      <path d="M7 9.3h8M7 12.5h5.5" />
      <ellipse
        className="ic-acc-s"
        cx="11.3"
        cy="11"
        rx="10.5"
        ry="3.6"
        strokeWidth="1.1"
        transform="rotate(-24 11.3 11)"
      />
      <circle className="ic-acc" cx="20.5" cy="5.5" r="1.5" />
    </>
  ),
  room: (
    <>
      <path
        d="M12 2.9c3 2.6 4.4 5.7 4.4 9.1v5.2H7.6V12c0-3.4 1.4-6.5 4.4-9.1z"
        fill="currentColor"
        fillOpacity="0.14"
      />
      <path d="M7.6 12.6 4 16v4l3.6-2.8M16.4 12.6 20 16v4l-3.6-2.8" fill="currentColor" fillOpacity="0.26" />
      <circle className="ic-acc" cx="12" cy="9.8" r="1.7" />
      <path className="ic-acc" d="M10.3 18.5h3.4L12 22z" />
    </>
  ),
  services: (
    <>
      <path d="M3.8 3.8H10V10H3.8zM3.8 14H10v6.2H3.8zM14 14h6.2v6.2H14z" fill="currentColor" fillOpacity="0.16" />
      <circle className="ic-acc" cx="17.1" cy="6.9" r="2.2" />
      <ellipse
        className="ic-acc-s"
        cx="17.1"
        cy="6.9"
        rx="4.3"
        ry="1.5"
        strokeWidth="1.1"
        transform="rotate(-28 17.1 6.9)"
      />
    </>
  ),
}
