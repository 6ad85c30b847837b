/** Places and directions: the screens of the main window, arrows, windows. */
export const navigationGlyphs = {
  chat: (
    <>
      <path d="M15 4.5H3.5V17H7v4l5-4h8.5v-7" />
      <circle className="ic-acc" cx="19.5" cy="5" r="1.5" />
    </>
  ),
  room: (
    <>
      <path d="M12 2.9c3 2.6 4.4 5.7 4.4 9.1v5.2H7.6V12c0-3.4 1.4-6.5 4.4-9.1z" />
      <path d="M6.7 13.5 4 16v4l2.7-2.1M17.3 13.5 20 16v4l-2.7-2.1M12 20.4v.7" />
      <circle className="ic-acc" cx="12" cy="10" r="1.5" />
    </>
  ),
  services: (
    <>
      <path d="M3.8 3.8H10V10H3.8zM3.8 14H10v6.2H3.8zM14 14h6.2v6.2H14z" />
      <circle className="ic-acc" cx="17.1" cy="6.9" r="1.8" />
    </>
  ),
  channel: (
    <>
      <path d="M3.8 9.8v4.4H7l9 4.6V5.2L7 9.8zM8 14.7l1.2 5.5h2.6" />
      <circle className="ic-acc" cx="19.8" cy="5" r="1.5" />
    </>
  ),
  settings: (
    <>
      <path d="M3.5 6h8.6M18.9 6h1.6M3.5 12h1.6M11.9 12h8.6M3.5 18h8.6M18.9 18h1.6" />
      <circle cx="8.5" cy="12" r="2.2" />
      <circle cx="15.5" cy="18" r="2.2" />
      <circle className="ic-acc" cx="15.5" cy="6" r="1.8" />
    </>
  ),
  search: (
    <>
      <circle cx="10.3" cy="11" r="6.8" />
      <path d="m15.4 16.1 4.8 4.8" />
      <circle className="ic-acc" cx="19.3" cy="4.7" r="1.5" />
    </>
  ),
  more: (
    <>
      <circle className="ic-fill" cx="5" cy="12" r="1.6" />
      <circle className="ic-fill" cx="12" cy="12" r="1.6" />
      <circle className="ic-acc" cx="19" cy="12" r="1.6" />
    </>
  ),
  close: <path d="m5.5 5.5 13 13M18.5 5.5l-13 13" />,
  plus: <path d="M12 4.5v15M4.5 12h15" />,
  'arrow-down': <path d="M12 4.2v14.6M5.6 12.7l6.4 6.4 6.4-6.4" />,
  'arrow-up': <path d="M12 19.8V5.2M5.6 11.3 12 4.9l6.4 6.4" />,
  'arrow-left': <path d="M19.8 12H5.2M11.3 5.6 4.9 12l6.4 6.4" />,
  refresh: <path d="M19.6 13.2A7.7 7.7 0 1 1 17.2 6.4l2.6 2.5M20 3.8v5.4h-5.4" />,
  fullscreen: <path d="M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5" />,
  window: (
    <>
      <path d="M15 4.8H3.5v14.7h17V10M3.5 9.6H15" />
      <circle className="ic-acc" cx="19.5" cy="5.3" r="1.5" />
    </>
  ),
  globe: (
    <>
      <circle cx="11.3" cy="12.7" r="8" />
      <ellipse cx="11.3" cy="12.7" rx="3.3" ry="8" />
      <path d="M3.6 12.7H19" />
      <circle className="ic-acc" cx="19.5" cy="4.5" r="1.5" />
    </>
  ),
  satellite: (
    <>
      <g transform="rotate(45 12 12)">
        <path d="M2.6 8h4.2v8H2.6zM17.2 8h4.2v8h-4.2zM7.6 12h1.2M15.2 12h1.2" />
        <circle cx="12" cy="12" r="2.4" />
      </g>
      <circle className="ic-acc" cx="18.2" cy="5.8" r="1.5" />
    </>
  ),
  bag: (
    <>
      <path d="M5 9h14l1 11.5H4zM8.5 11.8V6.9a3.5 3.5 0 0 1 7 0v4.9" />
      <circle className="ic-acc" cx="19.7" cy="4.8" r="1.5" />
    </>
  ),
  notes: (
    <>
      <path d="M14.5 3.8H4.8v16.7h14.4V10M8.5 11.2h5M8.5 15.8h7" />
      <circle className="ic-acc" cx="18.6" cy="5" r="1.5" />
    </>
  ),
}
