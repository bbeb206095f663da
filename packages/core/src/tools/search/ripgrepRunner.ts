/*
 * Runs ripgrep, and once more with a single thread when the system had none to spare, and turns a
 * failed process into a result that keeps what was printed. `runOnce` sorts the end of a process
 * into success, cancellation or a kind of failure, and that kind decides whether `runRipgrep`
 * tries again. The result of a second run replaces the first one entirely. `recovery` tells what
 * happened on the way.
 */
import { isAbortError, normalizeError } from '../../utils/errors/errors.ts';
import { execCommand } from '../../utils/process/processRunner.ts';
import { type RipgrepSelection, resolveHealthyRipgrep } from './ripgrepSelection.ts';

export type RipgrepFailureKind = 'eagain' | 'max_buffer' | 'timeout' | 'spawn' | 'exit';

export interface RipgrepRecovery {
  selectionMode: RipgrepSelection['mode'];
  retryTriggered: boolean;
  /** Only when there was a second run. */
  retrySucceeded?: boolean;
  /**
   * Also set after a retry that worked, where it names the reason for the retry. A cancelled run
   * has none.
   */
  failureKind?: RipgrepFailureKind;
}

export interface RipgrepResult {
  /** All that was printed, also by a run that failed. */
  stdout: string;
  /** There may be more to find. */
  incomplete: boolean;
  error?: Error;
  recovery: RipgrepRecovery;
}

/**
 * A search that fails gives a result that says so. Patterns for file names are taken from the
 * folder in which it runs.
 */
export async function runRipgrep(
  args: readonly string[],
  signal?: AbortSignal,
  useBuiltin = true,
  folder?: string,
): Promise<RipgrepResult> {
  const selection = await resolveHealthyRipgrep(useBuiltin);
  // Without a program there is no run to describe, so this case throws.
  if (!selection) throw new Error('ripgrep not found.');
  const first = await runOnce(selection.command, args, signal, folder);
  // False when no retry is due and undefined when the arguments already ask for one thread. Either
  // way the first result stands.
  const calmerArgs = first.failureKind === 'eagain' && !signal?.aborted && useOneThread(args);
  if (!calmerArgs) {
    const { failureKind, ...result } = first;
    const recovery = createRecoveryMetadata(selection, { retryTriggered: false, failureKind });
    return { ...result, recovery };
  }
  const { failureKind, ...second } = await runOnce(selection.command, calmerArgs, signal, folder);
  // Finding nothing counts as success here. A cancelled second run has an error, so it counts as
  // failed, though without a kind.
  const retrySucceeded = !second.error;
  const recovery = createRecoveryMetadata(selection, {
    retryTriggered: true,
    retrySucceeded,
    failureKind: retrySucceeded ? 'eagain' : failureKind,
  });
  return { ...second, recovery };
}

export function createRecoveryMetadata(
  { mode }: RipgrepSelection,
  { retryTriggered, retrySucceeded, failureKind }: Omit<RipgrepRecovery, 'selectionMode'>,
): RipgrepRecovery {
  // Leaves out what is undefined. `retrySucceeded` is compared with undefined because false has to
  // be kept.
  return {
    selectionMode: mode,
    retryTriggered,
    ...(retrySucceeded !== undefined && { retrySucceeded }),
    ...(failureKind && { failureKind }),
  };
}

export type ClassifiedRipgrepError =
  { canceled: true } | { canceled: false; failureKind: RipgrepFailureKind };

export function classifyRipgrepError(
  error: unknown,
  stderr: string,
  signal?: AbortSignal,
): ClassifiedRipgrepError {
  // Asked first: a run that the caller ended is no failure of ripgrep and must get neither a kind
  // nor a retry.
  if (signal?.aborted || isAbortError(error)) return { canceled: true };
  return { canceled: false, failureKind: findFailureKind(error, stderr) };
}

function findFailureKind(error: unknown, stderr: string): RipgrepFailureKind {
  const { code, signal }: { code?: unknown; signal?: unknown } = Object(error);
  // Goes before the look at the code, because a run that lacked a thread can end with an ordinary
  // exit code. It would then count as `exit`, which isn't tried again.
  if (isRipgrepThreadEagain(stderr)) return 'eagain';
  if (code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER') return 'max_buffer';
  // Any end by this signal is taken for the time limit, whoever sent it.
  if (signal === 'SIGTERM') return 'timeout';
  // A program that couldn't be started has a named code, such as `ENOENT`; one that ran and failed
  // has a number.
  return typeof code === 'string' ? 'spawn' : 'exit';
}

/** The system had no room for another thread, as in a crowded container. */
export function isRipgrepThreadEagain(stderr: string): boolean {
  const text = stderr.toLowerCase();
  // The number is enough by itself. The words for it also need a thread or worker, since reading a
  // file can fail with the same words.
  if (text.includes('os error 11')) return true;
  const isAboutThreads = text.includes('thread') || text.includes('worker');
  return isAboutThreads && /resource temporarily unavailable|eagain/.test(text);
}

interface Run {
  stdout: string;
  incomplete: boolean;
  error?: Error;
  failureKind?: RipgrepFailureKind;
}

async function runOnce(
  command: string,
  args: readonly string[],
  signal: AbortSignal | undefined,
  folder: string | undefined,
): Promise<Run> {
  const options = { signal, cwd: folder, timeout: RUN_TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES };
  try {
    const { stdout } = await execCommand(command, args, options);
    return { stdout, incomplete: false };
  } catch (error) {
    const { code, stdout, stderr } = readFailure(error);
    // ripgrep ends with 1 when nothing matched, which is a complete answer. Left to the
    // classification, each search without matches would be reported as failed.
    if (code === NO_MATCHES) return { stdout, incomplete: false };
    const failure = classifyRipgrepError(error, stderr, signal);
    if (failure.canceled) return { stdout, incomplete: true, error: normalizeError(error) };
    const { failureKind } = failure;
    // Kinds without a text of their own are described by what ripgrep wrote to stderr, and by the
    // caught error if that is blank.
    const message = FAILURE_TEXTS[failureKind] ?? stderr.trim();
    const described = message ? new Error(message) : normalizeError(error);
    return { stdout, incomplete: true, error: described, failureKind };
  }
}

function readFailure(error: unknown): { code: unknown; stdout: string; stderr: string } {
  const { code, stdout, stderr }: Record<string, unknown> = Object(error);
  // A process that never started may have no output at all; the empty string lets callers use the
  // text without a check.
  const asText = (value: unknown) => (typeof value === 'string' ? value : '');
  return { code, stdout: asText(stdout), stderr: asText(stderr) };
}

/** Nothing when that was tried already. */
function useOneThread(args: readonly string[]): string[] | undefined {
  // Goes in front, because behind the `--` of a search it would be read as a path.
  return args.includes(ONE_THREAD) ? undefined : [ONE_THREAD, ...args];
}

const ONE_THREAD = '--threads=1';
const NO_MATCHES = 1;
const RUN_TIMEOUT_MS = 20_000;
const MAX_OUTPUT_BYTES = 20 * 1024 * 1024;
/**
 * These texts spell out the two limits above, so they have to change together.
 */
const FAILURE_TEXTS: Partial<Record<RipgrepFailureKind, string>> = {
  max_buffer: 'There was more than 20 MiB of matching lines.',
  timeout: 'It took longer than 20 seconds.',
};
