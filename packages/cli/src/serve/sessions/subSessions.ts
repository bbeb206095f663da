/** Sessions that the model starts beside its own. The session that has started one hears of its end. */

import { randomUUID } from 'node:crypto';
import type { AcpSessionBridge } from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import type { SubSessionRequest } from '@tarn-code/acp-bridge/client/subSessionRequest';
import { AcpRequestError } from '@tarn-code/acp-bridge/errors/acpRequestError';
import { SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { buildTaskNotification } from '@tarn-code/core/agents/background/taskNotification';
import { isStricterMode, readApprovalMode } from '@tarn-code/core/config/approvalMode';
import { isInWorktree } from '@tarn-code/core/sessions/store/projectMembership';
import { awaitSentCompletionAcceptance } from '@tarn-code/core/tools/subSession/completionDelivery';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getUserSettingsPath } from '../../config/settings/settingsPaths.ts';
import { readJsonObject } from '../../config/trust/trustPolicySnapshot.ts';
import type { DaemonOptions } from '../runner/serveOptions.ts';
import { hostedService } from '../services/hostedService.ts';
import { type SubSessionCaps, subSessionConcurrencyCapsFromSettings } from './subSessionCaps.ts';

export interface SubSessionHost {
  workspaceCwd: string;
  /** Its sessions work in the folder of the one that has started them, and in no other. */
  hasOwnFolders?: boolean;
  /**
   * Each step asks for the bridge anew instead of keeping one.
   */
  getBridge: () => AcpSessionBridge;
  /** Of the whole daemon. */
  getPlaces: () => Promise<SubSessionPlaces>;
  log: (line: string) => void;
}

/** Counts those that are at work. One that has ended stays open for its user, and takes no place. */
export class SubSessionPlaces {
  private readonly callers: string[] = [];
  private readonly caps: SubSessionCaps;

  /**
   * A limit that is missing from `caps` keeps its default: `{ maxConcurrentTotal: 9 }` gives 4 for
   * each caller and 9 in all. A key that is present but undefined would overwrite the default, so
   * it has to be left out.
   */
  constructor(caps: Partial<SubSessionCaps> = {}) {
    this.caps = { ...DEFAULT_CAPS, ...caps };
  }

  /** Gives what frees the place. */
  take(callerId: string): () => void {
    const { maxConcurrentPerCaller, maxConcurrentTotal } = this.caps;
    const own = this.callers.filter(each => each === callerId).length;
    // Both limits are checked before anything is stored, so a refused call takes no place. Nothing
    // waits between the checks and the `push`, so two requests can't both get the last place.
    if (own >= maxConcurrentPerCaller) {
      throw refuseSubSession(
        `This session already has ${own} others at work, and may have no more. Wait until one of them has ended.`,
      );
    }
    if (this.callers.length >= maxConcurrentTotal) {
      throw refuseSubSession('Too many sessions are at work. Wait until one of them has ended.');
    }
    this.callers.push(callerId);
    // The entries of one caller are equal strings, so it doesn't matter which of them goes. Call
    // this only once for each place: after that `indexOf` would find another place of the same
    // caller, or give -1, with which `splice` removes the last entry of the list.
    return () => this.callers.splice(this.callers.indexOf(callerId), 1);
  }
}

const DEFAULT_CAPS: SubSessionCaps = { maxConcurrentPerCaller: 4, maxConcurrentTotal: 16 };

/** One for the whole daemon, whose workspaces share its options. Only the user's own settings count. */
export const subSessionPlaces = hostedService(
  'places of sub-sessions',
  async (_options: DaemonOptions) => {
    const { value } = await readJsonObject(getUserSettingsPath(), MAX_SETTINGS_BYTES, false);
    return new SubSessionPlaces(subSessionConcurrencyCapsFromSettings(readMember(value, 'serve')));
  },
);

const MAX_SETTINGS_BYTES = 4 * 1024 * 1024;

/** The hint is what the model reads. */
function refuseSubSession(hint: string): AcpRequestError {
  return new AcpRequestError(-32602, hint, { errorKind: 'sub_session_refused', hint });
}

/**
 * The place is held from before the session is opened until its first prompt has ended. With
 * `wait` the caller gets the stop reason as the answer; without it the id comes back at once, and
 * the end is sent later as a notification.
 */
export async function createSubSession(
  host: SubSessionHost,
  callerId: string,
  request: SubSessionRequest,
): Promise<{ sessionId: string; stopReason?: string }> {
  // A refusal is thrown here, before a session exists that would have to be closed.
  const free = (await host.getPlaces()).take(callerId);
  let turn: Promise<SubSessionEnd>;
  let sessionId: string;
  try {
    sessionId = await openSession(host, callerId, request);
    // From here on the turn itself frees the place. `runPrompt` is async, so its failures reject
    // `turn` and don't throw here; the `catch` below therefore runs only when the opening has
    // failed, and the place is never freed twice.
    turn = runPrompt(host, sessionId, request.prompt).finally(free);
  } catch (error) {
    free();
    throw error;
  }
  if (request.wait) {
    // A prompt that fails doesn't throw here: it comes back with the stop reason `error`.
    const { stopReason } = await turn;
    return { sessionId, ...(stopReason !== undefined && { stopReason }) };
  }
  // Nobody waits for this chain, so it needs its own `catch`; without it a notification that fails
  // would be an unhandled rejection.
  void turn
    .then(end => tellCaller(host, callerId, request, { sessionId, ...end }))
    .catch(error =>
      host.log(`the end of session ${sessionId} was not told: ${getErrorMessage(error)}`),
    );
  return { sessionId };
}

async function openSession(
  { workspaceCwd, hasOwnFolders, getBridge }: SubSessionHost,
  callerId: string,
  { approvalMode, cwd, name }: SubSessionRequest,
): Promise<string> {
  const bridge = getBridge();
  const { sessionId } = await bridge.spawnOrAttach({
    workspaceCwd,
    sourceType: 'sub_session',
    sourceId: callerId,
    parentSessionId: callerId,
    approvalMode: chooseMode(bridge.getSessionSummary(callerId).currentApprovalMode, approvalMode),
  });
  try {
    // Two sessions can't share a worktree.
    const isElsewhere = cwd !== undefined && cwd !== workspaceCwd && !isInWorktree(cwd);
    // The session is opened in the folder of the workspace first and moved afterwards. Where a
    // condition doesn't hold, the wanted folder is passed over without an error.
    if (isElsewhere && !hasOwnFolders) await bridge.changeSessionCwd(sessionId, { path: cwd });
    if (name) await bridge.updateSessionMetadata(sessionId, { displayName: name });
  } catch (error) {
    // A session that is only half set up is not left open. A failure to close it is swallowed, so
    // that the caller sees the first error.
    await bridge.closeSession(sessionId).catch(() => {});
    throw error;
  }
  return sessionId;
}

/** The caller may have become stricter since it has asked. */
function chooseMode(ofCaller: string | undefined, wanted: string | undefined): string | undefined {
  const [limit, mode] = [readApprovalMode(ofCaller), readApprovalMode(wanted)];
  // The wanted mode counts only if it is stricter than that of the caller. An equal, looser or
  // unreadable one gives the caller's mode, and without a readable mode of the caller the result
  // is undefined, whatever was wanted.
  return limit && mode && isStricterMode(mode, limit) ? mode : limit;
}

/**
 * `result` is the text of the answer where it could be read, and the error message when the status
 * is `failed`.
 */
interface SubSessionEnd {
  status: 'completed' | 'cancelled' | 'failed';
  stopReason?: string;
  result?: string;
}

async function runPrompt(
  { getBridge }: SubSessionHost,
  sessionId: string,
  text: string,
): Promise<SubSessionEnd> {
  const bridge = getBridge();
  // The same id goes with the prompt and with the question about its turn, so the text that is
  // read belongs to this prompt.
  const promptId = randomUUID();
  try {
    const prompt = [{ type: 'text', text }];
    const options = { promptId, isByAgent: true };
    const answer = await bridge.sendPrompt(sessionId, { prompt }, undefined, options);
    const stopReason = readText(answer, 'stopReason') ?? 'end_turn';
    // The text of the answer is asked for separately. If that fails, only `result` is missing, and
    // the turn still counts as completed.
    const turn = await bridge.getSessionTurnStatus(sessionId, {}, promptId).catch(() => undefined);
    const result = readText(turn, 'resultText');
    return {
      status: stopReason === 'cancelled' ? 'cancelled' : 'completed',
      stopReason,
      ...(result !== undefined && { result }),
    };
  } catch (error) {
    return { status: 'failed', stopReason: 'error', result: getErrorMessage(error) };
  }
}

/** A caller that was closed meanwhile is opened for it. One that was deleted wants to hear of nothing. */
async function tellCaller(
  { getBridge }: SubSessionHost,
  callerId: string,
  { name, toolUseId }: SubSessionRequest,
  { sessionId: taskId, status, result }: SubSessionEnd & { sessionId: string },
): Promise<void> {
  const bridge = getBridge();
  // A session named `docs` gives `docs: completed`; without a name its id stands there.
  const summary = `${name ?? taskId}: ${status}`;
  const notification = {
    taskId,
    kind: 'agent',
    status,
    ...(toolUseId !== undefined && { toolUseId }),
    modelText: buildTaskNotification({
      taskId,
      ...(toolUseId !== undefined && { toolUseId }),
      kind: 'session',
      status,
      summary,
      ...(result !== undefined && { result }),
    }),
    displayText: summary,
    ...(name !== undefined && { label: name }),
  };
  // This is a function because it may be needed twice, and each try then gets a fresh deadline of
  // ten minutes.
  const send = () =>
    awaitSentCompletionAcceptance(
      {
        enqueueBackgroundNotification: async given => {
          try {
            return await bridge.enqueueBackgroundNotification(callerId, given);
          } catch (error) {
            // A caller that isn't open is no failure yet: the empty answer leaves room for opening
            // it below. Other errors end the delivery.
            if (error instanceof SessionNotFoundError) return undefined;
            throw error;
          }
        },
      },
      { parentId: callerId, taskId },
      notification,
      { signal: new AbortController().signal, deadline: Date.now() + DELIVERY_MS },
    );
  // Whatever is not `accepted` leads to one resume and one more try, whose outcome isn't looked
  // at. If the resume throws, `createSubSession` logs it.
  if ((await send()) === 'accepted') return;
  await bridge.restoreSession('resume', { sessionId: callerId });
  await send();
}

const DELIVERY_MS = 10 * 60_000;
