/** Lines on a field of 24 × 24. */
const PATHS = {
  plus: 'M12 5v14M5 12h14',
  send: 'M12 19V6M6 11.5 12 5.5l6 6',
  stop: 'M8 8h8v8H8z',
  close: 'M6.5 6.5l11 11M17.5 6.5l-11 11',
  menu: 'M4 7h16M4 12h16M4 17h10',
  more: 'M5.5 12h.01M12 12h.01M18.5 12h.01',
  search: 'M11 17.5a6.5 6.5 0 1 0 0-13 6.5 6.5 0 0 0 0 13zM16 16l4 4',
  down: 'M12 5v14M6 13l6 6 6-6',
  chevron: 'M9.5 6.5 15 12l-5.5 5.5',
  pin: 'M9 4h6l-1 6 3.5 3.5h-11L10 10zM12 13.5V20',
  pencil: 'M5 19l1-4L16.5 4.5l3 3L9 18z',
  archive: 'M4 5h16v4H4zM5.5 9v10h13V9M10 13h4',
  trash: 'M5 7h14M9.5 7V4.5h5V7M7 7l1 12.5h8L17 7',
  copy: 'M9 9h10.5v10.5H9zM5 15H4.5V4.5H15V5',
  check: 'M5 12.5l4.5 4.5L19 7.5',
  back: 'M9 6 4.5 10.5 9 15M5 10.5h9a5 5 0 0 1 0 10h-2.5',
  branch:
    'M7 8v8M7 8a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM7 20a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM17 9a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM17 9c0 4-10 2-10 7',
  folder: 'M3.5 6.5h6l2 2.5h9v9.5h-17z',
  clip: 'M18.5 11.5l-6.8 6.8a4 4 0 0 1-5.7-5.7l7.5-7.5a2.7 2.7 0 0 1 3.8 3.8l-7.4 7.4a1.3 1.3 0 0 1-1.9-1.9l6.2-6.2',
  thought: 'M6 17a6 6 0 1 1 3.5 1.6L5 20z',
  tool: 'M5 7l5 5-5 5M12.5 17.5H19',
  read: 'M6 4h8l4 4v12H6zM9 12h6M9 15.5h6',
  edit: 'M6 4h8l4 4v12H6zM12 10.5v6M9 13.5h6',
  web: 'M12 20.5a8.5 8.5 0 1 0 0-17 8.5 8.5 0 0 0 0 17zM3.8 12h16.4M12 3.5c3 2.5 3 14.5 0 17M12 3.5c-3 2.5-3 14.5 0 17',
  agent: 'M5 9h14v10H5zM12 9V5M9.5 13v1.5M14.5 13v1.5',
  list: 'M9 6.5h11M9 12h11M9 17.5h11M4.5 6.5h.01M4.5 12h.01M4.5 17.5h.01',
  settings:
    'M4 7.5h9M17 7.5h3M15 9.5a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM4 16.5h3M11 16.5h9M9 18.5a2 2 0 1 0 0-4 2 2 0 0 0 0 4z',
  chat: 'M4.5 5h15v11h-8.5L6.5 19.5V16h-2z',
  clock: 'M12 20.5a8.5 8.5 0 1 0 0-17 8.5 8.5 0 0 0 0 17zM12 7.5V12l3 2',
  phone: 'M8 3.5h8v17H8zM11 17.5h2',
  key: 'M8.5 16a4.5 4.5 0 1 0 0-9 4.5 4.5 0 0 0 0 9zM13 11.5h8M18 11.5v3.5',
  microphone:
    'M12 14.5a3 3 0 0 0 3-3v-5a3 3 0 0 0-6 0v5a3 3 0 0 0 3 3zM6 11.5a6 6 0 0 0 12 0M12 17.5V21',
  sound: 'M4 10.5v3M8 7v10M12 4v16M16 7v10M20 10.5v3',
  warning: 'M12 4 21 19.5H3zM12 10v4.5M12 17h.01',
} as const;

/**
 * Taken from the keys above, so a new drawing there is at once a name that may be used, and a
 * misspelt name is refused by the type checker instead of drawing an empty path.
 */
export type IconName = keyof typeof PATHS;

/** Says nothing by itself: what it stands for is the name of the button or a word beside it. */
export function Icon({ name }: { name: IconName }) {
  // Neither stroke nor fill is set here, and SVG by itself fills in black and strokes nothing: an
  // open line such as `M12 5v14` shows only when the styles for `icon` give it a stroke. Pieces
  // like `h.01` have almost no length and become dots only through round or square line ends. The
  // second class, `icon-plus` for instance, lets styles reach a single drawing. The view box
  // scales the 24 units to whatever size the styles choose.
  return (
    <svg class={`icon icon-${name}`} viewBox="0 0 24 24" aria-hidden="true">
      <path d={PATHS[name]} />
    </svg>
  );
}
