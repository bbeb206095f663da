/**
 * Keeps the focus from an app that the user hasn't turned to. Browsers let any frame take it at any time: the app
 * would read what the user types, and put its own words before them. Only pointer and Tab lead into it.
 * `onTheft` is for one that doesn't leave off: each time, it gets some letters.
 */
export function guardFocus(
  frame: HTMLIFrameElement,
  place: HTMLElement,
  onTheft: () => void,
): () => void {
  const end = new AbortController();
  const { signal } = end;
  const isIn = () => document.activeElement === frame;
  let thefts = 0;
  let last: EventTarget | null = document.activeElement;
  const shut = () => {
    frame.inert = !isIn();
  };
  const open = (event: PointerEvent) => {
    // An app that appears below a resting pointer is no place to which the user has gone.
    const isMeant = event.type === 'pointerdown' || event.movementX !== 0 || event.movementY !== 0;
    if (isMeant) frame.inert = false;
  };
  const noteKey = ({ key }: KeyboardEvent) => {
    frame.inert = key !== 'Tab';
    if (key === 'Tab') setTimeout(shut);
  };
  // It may complete a word or lead elsewhere. An app that only waits for it must not come first then.
  const noteUsedKey = ({ defaultPrevented }: KeyboardEvent) => {
    if (defaultPrevented) shut();
  };
  const checkFocus = () => {
    // What is inert gets no click, but can still take the focus. A click within the frame counts as one here, too.
    if (!isIn() || (!frame.inert && navigator.userActivation.isActive)) return;
    frame.inert = true;
    const isClosed = ++thefts > TOLERATED;
    // What isn't shown can't take it again.
    if (isClosed) frame.style.display = 'none';
    // Only after this event does the browser take the focus from the frame.
    setTimeout(() => {
      frame.blur();
      window.focus();
      if (last instanceof HTMLElement) last.focus();
      if (isClosed) onTheft();
    });
  };
  shut();
  place.addEventListener('pointermove', open, { signal });
  place.addEventListener('pointerdown', open, { signal });
  place.addEventListener('pointerleave', shut, { signal });
  document.addEventListener('keydown', noteKey, { signal, capture: true });
  addEventListener('keydown', noteUsedKey, { signal });
  document.addEventListener(
    'focusin',
    ({ target }) => {
      if (target === frame) return;
      last = target;
      shut();
    },
    { signal },
  );
  addEventListener('blur', checkFocus, { signal });
  return () => end.abort();
}

/** Honest apps, too, have a field that wants the focus when they are loaded. */
const TOLERATED = 1;
