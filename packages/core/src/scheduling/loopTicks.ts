// The texts of a loop's ticks. The script of the loop skill is made from this file, so it loads
// nothing of the project.

/** `dynamic`: the agent chooses by itself when it goes on. `fixed`: a schedule wakes it. */
export type LoopMode = 'dynamic' | 'fixed';

export interface LoopTick {
  modelText: string;
  /** It explains what such ticks are about. */
  full: boolean;
  autonomous: boolean;
}

export const AUTONOMOUS_PREAMBLE_MARKER = '\0autonomous-preamble';

export const AUTONOMOUS_PREAMBLE = `# Autonomous loop

This session looks after ongoing work by itself. You are woken again and again with a short tick; the user may not be there.
- Do what the loop instructions of this conversation ask for, in small finished steps. Look first at what has changed since the last tick.
- Do nothing that can't be taken back and was not asked for: no pushes, no messages to others, no deleted work.
- When there is nothing to do, say so in one line and stop. An empty tick is a good tick.
- When you need the user, say what you need and go on with something else.
`;

export const AUTONOMOUS_REARM: Readonly<Record<LoopMode, string>> = {
  dynamic:
    'Before you end, call loop_wakeup with the delay that fits and the same prompt, or leave it out when the work is done.',
  fixed: 'The next tick comes by its schedule; do not schedule another one.',
};

export const ABSENT_AUTONOMOUS_REARM: Readonly<Record<LoopMode, string>> = {
  dynamic:
    'If there is more to do, call loop_wakeup with the same prompt before you end; otherwise leave it out, and the loop ends.',
  fixed: 'The next tick comes by its schedule and looks for the file again.',
};

export interface TickHeadingOptions {
  unavailable?: boolean;
  absent?: boolean;
  /** Where the tasks come from. */
  source?: string;
}

export function tickHeading(
  mode: LoopMode,
  { unavailable, absent, source }: TickHeadingOptions = {},
): string {
  const subject = unavailable
    ? 'loop.md unavailable'
    : absent
      ? 'loop.md absent'
      : source
        ? `loop.md tasks from ${source}`
        : 'loop.md tasks';
  return `# /loop tick — ${subject}${describePacing(mode)}`;
}

export function autonomousTickText(mode: LoopMode): string {
  return `# Autonomous loop tick${describePacing(mode)}\nRun the autonomous check using the loop instructions established earlier in this conversation. If you cannot find them, treat this as a no-op tick. ${AUTONOMOUS_REARM[mode]}`;
}

export function absentAutonomousTickText(mode: LoopMode, locations: string): string {
  return `${tickHeading(mode, { absent: true })}\nloop.md is not currently present at ${locations}. Run the autonomous check using the loop instructions established earlier in this conversation. If you cannot find them, treat this as a no-op tick and stop immediately. ${ABSENT_AUTONOMOUS_REARM[mode]}`;
}

/** Sends long texts once, until a summary has taken their place. */
export class AutonomousLoopTickResolver {
  protected delivered: string | undefined;
  protected pending: string | undefined;

  resolveAutonomous(mode: LoopMode): LoopTick {
    return this.expand(autonomousTickText(mode));
  }

  /** The model has got what was resolved last. */
  markDelivered(): void {
    this.delivered = this.pending ?? this.delivered;
    this.pending = undefined;
  }

  resetCache(): void {
    this.delivered = undefined;
    this.pending = undefined;
  }

  protected expand(text: string): LoopTick {
    this.pending = AUTONOMOUS_PREAMBLE_MARKER;
    const full = this.delivered !== AUTONOMOUS_PREAMBLE_MARKER;
    return {
      modelText: full ? `${AUTONOMOUS_PREAMBLE}\n${text}` : text,
      full,
      autonomous: true,
    };
  }
}

function describePacing(mode: LoopMode): string {
  return mode === 'dynamic' ? ' (dynamic pacing)' : '';
}
