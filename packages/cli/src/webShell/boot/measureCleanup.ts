/**
 * Libraries that are built for development record each step in the browser's list of measures, which never forgets.
 * Here it does, and no measure keeps what was drawn alive.
 */
export function installMeasureCleanup(timeline: Partial<Performance> = performance): void {
  const { measure, clearMeasures } = timeline;
  if (!measure) return;
  let count = 0;
  timeline.measure = (name, options, end) => {
    if (typeof options !== 'object' || !options?.detail?.devtools) {
      return measure.call(timeline, name, options, end);
    }
    count++;
    if (clearMeasures && count >= CLEAR_EVERY) {
      count = 0;
      clearMeasures.call(timeline);
    }
    return measure.call(timeline, name, { ...options, detail: null }, end);
  };
}

const CLEAR_EVERY = 16_384;
