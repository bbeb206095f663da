/** How a run that can't go on reports it, once, and ends the process. */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isMissingApproval } from '@tarn-code/core/permissions/toolCallGate';
import { exitAfterCleanup, runExitCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';
import { parseAndFormatApiError } from '@tarn-code/core/utils/errors/apiErrorText';
import {
  AlreadyReportedError,
  FatalBudgetExceededError,
  FatalCancellationError,
  FatalError,
  FatalTurnLimitedError,
} from '@tarn-code/core/utils/errors/fatalErrors';
import { readMember } from '@tarn-code/core/utils/json/members';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { JsonFormatter } from './jsonFormatter.ts';

type ReportingConfig = Pick<Config, 'getOutputFormat' | 'getAuthType'>;

/** Ends the process, or throws for the entry, which then ends it without a further word. */
export async function handleError(
  error: unknown,
  config: ReportingConfig,
  customErrorCode?: string | number,
): Promise<never> {
  const isReported = error instanceof AlreadyReportedError;
  const code = customErrorCode ?? extractErrorCode(error);
  if (config.getOutputFormat() === 'json') {
    const shown = error instanceof Error ? error : new Error(getBareMessage(error));
    writeStderrLine(new JsonFormatter().formatError(shown, code));
    return exitAfterCleanup(toExitStatus(code));
  }
  if (!isReported) writeStderrLine(describeError(error, config));
  await runExitCleanup();
  throw isReported ? error : new AlreadyReportedError(error, toExitStatus(code));
}

/** For the user: a provider's refusal with what can be done about it, our own errors as they are. */
export function describeError(error: unknown, config: Pick<Config, 'getAuthType'>): string {
  return error instanceof FatalError
    ? error.message
    : parseAndFormatApiError(error, config.getAuthType());
}

export function handleCancellationError(config: ReportingConfig): Promise<never> {
  return exitWith(new FatalCancellationError(CANCELLED_MESSAGE), config);
}

export const CANCELLED_MESSAGE = 'Operation cancelled.';

export function handleMaxTurnsExceededError(
  config: ReportingConfig & Pick<Config, 'getJsonSchema'>,
): Promise<never> {
  return exitWith(createTurnLimitError(config), config);
}

export function createTurnLimitError(config: Pick<Config, 'getJsonSchema'>): FatalTurnLimitedError {
  return new FatalTurnLimitedError(
    config.getJsonSchema() ? `${MAX_TURNS_MESSAGE}\n${SCHEMA_NOTE}` : MAX_TURNS_MESSAGE,
  );
}

/** Whoever asks for a value can do nothing with a text. */
export function createMissingValueError(): FatalError {
  return new FatalError(`The model has handed in no value.\n${SCHEMA_NOTE}`);
}

const MAX_TURNS_MESSAGE =
  'Stopped: the session has reached its limit of turns (--max-session-turns).';
const SCHEMA_NOTE =
  "Note: --json-schema is active. If the model never called structured_output, verify it isn't denied by permissions.deny / --exclude-tools and that the schema is satisfiable.";

export function handleBudgetExceededError(
  config: ReportingConfig,
  { message }: { message: string },
): Promise<never> {
  return exitWith(new FatalBudgetExceededError(message), config);
}

function exitWith(error: FatalError, config: ReportingConfig): Promise<never> {
  const isJson = config.getOutputFormat() === 'json';
  writeStderrLine(isJson ? new JsonFormatter().formatError(error, error.exitCode) : error.message);
  return exitAfterCleanup(error.exitCode);
}

/** The run goes on: the model is told, too. */
export function handleToolError(
  toolName: string,
  toolError: Error,
  config: Pick<Config, 'isInteractive' | 'getOutputFormat'>,
  errorType?: ToolErrorType,
  resultDisplay?: string,
): void {
  const isUnapproved =
    errorType === ToolErrorType.EXECUTION_DENIED && isMissingApproval(toolError.message);
  if (isUnapproved && !config.isInteractive() && config.getOutputFormat() === 'text') {
    // It names the rule that allows just this call, and nothing else.
    writeStderrLine(toolError.message);
    writeStderrLine(
      `Warning: Tool "${toolName}" requires user approval but cannot execute in non-interactive mode.
To enable automatic tool execution, use the -y flag (YOLO mode):
Example: tarn -p 'your prompt' -y
`,
    );
  }
  log.error(`Error executing tool ${toolName}: ${resultDisplay ?? toolError.message}`);
}

export function extractErrorCode(error: unknown): string | number {
  const exitCode = readMember(error, 'exitCode');
  if (typeof exitCode === 'number') return exitCode;
  const code = readMember(error, 'code') ?? readMember(error, 'status');
  if (code === undefined || code === null) return 1;
  return typeof code === 'number' ? code : String(code);
}

/** The system keeps only 8 bits of a status: without this, a failure with code 256 would be none. */
export function toExitStatus(code: unknown): number {
  return typeof code === 'number' && Number.isInteger(code) && code >= 1 && code <= 255 ? code : 1;
}

/** The bare message, without causes. */
function getBareMessage(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error);
  const message = readMember(error, 'message');
  if (typeof message === 'string') return message;
  try {
    return JSON.stringify(error) ?? String(error);
  } catch {
    return String(error);
  }
}

const log = createDebugLogger('HEADLESS');
