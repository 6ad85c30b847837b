const fan = (
  <>
    <path d="M12 18.5V9.5M12 18.5 5.8 11.8M12 18.5l6.2-6.7M3.5 9.2a11.5 11.5 0 0 1 17 0" />
    <circle className="ic-fill" cx="12" cy="18.5" r="1.8" />
  </>
)

/** Rounded outlines for names that the orbit set lacks. */
export const LINE_ICON_GLYPHS = {
  flash: (
    <>
      <path d="M8 10.5h8l-1.8 3.2v6.8H9.8v-6.8zM12 3.5v3M5.8 5.3l1.9 2.3M18.2 5.3l-1.9 2.3" />
      <circle className="ic-fill" cx="12" cy="16.5" r="1" />
    </>
  ),
  'settings-gear': (
    <>
      <path d="M10.4 5.7L10.5 3.5L13.5 3.5L13.6 5.7L15.3 6.4L17 5L19 7L17.6 8.7L18.3 10.4L20.5 10.5L20.5 13.5L18.3 13.6L17.6 15.3L19 17L17 19L15.3 17.6L13.6 18.3L13.5 20.5L10.5 20.5L10.4 18.3L8.7 17.6L7 19L5 17L6.4 15.3L5.7 13.6L3.5 13.5L3.5 10.5L5.7 10.4L6.4 8.7L5 7L7 5L8.7 6.4z" />
      <circle cx="12" cy="12" r="2.6" />
      <path d="M3.2 17.8C8 18.6 16.5 13.5 19.9 6.6" opacity="0.5" />
      <circle className="ic-fill" cx="20.3" cy="4.7" r="1.3" />
    </>
  ),
  fan,
  'more-radial': fan,
}
