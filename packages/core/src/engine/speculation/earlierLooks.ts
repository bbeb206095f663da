/**
 * A proposal can stand in the input for an hour. A user who has changed something since does not want to hear
 * what was there before.
 */
import { readFile, rm, stat } from 'node:fs/promises';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { readText } from '../../utils/json/members.ts';
import type { Part } from '../content/contentTypes.ts';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';
import { convertToFunctionResponse } from '../scheduler/toolResponses.ts';
import type { Speculation } from './speculationRunner.ts';
import { WRITE_TOOLS } from './speculationVerdict.ts';

type Looks = Pick<Speculation, 'calls' | 'own' | 'overlayFs'>;

/** Whether a call of the work would find something else now. Asked before its files are written. */
export async function hasSeenOtherState(work: Looks, signal: AbortSignal): Promise<boolean> {
  const inTime = AbortSignal.any([signal, AbortSignal.timeout(MAX_MS)]);
  const checks = [...work.calls.values()].map(async call => {
    const { name } = call.request;
    if (!call.invocation || WRITE_TOOLS.has(name)) return true;
    const isFileKnown = name === ToolNames.READ_FILE && call.status === 'success';
    return isFileKnown ? isSameFile(work, call) : givesTheSame(call, inTime);
  });
  return !(await Promise.all(checks)).every(Boolean);
}

/** The prompt can still go out as usual, which is better than a long wait for what should be there. */
const MAX_MS = 3_000;

async function isSameFile(
  { own, overlayFs }: Looks,
  { invocation }: CompletedToolCall,
): Promise<boolean> {
  if (!own || own.getFileReadCacheDisabled()) return true;
  for (const { path } of invocation?.toolLocations() ?? []) {
    // A copy was made of what the work has changed, and that is compared by itself.
    if ((await overlayFs.locate(path)) !== path) continue;
    const file = await stat(path, { bigint: true }).catch(() => undefined);
    const state = file && own.getFileReadCache().check(file).state;
    if (state !== 'fresh' && state !== 'unverifiable') return false;
  }
  return true;
}

/** Searches and commands that only read can be run once more. */
async function givesTheSame(
  { request: { name, callId }, status, invocation, response }: CompletedToolCall,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    const result = await invocation?.execute(signal);
    if (!result || signal.aborted) return false;
    const { persistedOutputFiles: files = [] } = result;
    const now = await readOutput(convertToFunctionResponse(name, callId, result.llmContent), files);
    for (const file of files) await rm(file, { force: true });
    if (status !== 'success' || result.error) return status !== 'success' && !!result.error;
    return now === (await readOutput(response.responseParts, response.persistedOutputFiles));
  } catch {
    return status !== 'success' && !signal.aborted;
  }
}

/** Of a long output the model got only a part, and the name of a file with all of it. */
async function readOutput(
  parts: readonly Part[],
  [file]: readonly string[] = [],
): Promise<string | undefined> {
  if (file !== undefined) return readFile(file, 'utf8');
  const answer = parts.find(part => part.functionResponse)?.functionResponse;
  return readText(answer?.response, 'output');
}
