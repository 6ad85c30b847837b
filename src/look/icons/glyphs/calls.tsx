const handset = 'M7.2 3.8 9.8 8.7 7.7 10.8c1.1 2.4 3.1 4.4 5.5 5.5l2.1-2.1 4.9 2.6-.9 3.4C11.4 20.2 3.8 12.6 3.8 4.7z'
const headphones = 'M4.8 14v-2.2a7.2 7.2 0 0 1 14.4 0V14M3.8 14h3.9v6.2H3.8zM16.3 14h3.9v6.2h-3.9z'

/** Calls, voice and where the sound goes. */
export const callGlyphs = {
  phone: (
    <>
      <path d={handset} />
      <circle className="ic-acc" cx="18.5" cy="5.5" r="1.5" />
    </>
  ),
  'phone-off': (
    <>
      <path d={handset} />
      <path className="ic-acc-s" d="m15.3 4.3 4.7 4.7M20 4.3 15.3 9" />
    </>
  ),
  'phone-down': (
    <>
      <path d={handset} transform="translate(12 13.5) scale(.92) rotate(135) translate(-10.9 -13.1)" />
      <circle className="ic-acc" cx="18.5" cy="5.3" r="1.5" />
    </>
  ),
  'phone-in': (
    <>
      <path d={handset} />
      <path className="ic-acc-s" d="m20.2 3.8-5.4 5.4M14.3 4.8v4.9h4.9" />
    </>
  ),
  mic: (
    <>
      <path d="M12 3.2a3 3 0 0 1 3 3v5.2a3 3 0 0 1-6 0V6.2a3 3 0 0 1 3-3zM5.6 11.6a6.4 6.4 0 0 0 12.8 0M12 18v2.5M8.5 20.5h7" />
      <circle className="ic-acc" cx="19.3" cy="5" r="1.5" />
    </>
  ),
  'mic-off': (
    <>
      <path d="M9 9.2v2.2a3 3 0 0 0 4.3 2.7M15 10.3V6.2a3 3 0 0 0-5.8-1M5.6 11.6a6.4 6.4 0 0 0 9.6 5.5M12 18v2.5M8.5 20.5h7M3.8 3.8l16.4 16.4" />
      <circle className="ic-acc" cx="19.3" cy="5" r="1.5" />
    </>
  ),
  video: (
    <>
      <path d="M3.3 7h11.4v11H3.3zM15.6 10.6l5.1-2.6v9l-5.1-2.6" />
      <circle className="ic-acc" cx="19.3" cy="4" r="1.5" />
    </>
  ),
  'screen-share': (
    <>
      <path d="M12.5 4.5h-9v12.3h17v-5M12 16.8v3.7M8 20.5h8" />
      <path className="ic-acc-s" d="m14.5 10.2 5.8-5.8M15.8 3.9h5v5" />
    </>
  ),
  'screen-stop': (
    <>
      <path d="M12.5 4.5h-9v12.3h17v-5M12 16.8v3.7M8 20.5h8" />
      <path className="ic-acc-s" d="m15.8 4.2 4.7 4.7M20.5 4.2l-4.7 4.7" />
    </>
  ),
  monitor: (
    <>
      <path d="M15 4.5H3.5v12.3h17V9.7M12 16.8v3.7M8 20.5h8" />
      <circle className="ic-acc" cx="19.5" cy="5" r="1.5" />
    </>
  ),
  speaker: (
    <>
      <path d="M3.5 9.3h3.8l5.2-4.5v14.4l-5.2-4.5H3.5zM15.9 8.7a4.7 4.7 0 0 1 0 6.6" />
      <circle className="ic-acc" cx="19.3" cy="5.3" r="1.5" />
    </>
  ),
  'speaker-off': (
    <>
      <path d="M3.5 9.3h3.8l5.2-4.5v14.4l-5.2-4.5H3.5zM16 10.5l4.5 4.5M20.5 10.5 16 15" />
      <circle className="ic-acc" cx="19.3" cy="5.3" r="1.5" />
    </>
  ),
  'speaker-loud': (
    <>
      <path d="M3.5 9.3h3.8l5.2-4.5v14.4l-5.2-4.5H3.5zM15.7 8.9a4.4 4.4 0 0 1 0 6.2" />
      <path className="ic-acc-s" d="M18.2 6.2a8.2 8.2 0 0 1 0 11.6" />
    </>
  ),
  earpiece: (
    <>
      <path d="M6.5 3.2h11v17.6h-11zM10.7 17.7h2.6" />
      <path className="ic-acc-s" d="M10.7 6.5h2.6" />
    </>
  ),
  headphones: (
    <>
      <path d={headphones} />
      <circle className="ic-acc" cx="19.8" cy="4.3" r="1.5" />
    </>
  ),
  'headphones-off': (
    <>
      <path d="M4.8 14v-2.2c0-1.3.3-2.5.9-3.5M8.7 5.4a7.2 7.2 0 0 1 10.5 6.4V14M3.8 14h3.9v6.2H3.8zM16.3 16.3V20.2h3.9M17 14h3.2v3M3.8 3.8l16.4 16.4" />
      <circle className="ic-acc" cx="19.8" cy="4.3" r="1.5" />
    </>
  ),
  'headphones-bt': (
    <>
      <path d={headphones} />
      <path className="ic-acc-s" strokeWidth="1.3" d="m10.2 10.3 3.6 3.6L12 15.7V8.5l1.8 1.8-3.6 3.6" />
    </>
  ),
  'headphones-wire': (
    <>
      <path d="M4.8 12v-1.2a7.2 7.2 0 0 1 14.4 0V12M3.8 12h3.9v5.7H3.8zM16.3 12h3.9v5.7h-3.9zM5.8 17.7v3h6.2v-2" />
      <circle className="ic-acc" cx="12" cy="16" r="1.5" />
    </>
  ),
  'camera-flip': (
    <>
      <path d="M4 11a8.1 8.1 0 0 1 14-4.5l1.8 1.9M20 13a8.1 8.1 0 0 1-14 4.5l-1.8-1.9M20.2 3.8v5h-5M3.8 20.2v-5h5" />
      <circle className="ic-acc" cx="12" cy="12" r="1.8" />
    </>
  ),
  mirror: (
    <>
      <path d="M8.7 6.2v11.6H3.5zM15.3 6.2v11.6h5.2z" />
      <path className="ic-acc-s" d="M12 3.8v3M12 10.5v3M12 17.2v3" />
    </>
  ),
}
