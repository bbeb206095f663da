/** What is said in a session, and how it works. */
import { randomUUID } from 'node:crypto';
import { APPROVAL_MODES } from '@tarn-code/core/config/approvalMode';
import { readMember } from '@tarn-code/core/utils/json/members';
import { admitPromptMeta } from '../channels/workers/channelWorkerPromptAuthorization.ts';
import { RequestError } from '../http/requestParsing.ts';
import { admitPrompt } from '../sessions/promptAdmission.ts';
import { parseOptionalText, parsePromptBlocks } from '../sessions/sessionRequestParsing.ts';
import { assertModeFitsTrust } from '../workspaces/untrustedWorkspace.ts';
import type { SessionCall } from './acpCall.ts';
import { describeSession, MODE_OPTION_ID, pickRoutableOptions } from './sessionMethods.ts';

/** The answer comes behind the last update, and the turn goes on when its client leaves. */
export async function prompt({
  runtime,
  connection,
  sessionId,
  params,
  context,
  signal,
}: SessionCall): Promise<object> {
  const { bridge } = runtime;
  // Made here and not taken from the answer, so that takeBack can name the prompt while sendPrompt
  // is still pending.
  const promptId = randomUUID();
  const _meta = admitPromptMeta(params['_meta'], runtime.workspaceCwd);
  // Parsed before the listener is added, so a refused prompt leaves none behind.
  const request = { prompt: parsePromptBlocks(params['prompt']), _meta };
  const takeBack = () => {
    // With the connection destroyed the prompt is left alone and the turn goes on; it is taken
    // back only when the signal aborts while the connection stands.
    const isWanted = !connection.isDestroyed && bridge.hasSession(sessionId);
    if (isWanted) bridge.removePendingPrompt(sessionId, promptId, context);
  };
  signal.addEventListener('abort', takeBack, { once: true });
  try {
    // The await matters: without it the finally block would drop the listener at once, and a
    // rejection would slip past the catch.
    return await admitPrompt(runtime, sessionId, () =>
      bridge.sendPrompt(sessionId, request, undefined, { ...context, promptId }),
    );
  } catch (error) {
    // A cancelled turn is a normal result for the client, not an error.
    if (error instanceof DOMException && error.name === 'AbortError') {
      return { stopReason: 'cancelled' };
    }
    throw error;
  } finally {
    signal.removeEventListener('abort', takeBack);
  }
}

/** What the client has sent and still waits is taken back; else the turn that runs is stopped. */
export function cancel({ runtime: { bridge }, sessionId, context }: SessionCall): void {
  const own = bridge
    .getPendingPrompts(sessionId, context)
    .filter(({ originatorClientId }) => originatorClientId === context.clientId);
  const waiting = own.filter(({ state }) => state === 'queued');
  for (const { promptId } of waiting) bridge.removePendingPrompt(sessionId, promptId, context);
  // With one prompt running and one queued, 1 < 2 holds and the turn is stopped too. With two
  // queued, 2 < 2 fails and the turn of another client goes on. With none of its own, the client
  // stops whatever runs.
  if (waiting.length < own.length || own.length === 0) bridge.cancelSession(sessionId, context);
}

export async function setMode(call: SessionCall): Promise<object> {
  await changeMode(call, call.params['modeId']);
  return {};
}

export function setModel({ runtime, sessionId, params, context }: SessionCall): Promise<object> {
  const modelId = parseOptionalText(params, 'modelId');
  if (modelId === undefined) throw new RequestError('`modelId` is required');
  return runtime.bridge.setSessionModel(sessionId, { modelId }, context);
}

/**
 * Shared by setMode and setConfigOption, so both ways to a mode pass the same checks before the
 * bridge is asked.
 */
async function changeMode(
  { runtime, sessionId, context }: SessionCall,
  given: unknown,
): Promise<void> {
  // Compares with the known modes without conversion, so a missing or non-string value is refused
  // as well.
  const mode = APPROVAL_MODES.find(each => each === given);
  if (!mode) throw new RequestError(`There is no mode ${JSON.stringify(given)}.`);
  assertModeFitsTrust(runtime, mode);
  await runtime.bridge.setSessionApprovalMode(sessionId, mode, {}, context);
}

export async function setConfigOption(call: SessionCall): Promise<object> {
  const { runtime, sessionId, params, context } = call;
  const { configId, value } = params;
  if (typeof configId !== 'string') throw new RequestError('`configId` is required');
  if (configId === MODE_OPTION_ID) {
    await changeMode(call, value);
    // Changing the mode returns no options, so they are read anew. If that read fails, the client
    // gets an empty list.
    const state = await describeSession(call, sessionId);
    return { configOptions: readMember(state, 'configOptions') ?? [] };
  }
  const answer = await runtime.bridge.setSessionConfigOption(
    sessionId,
    { configId, value },
    context,
  );
  // The filtered list has to come after the spread, or the full one from the answer would replace
  // it.
  return { ...answer, configOptions: pickRoutableOptions(answer.configOptions) ?? [] };
}
