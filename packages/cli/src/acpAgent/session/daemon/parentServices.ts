/*
 * Builds the services that a session can leave to its daemon. A service whose method the client
 * does not offer is missing from the result altogether, so its absence is visible to whoever
 * receives the object. Every request carries the id of the calling session. From the answers of
 * the two creating services only the needed fields are taken, while that of the guard goes
 * unchanged to the remote guard, which judges it.
 */
import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type {
  ScheduledTaskCreator,
  SubSessionSpawner,
  ToolInvocationGuard,
} from '@tarn-code/core/config/valueTypes';
import { readText } from '@tarn-code/core/utils/json/members';
import type { AcpClient } from '../../acpClient.ts';
import { askDaemon } from './askDaemon.ts';
import { createRemoteToolGuard } from './externalToolGuard.ts';

interface ParentServices {
  subSessionSpawner?: SubSessionSpawner;
  scheduledTaskCreator?: ScheduledTaskCreator;
  toolInvocationGuard?: ToolInvocationGuard;
}

/** What the daemon does for a session, as far as it has offered that. */
export function createParentServices(client: AcpClient, callerSessionId: string): ParentServices {
  const { createSubSession, externalToolGuard, scheduledTaskCreate } = SERVE_CONTROL_EXT_METHODS;
  return {
    ...(client.offers(createSubSession) && {
      subSessionSpawner: {
        async spawn(request) {
          const params = { callerSessionId, ...request };
          const answer = await askDaemon(client, createSubSession, params);
          const sessionId = readText(answer, 'sessionId') ?? '';
          // A missing id has become an empty text, which the pattern refuses like a malformed one.
          // A malformed stop reason is merely left out: "end_turn" is passed on, "end turn" is
          // not.
          if (!SESSION_ID.test(sessionId)) throw new Error('The daemon has started no session.');
          const stopReason = readText(answer, 'stopReason') ?? '';
          return { sessionId, ...(STOP_REASON.test(stopReason) && { stopReason }) };
        },
      },
    }),
    ...(client.offers(scheduledTaskCreate) && {
      async scheduledTaskCreator(task) {
        const answer = await client.request(scheduledTaskCreate, { callerSessionId, ...task });
        return { id: readText(answer, 'id') ?? '' };
      },
    }),
    ...(client.offers(externalToolGuard) && {
      toolInvocationGuard: createRemoteToolGuard((call, signal) =>
        client.request(externalToolGuard, { callerSessionId, ...call }, signal),
      ),
    }),
  };
}

// They become part of a line that clients read.
const SESSION_ID = /^[\w.:-]{1,128}$/;
const STOP_REASON = /^[\w.:-]{1,64}$/;
