/** The terminal reports the mouse as long as somebody wants to hear of it, and not longer. */
import type { Writable } from 'node:stream';
import { disableMouseEvents, enableMouseEvents, type MouseTracking } from './mouseReports.ts';

interface MouseModeEntry extends Record<MouseTracking, number> {
  active: MouseTracking | undefined;
}

const entries = new Map<Writable, MouseModeEntry>();

export function acquireMouseMode(output: Writable, tracking: MouseTracking): void {
  let entry = entries.get(output);
  if (!entry) {
    if (entries.size === 0) process.on('exit', disableAllMouseModes);
    entry = { button: 0, drag: 0, any: 0, active: undefined };
    entries.set(output, entry);
  }
  entry[tracking]++;
  reconcileMouseMode(output, entry);
}

/** One for each `acquireMouseMode`. */
export function releaseMouseMode(output: Writable, tracking: MouseTracking): void {
  const entry = entries.get(output);
  if (!entry) return;
  entry[tracking] = Math.max(0, entry[tracking] - 1);
  reconcileMouseMode(output, entry);
  if (findTracking(entry)) return;
  entries.delete(output);
  if (entries.size === 0) process.off('exit', disableAllMouseModes);
}

/** For a terminal that is given away. Who wants reports still wants them. */
export function disableAllMouseModes(): void {
  for (const [output, entry] of entries) switchTo(output, entry, undefined);
}

export function restoreMouseModes(): void {
  for (const [output, entry] of entries) reconcileMouseMode(output, entry);
}

function reconcileMouseMode(output: Writable, entry: MouseModeEntry): void {
  switchTo(output, entry, findTracking(entry));
}

/** Who wants more reports gets them, and the others ignore them. */
function findTracking(entry: MouseModeEntry): MouseTracking | undefined {
  return (['any', 'drag', 'button'] as const).find(tracking => entry[tracking] > 0);
}

function switchTo(
  output: Writable,
  entry: MouseModeEntry,
  tracking: MouseTracking | undefined,
): void {
  if (entry.active === tracking) return;
  if (entry.active) disableMouseEvents(output, entry.active);
  if (tracking) enableMouseEvents(output, tracking);
  entry.active = tracking;
}
