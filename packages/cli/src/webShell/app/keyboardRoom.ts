/** Some phones lay their keyboard over the page. What is left above it is all the room that there is. */
export function keepAboveKeyboard(): void {
  const { visualViewport: seen } = window;
  seen?.addEventListener('resize', () => {
    // Who zooms in sees less of the page, which stays as it is.
    const height = seen.height * seen.scale;
    const isCovered = innerHeight - height > SMALLEST_KEYBOARD;
    const { style } = document.documentElement;
    if (isCovered) style.setProperty('--room', `${height}px`);
    else style.removeProperty('--room');
    if (isCovered) scrollTo(0, 0);
  });
}

const SMALLEST_KEYBOARD = 100;
