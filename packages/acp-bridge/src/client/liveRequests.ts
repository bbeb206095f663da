/** What an agent may do in a spoken call. Each handler is looked up anew: the call may have ended. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { BridgeState } from '../bridge/bridgeState.ts';
import {
  LIVE_TASK_TOOL_NAMES,
  MAX_LIVE_SCREEN_CONTEXT_TEXT_CHARS,
  MAX_LIVE_SPEAK_TO_USER_MESSAGE_CHARS,
} from '../protocol/bridgeOptions.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../protocol/extMethods.ts';
import type { AgentRequestRow } from './agentRequests.ts';
import { internalError, invalidParams, methodNotFound } from './requestRefusals.ts';

/**
 * These names are the computed keys of the table below, which is built while the module loads, so
 * they must be set before it. `CONTEXT_LIMITS` may stand at the end, since it is read only when a
 * function is called.
 */
const { liveCaptureScreenContext, liveSpeakToUser, liveTaskTool } = SERVE_CONTROL_EXT_METHODS;
/**
 * Tells only that there is a live service as a whole. A single handler may still be absent, so
 * each `answer` checks for its own and otherwise refuses with -32601.
 */
const isOffered = ({ options }: BridgeState) => options.services?.live !== undefined;
const getHandlers = ({ options }: BridgeState) => options.services?.live ?? {};

export const LIVE_REQUESTS: Readonly<Record<string, AgentRequestRow>> = {
  [liveCaptureScreenContext]: {
    isOffered,
    callerRefusal: '`callerSessionId` is required and must name a session owned by this connection',
    async answer(state, { sessionId }) {
      const { captureScreenContext } = getHandlers(state);
      if (!captureScreenContext) throw methodNotFound(liveCaptureScreenContext);
      return readScreenContext(await captureScreenContext(sessionId));
    },
  },
  [liveTaskTool]: {
    isOffered,
    callerRefusal: 'Invalid Live task-tool request.',
    answer(state, { sessionId }, params) {
      const { runTaskTool } = getHandlers(state);
      if (!runTaskTool) throw methodNotFound(liveTaskTool);
      // `find` gives back the entry of the list and not the text of the agent, which narrows the
      // type to a known tool name. A missing or unlisted name gives undefined and is refused
      // below.
      const name = LIVE_TASK_TOOL_NAMES.find(each => each === readText(params, 'name'));
      const args = readMember(params, 'arguments');
      if (!name || !isRecord(args)) throw invalidParams('Invalid Live task-tool request.');
      return runTaskTool(sessionId, name, args);
    },
  },
  [liveSpeakToUser]: {
    isOffered,
    callerRefusal: 'Invalid Live speak-to-user request.',
    async answer(state, { sessionId }, params) {
      const { speakToUser } = getHandlers(state);
      if (!speakToUser) throw methodNotFound(liveSpeakToUser);
      const message = readText(params, 'message') ?? '';
      // A message of blanks alone is refused, but one that passes goes on untrimmed. The limit
      // counts UTF-16 units, and a message of exactly that length still passes.
      if (!message.trim() || message.length > MAX_LIVE_SPEAK_TO_USER_MESSAGE_CHARS) {
        throw invalidParams('Invalid Live speak-to-user request.');
      }
      await speakToUser(sessionId, message);
      return { accepted: true };
    },
  },
};

export function readScreenContext(result: unknown): Record<string, string> {
  const context: Record<string, string> = {};
  // The loop goes over the limits and not over the result, so a member that has no limit here
  // never reaches the agent.
  for (const [name, [min, max]] of Object.entries(CONTEXT_LIMITS)) {
    // Only the window title may be missing. `accessibilityText` may be empty too, yet it has to be
    // there as a string.
    const value =
      readMember(result, name) ?? (min === 0 && name === 'windowTitle' ? '' : undefined);
    if (typeof value !== 'string' || value.length < min || value.length > max) {
      throw internalError('Invalid Vuzovud result.');
    }
    // An empty title is left out, while an empty `accessibilityText` stays in the answer.
    if (value || name !== 'windowTitle') context[name] = value;
  }
  return context;
}

/**
 * Both bounds are inclusive, and a minimum of 1 means that the text must not be empty.
 */
const CONTEXT_LIMITS: Readonly<Record<string, readonly [min: number, max: number]>> = {
  appName: [1, 512],
  windowTitle: [0, 2_048],
  accessibilityText: [0, MAX_LIVE_SCREEN_CONTEXT_TEXT_CHARS],
  screenshotPath: [1, 4_096],
};
