import type { TerminalMouseEvent } from './mouseReports.ts';

/** Tells a double click from two clicks. Systems let their users take almost a second for one. */
export class ClickSeries {
  private last: { event: TerminalMouseEvent; time: number; start: number } | undefined;

  /** Gives the event with the moment in which its series began. */
  mark(event: TerminalMouseEvent, time = performance.now()): TerminalMouseEvent {
    if (event.name !== 'left-press') return event;
    const { last } = this;
    const isAgain = last && time - last.time < LONGEST_PAUSE_MS && isNear(last.event, event);
    const start = isAgain ? last.start : time;
    this.last = { event, time, start };
    return { ...event, seriesStart: start };
  }
}

const LONGEST_PAUSE_MS = 1_000;

/** The hand is never quite still. */
function isNear(a: TerminalMouseEvent, b: TerminalMouseEvent): boolean {
  return Math.abs(a.col - b.col) <= 1 && Math.abs(a.row - b.row) <= 1;
}
