/** Timers stand still while a laptop sleeps, but schedules go by the clock on the wall. */
const listeners = new Set<() => void>();
let watch: NodeJS.Timeout | undefined;

/** Gives what ends it. Told when the clock has moved on without this process. */
export function onTimeJump(listener: () => void): () => void {
  listeners.add(listener);
  watch ??= watchClock();
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(watch);
    watch = undefined;
  };
}

function watchClock(): NodeJS.Timeout {
  let lead = Date.now() - performance.now();
  const check = () => {
    const current = Date.now() - performance.now();
    const hasJumped = Math.abs(current - lead) > JUMP_MS;
    lead = current;
    if (hasJumped) for (const tell of listeners) tell();
  };
  return setInterval(check, CHECK_MS).unref();
}

const CHECK_MS = 20_000;
const JUMP_MS = 2_000;
