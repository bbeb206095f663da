// What was printed stays as it is. When colours of code or the picture of a diagram are ready only
// afterwards, the screen has to be printed anew.

let redraw: (() => void) | undefined;
let isScheduled = false;

/** Gives the function that ends it. */
export function onLateDrawing(listener: () => void): () => void {
  redraw = listener;
  return () => {
    if (redraw === listener) redraw = undefined;
  };
}

/** Entries that were printed together wait for the same thing, and need one redraw. */
export function reportLateDrawing(): void {
  if (isScheduled) return;
  isScheduled = true;
  setImmediate(() => {
    isScheduled = false;
    redraw?.();
  });
}
