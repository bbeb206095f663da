import { useEffect, useRef } from 'react';

/** Also that of the look for another branch, so that the processor wakes up once for both. */
const HEARTBEAT_INTERVAL_MS = 5000;
/** No timer is that late by itself. */
const LATE_MS = 5000;

/** Draws anew after the process was stopped or the machine slept: the screen may hold anything. */
export function useWakeRepaint(repaint: () => void): void {
  const latest = useRef(repaint);
  latest.current = repaint;
  useEffect(() => {
    let lastTick = Date.now();
    const timer = setInterval(() => {
      const now = Date.now();
      const hasSlept = now - lastTick > HEARTBEAT_INTERVAL_MS + LATE_MS;
      lastTick = now;
      if (hasSlept) latest.current();
    }, HEARTBEAT_INTERVAL_MS);
    timer.unref();
    const wake = () => {
      lastTick = Date.now();
      latest.current();
    };
    if (process.platform !== 'win32') process.on('SIGCONT', wake);
    return () => {
      clearInterval(timer);
      process.off('SIGCONT', wake);
    };
  }, []);
}
