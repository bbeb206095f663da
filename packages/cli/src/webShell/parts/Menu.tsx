/*
 * Draws a button whose entries open in a popover of the browser, which does the opening and
 * closing. Each time it opens, the list is placed beside the button by script and its first entry
 * gets the focus, from where the arrow keys go on.
 */
import { useId, useRef } from 'preact/hooks';
import { Icon, type IconName } from './Icon.tsx';
import { IconButton } from './IconButton.tsx';

export interface MenuEntry {
  icon: IconName;
  label: string;
  onChoose: () => void;
  isDangerous?: boolean;
}

/** A button that opens a short list of things to do. Escape and a touch beside it close it. */
export function Menu({ label, entries }: { label: string; entries: readonly MenuEntry[] }) {
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLSpanElement>(null);

  // Runs after the opening, since a hidden popover has no size to measure. With a button from 670
  // to 700, a list 120 high and a window of 800, 700 + 120 + 8 is too much, so the list goes
  // above, to 670 - 120 - 4 = 546. Sideways it ends where the button ends, but stays `EDGE` away
  // from the window's sides.
  const place = () => {
    const [menu, anchor] = [list.current, button.current?.getBoundingClientRect()];
    if (!menu || !anchor) return;
    const { offsetWidth, offsetHeight } = menu;
    const isRoomBelow = anchor.bottom + offsetHeight + EDGE < innerHeight;
    const top = isRoomBelow ? anchor.bottom + GAP : anchor.top - offsetHeight - GAP;
    menu.style.top = `${Math.max(EDGE, top)}px`;
    const left = Math.min(anchor.right - offsetWidth, innerWidth - offsetWidth - EDGE);
    menu.style.left = `${Math.max(EDGE, left)}px`;
    menu.querySelector('button')?.focus();
  };

  const move = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const buttons = [...(list.current?.querySelectorAll('button') ?? [])];
    const now = buttons.indexOf(document.activeElement as HTMLButtonElement);
    // `at` counts negative places from the end: up from the first of three gives -1, the last one,
    // and down from the last gives 3 % 3 = 0.
    buttons.at((now + step) % buttons.length)?.focus();
  };

  return (
    <span class="menuPlace" ref={button}>
      <IconButton icon="more" label={label} aria-haspopup="menu" popovertarget={id} />
      <div
        ref={list}
        id={id}
        class="menu"
        role="menu"
        aria-label={label}
        popover="auto"
        onToggle={event => event.newState === 'open' && place()}
        onKeyDown={move}
      >
        {entries.map(({ icon, label: text, onChoose, isDangerous }) => (
          <button
            key={text}
            type="button"
            role="menuitem"
            class={isDangerous ? 'bad' : ''}
            onClick={() => {
              // Closed first, because closing can give the focus back to the button; `onChoose`
              // may then move it elsewhere, say into a dialog.
              list.current?.hidePopover();
              onChoose();
            }}
          >
            <Icon name={icon} />
            {text}
          </button>
        ))}
      </div>
    </span>
  );
}

const GAP = 4;
const EDGE = 8;
