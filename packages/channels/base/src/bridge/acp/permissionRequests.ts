/*
 * Turns each permission question of the agent into a promise that stays pending until somebody
 * decides. An answer, a timeout, an abort by the agent and a cancelled session all end in
 * `respond`, which settles the promise and tells the listener. The map of open questions decides
 * who comes first: whoever removes the entry settles it, and later attempts get `false`.
 */
import { randomUUID } from 'node:crypto';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type {
  PermissionOption,
  PermissionRequestEvent,
  PermissionResponse,
} from '../channelBridge.ts';

export interface PermissionListener {
  onRequest: (event: PermissionRequestEvent) => void;
  onResolved: (event: { requestId: string; outcome: PermissionResponse['outcome'] }) => void;
}

/** The questions of an agent. Each gets one answer, or ends as cancelled. */
export class PermissionRequests {
  private readonly open = new Map<string, OpenRequest>();
  private readonly listener: PermissionListener;

  constructor(listener: PermissionListener) {
    this.listener = listener;
  }

  ask(params: unknown, signal: AbortSignal): Promise<PermissionResponse> {
    const toolCall = readMember(params, 'toolCall');
    // An empty session id counts as missing too. The id of the tool call then stands in, and
    // `cancel` with a session id won't find such a question unless the two are equal.
    const sessionId = readText(params, 'sessionId') || readText(toolCall, 'toolCallId') || '';
    const requestId = `acp-permission-${randomUUID()}`;
    const origin = readMember(readMember(params, '_meta'), DAEMON_META_KEYS.invocation);
    const promptId = readText(origin, 'promptId');
    const given = readMember(params, 'options');
    // Malformed options are left out one by one, and the question is still asked with the others.
    const options = Array.isArray(given) ? given.flatMap(readOption) : [];
    return new Promise(resolve => {
      const cancel = () => void this.respond(requestId, CANCELLED);
      const timer = setTimeout(() => {
        const session = sanitizeLogText(sessionId, 128);
        writeStderrLineSafe(
          `[AcpBridge] permission request ${requestId} timed out after ${ACP_PERMISSION_RESPONSE_TIMEOUT_MS}ms (session=${session})`,
        );
        // The timer doesn't keep the process alive, so a service can leave with questions open.
        cancel();
      }, ACP_PERMISSION_RESPONSE_TIMEOUT_MS).unref();
      const settle = (response: PermissionResponse) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', cancel);
        resolve(response);
      };
      // Stored before the listener hears of it, so that it can answer from within the call.
      this.open.set(requestId, { sessionId, settle });
      signal.addEventListener('abort', cancel, { once: true });
      this.listener.onRequest({ requestId, sessionId, promptId, toolCall, options });
    });
  }

  respond(requestId: string, response: PermissionResponse): boolean {
    const request = this.open.get(requestId);
    if (!request) return false;
    // Removed before anything is told, so a listener that responds again finds nothing.
    this.open.delete(requestId);
    request.settle(response);
    this.listener.onResolved({ requestId, outcome: response.outcome });
    return true;
  }

  /** Those of one session, or all. */
  cancel(sessionId?: string): void {
    // Goes over a copy, because `respond` removes entries and calls a listener on the way.
    for (const [requestId, request] of [...this.open]) {
      if (sessionId === undefined || request.sessionId === sessionId) {
        this.respond(requestId, CANCELLED);
      }
    }
  }
}

interface OpenRequest {
  sessionId: string;
  settle: (response: PermissionResponse) => void;
}

function readOption(given: unknown): PermissionOption[] {
  if (!isRecord(given)) return [];
  const { optionId, name, kind } = given;
  if (typeof optionId !== 'string' || typeof name !== 'string') return [];
  return [{ optionId, name, kind: typeof kind === 'string' ? kind : '' }];
}

const CANCELLED: PermissionResponse = { outcome: { outcome: 'cancelled' } };
/** People answer when they look at their phone. */
const ACP_PERMISSION_RESPONSE_TIMEOUT_MS = 30 * 60_000;
