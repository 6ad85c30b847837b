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
      <circle cx="12" cy="12" r="3" />
      <path d="M12 4.5v-1M12 20.5v-1M4.5 12h-1M20.5 12h-1" />
    </>
  ),
  fan,
  'more-radial': fan,
}
