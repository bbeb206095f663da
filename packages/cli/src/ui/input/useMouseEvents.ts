/*
 * Ties a component to the mouse reports of the terminal. Subscribing and acquiring the tracking
 * mode go together, and both are undone on deactivation, unmount or a change of `tracking`. The
 * handler sits in a ref, so a new one at each drawing doesn't release and acquire the mode again.
 */
import { useLayoutEffect, useRef } from 'react';
import { useStdout } from '../renderer/elements.ts';
import { useMouseContext } from './KeypressProvider.tsx';
import { acquireMouseMode, releaseMouseMode } from './mouseMode.ts';
import type { MouseTracking, TerminalMouseEvent } from './mouseReports.ts';

/** Calls the component's newest handler for each mouse event while it is active. */
export function useMouseEvents(
  handler: (event: TerminalMouseEvent) => void,
  { isActive, tracking = 'button' }: { isActive: boolean; tracking?: MouseTracking },
): void {
  const { stdout } = useStdout();
  const { subscribe, unsubscribe } = useMouseContext();
  const latest = useRef(handler);
  useLayoutEffect(() => {
    latest.current = handler;
  });
  useLayoutEffect(() => {
    if (!isActive) return undefined;
    // `unsubscribe` needs the very function that was subscribed, so each run of the effect has one
    // wrapper.
    const forward = (event: TerminalMouseEvent) => latest.current(event);
    subscribe(forward);
    acquireMouseMode(stdout, tracking);
    return () => {
      releaseMouseMode(stdout, tracking);
      unsubscribe(forward);
    };
  }, [isActive, tracking, stdout, subscribe, unsubscribe]);
}
