import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { AcceptedPrompt, PromptRequest } from '../answers/prompts.ts';
import { type DaemonRecord, json, nothing } from '../answers/readAnswer.ts';
import { route } from '../routes/route.ts';

export const promptRoutes = {
  /** Answered as soon as the prompt runs or waits. Old daemons answer with the end of its turn. */
  promptNonBlocking: route(
    'POST /session/:id/prompt',
    (sessionId: string, request: PromptRequest, signal?: AbortSignal, clientId?: string) => ({
      params: [sessionId],
      body: request,
      clientId,
      signal,
      timeoutMs: 0,
    }),
    json<AcceptedPrompt | DaemonRecord>,
  ),
  /** Tells the daemon that this client is still there. Needs the feature `client_heartbeat`. */
  heartbeat: route(
    'POST /session/:id/heartbeat',
    (sessionId: string, clientId?: string) => ({ params: [sessionId], body: {}, clientId }),
    json<{ sessionId: string; lastSeenAt: number }>,
  ),
  /** Ends the turn that runs, whoever has sent its prompt. */
  cancel: route(
    'POST /session/:id/cancel',
    (sessionId: string, clientId?: string) => ({ params: [sessionId], body: {}, clientId }),
    nothing(),
  ),
};

export function isNonBlockingAccepted(answer: unknown): answer is AcceptedPrompt {
  return (
    isRecord(answer) &&
    typeof answer['promptId'] === 'string' &&
    Number.isSafeInteger(answer['lastEventId'])
  );
}
