/** What the program makes of a hook's exit code and texts. */
import { readHookOutput } from '../hookOutputs.ts';
import {
  getHookId,
  type HookConfig,
  type HookEventName,
  type HookExecutionResult,
  type HookOutput,
} from '../hookTypes.ts';

export const EXIT_CODE_SUCCESS = 0;
export const EXIT_CODE_NON_BLOCKING_ERROR = 1;

export class HookTimeoutError extends Error {
  override readonly name = 'HookTimeoutError';

  constructor(timeoutMs: number) {
    super(`Hook timed out after ${timeoutMs}ms`);
  }
}

export class HookCancelledError extends Error {
  override readonly name = 'HookCancelledError';

  constructor() {
    super('Hook execution cancelled (aborted)');
  }
}

/** Replaces the hook's own limit. */
export const DEFAULT_HOOK_TIMEOUT = 60_000;

export function getHookTimeout({ timeout }: HookConfig): number {
  const isGiven = typeof timeout === 'number' && timeout > 0;
  return isGiven ? Math.min(timeout, MAX_TIMER_MS) : DEFAULT_HOOK_TIMEOUT;
}

/** A longer timer would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

export type HookVerdict = Pick<HookExecutionResult, 'success' | 'outcome' | 'output'>;

/** Any exit code but 0 and 1 blocks, whatever the hook has printed or not printed. */
export function readExit(
  hook: HookConfig,
  eventName: HookEventName,
  exitCode: number,
  stdout: string,
  stderr: string,
): HookVerdict {
  const answer = parseAnswer(stdout);
  const texts = { stdout: stdout.trim(), stderr: stderr.trim() };
  if (exitCode === EXIT_CODE_SUCCESS || exitCode === EXIT_CODE_NON_BLOCKING_ERROR) {
    const isWarning = exitCode === EXIT_CODE_NON_BLOCKING_ERROR;
    const text = isWarning ? texts.stderr || texts.stdout : texts.stdout;
    const said = text ? convertPlainTextToHookOutput(text, exitCode) : undefined;
    const output = isWarning
      ? withoutApproval(said, eventName)
      : (answer ?? withoutApproval(said, eventName));
    return { success: true, outcome: 'success', ...(output && { output }) };
  }
  const reason =
    answer?.reason ||
    texts.stderr ||
    (answer ? '' : texts.stdout) ||
    `Blocked by hook ${getHookId(hook)}.`;
  return {
    success: false,
    outcome: 'blocking',
    output: { ...answer, ...convertPlainTextToHookOutput(reason, exitCode) },
  };
}

/**
 * The model chooses how long its call is, and a guard that quotes the call in its refusal still has to be obeyed. The
 * rest of a long answer is dropped, so JSON can't be read any more.
 */
export const TOO_LONG_ANSWER = {
  decision: 'deny',
  reason: 'The hook has answered with more than can be read, which counts as a refusal.',
} as const satisfies HookOutput;

/** Text that is no JSON says nothing about the call, however long it is. */
export function isCutAnswer(text: string, isCut: boolean): boolean {
  return isCut && text.trimStart().startsWith('{');
}

export function convertPlainTextToHookOutput(text: string, exitCode: number): HookOutput {
  switch (exitCode) {
    case EXIT_CODE_SUCCESS:
      return { decision: 'allow', reason: 'Hook executed successfully', systemMessage: text };
    case EXIT_CODE_NON_BLOCKING_ERROR:
      return {
        decision: 'allow',
        reason: `Non-blocking error: ${text}`,
        systemMessage: `Warning: ${text}`,
      };
    default:
      return { decision: 'deny', reason: text };
  }
}

/** Elsewhere `allow` lets things go on; here it would answer for the user, who never said so. */
export function withoutApproval(
  output: HookOutput | undefined,
  eventName: HookEventName,
): HookOutput | undefined {
  if (!output || eventName !== 'PermissionRequest') return output;
  const { decision: _, ...rest } = output;
  return rest;
}

function parseAnswer(stdout: string): HookOutput | undefined {
  if (!stdout.trim().startsWith('{')) return undefined;
  try {
    return readHookOutput(JSON.parse(stdout.trim()));
  } catch {
    return undefined;
  }
}
