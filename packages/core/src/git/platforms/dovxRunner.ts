/** Starts the command-line tool of the code platform Dova. */
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { execCommand } from '../../utils/process/processRunner.ts';
import { truncateCodePoints } from '../../utils/text/formatters.ts';
import { gitEnv } from '../gitRunner.ts';
import { DOVX_DOWNLOAD_URL } from './platformHosts.ts';
import { execPlatformTool, readToolText } from './platformTool.ts';

/** The tool is not there, or too old. */
export class DovaCliUnavailableError extends Error {
  override readonly name = 'DovaCliUnavailableError';
}

/** A call has failed, or its output is of no use. */
export class DovaCommandError extends Error {
  override readonly name = 'DovaCommandError';
}

export async function runDovxJson(dovxArguments: readonly string[]): Promise<unknown> {
  let output: string;
  try {
    const command = [...dovxArguments, '--format', 'json'];
    const options = { env: gitEnv(), timeout: DOVX_TIMEOUT_MS, maxBuffer: DOVX_MAX_BUFFER };
    output = (await execCommand(DOVX, command, options)).stdout;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) throw new DovaCliUnavailableError(NOT_INSTALLED);
    const said = parseJson(readText(error, 'stdout') ?? '');
    throw new DovaCommandError(isErrorObject(said) ? readMessage(said) : dovxErrorMessage(error));
  }
  const value = parseJson(output);
  if (value === undefined) throw new DovaCommandError('dovx returned non-JSON output');
  if (isErrorObject(value)) throw new DovaCommandError(readMessage(value));
  return value;
}

export function dovxErrorMessage(error: unknown): string {
  if (readMember(error, 'killed') === true)
    return `dovx timed out after ${DOVX_TIMEOUT_MS / 1_000}s`;
  const text =
    readText(error, 'stderr')?.trim() || (error instanceof Error ? error.message : String(error));
  return truncateCodePoints(text.replace(/\s+/g, ' ').trim(), DOVX_ERROR_MESSAGE_MAX);
}

/** Looks once in a process. A tool that does not answer in time may do so at the next call. */
export async function checkDovxAvailable(): Promise<void> {
  if (isVerified) return;
  let output: string;
  try {
    const options = { env: gitEnv(), timeout: DOVX_VERSION_TIMEOUT_MS };
    output = (await execCommand(DOVX, ['--version'], options)).stdout;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) throw new DovaCliUnavailableError(NOT_INSTALLED);
    return;
  }
  assertDovxVersion(output);
  isVerified = true;
}

let isVerified = false;

export function assertDovxVersion(output: string): void {
  const found = readVersion(output);
  const minimum = readVersion(DOVX_MIN_VERSION);
  if (!found || !minimum) return;
  const difference = found.map((part, index) => part - (minimum[index] ?? 0)).find(Boolean) ?? 0;
  if (difference >= 0) return;
  const [line = ''] = output.split('\n');
  throw new DovaCliUnavailableError(
    `dovx ${DOVX_MIN_VERSION}+ is required (found ${line.trim()}); upgrade from ${DOVX_DOWNLOAD_URL}`,
  );
}

function readVersion(text: string): number[] | undefined {
  return /(\d{1,9})\.(\d{1,9})\.(\d{1,9})/.exec(text)?.slice(1).map(Number);
}

/** Blocks until the tool has ended: for short processes with one job. */
export function execDovx(
  dovxArguments: readonly string[],
  retriesTransientErrors: boolean,
): string {
  return readToolText(execDovxForBytes(dovxArguments, retriesTransientErrors));
}

/** Likewise, for output in which each blank counts, and that may be no UTF-8. */
export function execDovxForBytes(
  dovxArguments: readonly string[],
  retriesTransientErrors: boolean,
): Buffer {
  const options = { env: gitEnv(), timeoutMs: DOVX_TIMEOUT_MS, retriesTransientErrors };
  return execPlatformTool(DOVX, dovxArguments, options);
}

const DOVX = 'dovx';
const DOVX_MIN_VERSION = '1.0.0';
const DOVX_TIMEOUT_MS = 30_000;
const DOVX_VERSION_TIMEOUT_MS = 5_000;
const DOVX_MAX_BUFFER = 10 * 1_024 * 1_024;
const DOVX_ERROR_MESSAGE_MAX = 300;
const NOT_INSTALLED = 'dovx CLI not installed; install it and run `dovx auth login`';

/** Also comes with a status that stands for success. */
function isErrorObject(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && (value['error'] !== undefined || value['success'] === false);
}

function readMessage(value: Record<string, unknown>): string {
  return readText(value, 'message') || readText(value['error'], 'message') || 'dovx command failed';
}
