/** Pictures, sound, files and their players. */
export const mediaGlyphs = {
  image: (
    <>
      <path d="M3.5 4.5h17v15h-17zM4.6 15.2l3.9-3.9 4.8 4.8 2.4-2.4 3.7 3.7" />
      <circle className="ic-acc" cx="15.8" cy="8.9" r="1.5" />
    </>
  ),
  file: (
    <>
      <path d="M12.5 3.5H5v17h13.5v-11zM12.5 3.5v6h6" />
      <circle className="ic-acc" cx="18.8" cy="4.8" r="1.5" />
    </>
  ),
  camera: (
    <>
      <path d="M3.5 7.8h4l1.7-2.6h5l1.7 2.6h4.6v11.7h-17z" />
      <circle cx="12" cy="13.3" r="3.2" />
      <circle className="ic-acc" cx="19" cy="4.5" r="1.5" />
    </>
  ),
  download: (
    <>
      <path d="M12 3.8v11M6.8 9.9l5.2 5.2 5.2-5.2M4 20.2h16" />
      <circle className="ic-acc" cx="18.8" cy="5" r="1.5" />
    </>
  ),
  play: (
    <>
      <path d="M6.5 5v14.5l12-7.3z" />
      <circle className="ic-acc" cx="18.5" cy="5" r="1.5" />
    </>
  ),
  pause: <path d="M6.3 4.8h3.7v14.4H6.3zM14 4.8h3.7v14.4H14z" />,
  stop: <path d="M5.5 5.5h13v13h-13z" />,
  'skip-next': (
    <>
      <path d="M5 5v14l10-7z" />
      <path className="ic-acc-s" d="M18.8 5.5v13" />
    </>
  ),
  'skip-prev': (
    <>
      <path d="M19 5v14L9 12z" />
      <path className="ic-acc-s" d="M5.2 5.5v13" />
    </>
  ),
  music: (
    <>
      <circle cx="7.5" cy="17" r="3" />
      <path d="M10.5 17V4.3c.6 3.3 5.5 3.7 5.5 8.2" />
      <circle className="ic-acc" cx="18.8" cy="5" r="1.5" />
    </>
  ),
  radio: (
    <>
      <path d="M3.5 9h17v11.2h-17zM6.5 9l9.7-4M14.2 13h3M14.2 16.3h3" />
      <circle cx="8.7" cy="14.6" r="2.2" />
      <circle className="ic-acc" cx="18.5" cy="4.3" r="1.5" />
    </>
  ),
}
