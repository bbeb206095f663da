/*
 * Two routes send a vote on a permission, one within a session and one by the request alone. Both
 * read the answer through the same function, which makes a boolean of its status.
 */
import type { PermissionVote } from '../answers/prompts.ts';
import { nothing } from '../answers/readAnswer.ts';
import { route } from '../routes/route.ts';

/** Answers to what the agent asks. They give false when another client was quicker. */
export const permissionRoutes = {
  /** Needs the feature `session_permission_vote`. */
  respondToSessionPermission: route(
    'POST /session/:id/permission/:requestId',
    (sessionId: string, requestId: string, response: PermissionVote, clientId?: string) => ({
      params: [sessionId, requestId],
      body: response,
      clientId,
    }),
    readVote,
  ),
  respondToPermission: route(
    'POST /permission/:requestId',
    (requestId: string, response: PermissionVote, clientId?: string) => ({
      params: [requestId],
      body: response,
      clientId,
    }),
    readVote,
  ),
};

async function readVote(response: Response, label: string): Promise<boolean> {
  // 404 is listed beside 200 so that it reaches the comparison below and becomes false instead of
  // an error.
  await nothing(200, 404)(response, label);
  return response.status === 200;
}
