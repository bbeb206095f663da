/** What is said about commands that keep the agent waiting. */
import { takeLeadingToken } from '../../shell/commands/commandSplitting.ts';
import type { AnsiOutput } from '../../shell/execution/executionTypes.ts';

/** Milliseconds until the warning; nothing when there is no point in one. */
export function foregroundTimeoutWarningDelayFor(
  timeoutMs: number,
  elapsedMs: number,
): number | undefined {
  const remaining = timeoutMs - elapsedMs;
  if (timeoutMs <= WARNING_LEAD_MS || remaining <= 0) return undefined;
  return Math.max(0, remaining - WARNING_LEAD_MS);
}

export function appendForegroundTimeoutWarning(output: AnsiOutput): AnsiOutput;
export function appendForegroundTimeoutWarning(output: string): string;
export function appendForegroundTimeoutWarning(output: string | AnsiOutput): string | AnsiOutput {
  if (typeof output === 'string') return output ? `${output}\n\n${WARNING}` : WARNING;
  const style = { italic: false, underline: false, dim: false, inverse: false };
  return [...output, [{ text: WARNING, bold: true, fg: '#ff5555', bg: '', ...style }]];
}

export function buildLongRunningForegroundHint(elapsedMs: number): string {
  const seconds = Math.round(elapsedMs / 1000);
  return `Note: this foreground command ran for ${seconds}s. Next time you run a similar long-running process (build watchers, dev servers, soak tests, polling loops), pass \`is_background: true\` so the agent isn't blocked while the command runs. (This is forward-looking guidance for FUTURE invocations — do NOT re-run the command that just completed; for stateful operations like deploys, migrations, or git push, that would cause double side effects.) The output of background runs stays inspectable via /tasks (text, any mode) or the on-disk output file; in interactive mode the Background tasks dialog also has a per-entry detail view + live updates.`;
}

/** Whether the line does nothing for so long that the agent should not wait for it. */
export function startsWithLongSleep(command: string): boolean {
  const program = takeLeadingToken(command);
  const duration = program?.token === 'sleep' ? takeLeadingToken(program.rest) : undefined;
  if (!duration || getSleepSequentialSeparator(duration.rest) === undefined) return false;
  return (parseSleepDurationToSeconds(duration.token) ?? 0) >= LONG_SLEEP_SECONDS;
}

export function parseSleepDurationToSeconds(word: string): number | undefined {
  const [, digits = '', unit = ''] = /^(\d+\.?\d*|\.\d+)([^\d.].*)?$/s.exec(word) ?? [];
  const factor = SECONDS_PER_UNIT.get(unit.toLowerCase());
  return digits && factor !== undefined ? Number(digits) * factor : undefined;
}

const SECONDS_PER_UNIT: ReadonlyMap<string, number> = new Map([
  ['', 1],
  ['s', 1],
  ['ms', 0.001],
  ['m', 60],
  ['h', 3600],
  ['d', 86_400],
]);

/** What runs after a sleep; nothing when the sleep does not hold it up. */
export function getSleepSequentialSeparator(text: string): string | undefined {
  return /^[^\S\n]*(?:$|&&|\|\||;|\n)(.*)$/s.exec(text)?.[1];
}

const WARNING = 'Time is almost up: this command will be stopped in 10 s.';
const WARNING_LEAD_MS = 10_000;
const LONG_SLEEP_SECONDS = 30;
