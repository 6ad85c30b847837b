/** Writing, answering and arranging chats. */
export const chatGlyphs = {
  send: (
    <>
      <path d="m4 5 16.5 7.2L4 19.5l2.9-7.3zM6.9 12.2h6" />
      <circle className="ic-acc" cx="19.3" cy="5" r="1.5" />
    </>
  ),
  attach: (
    <>
      <path d="m16.6 12.6-5.8 5.8a4.3 4.3 0 0 1-6-6l7.4-7.5a2.9 2.9 0 0 1 4.1 4.1l-7 7" />
      <circle className="ic-acc" cx="20" cy="5" r="1.5" />
    </>
  ),
  emoji: (
    <>
      <circle cx="11.3" cy="12.7" r="8" />
      <path d="M7.6 14.6a4.3 4.3 0 0 0 7.4 0" />
      <path className="ic-fill" d="M7.5 9.4h1.9v1.9H7.5zM13.2 9.4h1.9v1.9h-1.9z" />
      <circle className="ic-acc" cx="19.5" cy="4.5" r="1.5" />
    </>
  ),
  reply: <path d="M9.3 5.2 3.9 10.6 9.3 16M4.6 10.6h8.6c4.2 0 6.8 2.9 6.8 8" />,
  forward: <path d="m14.7 5.2 5.4 5.4-5.4 5.4M19.4 10.6h-8.6c-4.2 0-6.8 2.9-6.8 8" />,
  edit: (
    <>
      <path d="m4 20 .9-4.7L14.2 6l3.8 3.8-9.3 9.3zM11.7 8.5l3.8 3.8" />
      <circle className="ic-acc" cx="19.5" cy="4.5" r="1.5" />
    </>
  ),
  trash: <path d="M4 6.7h16M9 6.7V3.8h6v2.9M6 6.7l.9 13.5h10.2L18 6.7M10.2 10.8v5.4M13.8 10.8v5.4" />,
  pin: (
    <>
      <path d="M7 3.8h8M8.3 3.8v5.7l-3.1 4.2h11.6l-3.1-4.2V3.8M11 13.7v6.8" />
      <circle className="ic-acc" cx="19" cy="5" r="1.5" />
    </>
  ),
  mute: (
    <>
      <path d="M6.5 17v-6.2c0-.9.2-1.7.5-2.4M9.2 5.9a5.3 5.3 0 0 1 8 4.6v3.2M4.5 17H14M10 20.5h4M3.8 3.8l16.4 16.4" />
      <circle className="ic-acc" cx="19.5" cy="5" r="1.5" />
    </>
  ),
  archive: (
    <>
      <path d="M3.5 4.5h17v4.7h-17zM5 9.2v11h14v-11" />
      <path className="ic-acc-s" d="M10.5 13.2h3" />
    </>
  ),
  'folder-plus': (
    <>
      <path d="M14.5 7.5h-3l-2-2.7h-6v14.7h17v-9.5M12 10.8v5.6M9.2 13.6h5.6" />
      <circle className="ic-acc" cx="19" cy="5.5" r="1.5" />
    </>
  ),
  select: (
    <>
      <path d="M14.5 4.5h-11v16h16v-9M7.7 12.5l3.4 3.4 5.2-6.2" />
      <circle className="ic-acc" cx="19" cy="5" r="1.5" />
    </>
  ),
  copy: (
    <>
      <path d="M8.5 8.5h12v12h-12zM15 4.5H4.5V15" />
      <circle className="ic-acc" cx="19" cy="4.8" r="1.5" />
    </>
  ),
  members: (
    <>
      <circle cx="9" cy="8.2" r="3.5" />
      <path d="M3 19.8c0-3.9 2.4-6 6-6s6 2.1 6 6M16.5 13.6c2.6.4 4.3 2.5 4.3 6.2" />
      <circle className="ic-acc" cx="17" cy="8" r="1.8" />
    </>
  ),
  contact: (
    <>
      <circle cx="11.5" cy="8.2" r="4" />
      <path d="M4 20.3c0-4.2 2.9-6.5 7.5-6.5s7.5 2.3 7.5 6.5" />
      <circle className="ic-acc" cx="19.3" cy="5" r="1.5" />
    </>
  ),
  telegram: <path d="M20.5 4.3 3.5 11l5.2 2.2 2 6.5 3.3-3.8 4.2 3.3zM8.7 13.2l7.6-5.6" />,
}
