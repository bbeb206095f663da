/*
 * Turns the outcome of a finished command into the tool result: one text for the model, one for
 * the display, and an error if the end counts as a failure. Both texts start with the output, or
 * with a note in place of binary output, and go on with the remarks from `describeEnd`; hints on
 * what to do next go to the model alone. `isFailure` judges the end separately, so an exit code
 * can be told without being reported as an error.
 */
import type { ShellExecutionResult } from '../../shell/execution/executionTypes.ts';
import { isShellExitError } from '../../shell/execution/exitStatus.ts';
import type { WantedInput } from '../../shell/execution/inputWatch.ts';
import { getSignalName } from '../../shell/execution/shellExit.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { formatDuration, formatMemoryUsage } from '../../utils/text/formatters.ts';
import { ToolErrorType, type ToolResult } from '../base/toolTypes.ts';
import { buildLongRunningForegroundHint } from './foregroundHints.ts';

export interface FinishedCommand {
  command: string;
  result: ShellExecutionResult;
  /** The output as far as the model gets to see it. */
  shownOutput: string;
  totalBytes: number;
  isBinary: boolean;
  isTimedOut: boolean;
  /** For which the command was stopped. */
  wantedInput?: WantedInput | undefined;
  timeoutMs: number;
  elapsedMs: number;
}

/** The output, and one line for everything about the end that is not ordinary. */
export function describeFinishedCommand(finished: FinishedCommand): ToolResult {
  const { result, elapsedMs, isTimedOut } = finished;
  // This is `false` for text output, so each `||` below falls through to the output itself.
  const binary =
    finished.isBinary &&
    `[The output is binary, ${formatMemoryUsage(finished.totalBytes)}, and is not shown.]`;
  const remarks = describeEnd(finished);
  // The display is built from `result.output`, while the model gets the possibly shortened
  // `shownOutput`.
  const returnDisplay = joinLines([binary || result.output, ...remarks]);
  const isLong = elapsedMs >= LONG_RUN_MS && !result.aborted;
  // The line break in front of the long-run hint leaves an empty line after the remarks. The
  // timeout advice is dropped when the output ends in an open question, because `describeEnd` then
  // already says how to answer it.
  const hint = [
    ...(isLong ? [`\n${buildLongRunningForegroundHint(elapsedMs)}`] : []),
    ...(isTimedOut && !findOpenQuestion(result.output) ? [TIMEOUT_ADVICE] : []),
  ];
  const llmContent = joinLines([binary || finished.shownOutput || NO_OUTPUT, ...remarks, ...hint]);
  if (!isFailure(finished)) return { llmContent, returnDisplay };
  const type = isTimedOut ? ToolErrorType.EXECUTION_TIMEOUT : ToolErrorType.EXECUTION_FAILED;
  return { llmContent, returnDisplay, error: { message: llmContent, type } };
}

function describeStartFailure(error: Error): string {
  if (hasErrorCode(error, 'E2BIG')) {
    return 'it is too long for this system. Write its text into a file first, and name the file.';
  }
  if (hasErrorCode(error, 'EMFILE', 'ENFILE', 'EAGAIN')) {
    return 'too many files or processes are open. End some that run in the background, or try again in a moment.';
  }
  return error.message;
}

/**
 * The first case that applies wins, so a specific reason, such as the input a command waited for,
 * is told instead of a bare cancellation or signal. Exit code 0 gives no remark.
 */
function describeEnd({
  result,
  isTimedOut,
  timeoutMs,
  wantedInput,
}: FinishedCommand): Array<string | undefined> {
  const { aborted, error, exitCode, signal } = result;
  if (error) return [`The command could not be run: ${describeStartFailure(error)}`];
  if (wantedInput) return ['The command was stopped.', describeWantedInput(wantedInput)];
  if (isTimedOut) {
    const question = findOpenQuestion(result.output);
    return [
      `The command was stopped because it ran longer than ${formatDuration(timeoutMs)}.`,
      question && describeOpenQuestion(question),
    ];
  }
  if (aborted) return ['The command was cancelled by the user.'];
  if (signal !== undefined) return [`Ended by ${getSignalName(signal)}`];
  return exitCode ? [`Exit code: ${exitCode}`] : [];
}

function describeWantedInput(wanted: WantedInput): string {
  switch (wanted.kind) {
    case 'answer':
      return describeOpenQuestion(wanted.question);
    case 'lines':
      // An empty prompt adds nothing, which reads "to type, and nobody did"; with `>>>` it reads
      // "to type at ">>>", and nobody did".
      return `It was waiting for somebody to type${wanted.prompt && ` at "${wanted.prompt}"`}, and nobody did. Give it its input with the command: as a file, an option such as -c or -e, a pipe, or <<'EOF'.`;
    case 'keys':
      return 'It took over the screen and was waiting for keys, and nobody pressed any. Use what prints its result and ends: cat instead of a pager, an option for a single run (top -b -n 1), the file tools instead of an editor.';
  }
}

function describeOpenQuestion(question: string): string {
  return `It was waiting for an answer to "${question}", and nobody gave one. Pass a flag that answers, such as --yes, or give the answer as its input.`;
}

function isFailure({ command, result, isTimedOut, wantedInput }: FinishedCommand): boolean {
  if (result.error || isTimedOut || wantedInput) return true;
  // Who cancels a command knows why it ended.
  if (result.aborted) return false;
  // The command is passed along with its code because a code other than 0 is not an error for
  // every program: `grep` ends with 1 when it finds nothing.
  return result.signal !== undefined || isShellExitError(command, result.exitCode);
}

/** A last line such as `Overwrite? [y/N]`. */
function findOpenQuestion(output: string): string | undefined {
  // Without a line break `lastIndexOf` gives -1, so the slice starts at 0 and takes the whole
  // output. If the output ends with a line break, the last line is empty and the pattern, which
  // needs one character, finds no question.
  const last = output.slice(output.lastIndexOf('\n') + 1).trim();
  return last.length <= MAX_QUESTION_LENGTH && /[?:\])]$/.test(last) ? last : undefined;
}

function joinLines(lines: ReadonlyArray<string | undefined>): string {
  // Drops empty strings as well as `undefined`, so callers can pass optional lines without leaving
  // gaps.
  return lines.filter(Boolean).join('\n');
}

const TIMEOUT_ADVICE =
  'Run what does not end by itself, such as a server or a watcher, with is_background: true. For work that takes longer, pass a larger timeout.';
const MAX_QUESTION_LENGTH = 200;
const NO_OUTPUT = '(no output)';
const LONG_RUN_MS = 60_000;
