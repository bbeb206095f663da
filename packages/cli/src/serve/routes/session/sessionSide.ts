import { readMember } from '@tarn-code/core/utils/json/members';
import type { Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { onSession } from './onSession.ts';

/** Questions on the side, recaps, the way back to an earlier prompt, and commands of the user. */
export function registerSessionSide(routes: ServeRoutes): void {
  const { log, options } = routes.daemon;
  const { read, change, act } = onSession(routes);

  change('post', '/btw', ({ runtime, sessionId, body, response }) => {
    const { question } = body;
    const isUsable =
      typeof question === 'string' && question.trim() && question.length <= BTW_MAX_INPUT_LENGTH;
    if (!isUsable) {
      throw new RequestError(
        `\`question\` is required, must be a non-empty string, and at most ${BTW_MAX_INPUT_LENGTH} characters`,
      );
    }
    return whileClientWaits(response, signal =>
      runtime.bridge.generateSessionBtw(sessionId, question.trim(), signal),
    );
  });

  change('post', '/recap', async ({ runtime, sessionId, context: { clientId } }) => {
    const result = await runtime.bridge.generateSessionRecap(sessionId);
    const { recap } = result;
    const outcome = recap ? `generated len=${recap.length}` : 'returned null';
    log.info(`recap ${outcome}`, { sessionId, clientId });
    return result;
  });

  read('/rewind/snapshots', async ({ runtime, sessionId }) => {
    const answer = await runtime.bridge.getRewindSnapshots(sessionId);
    const { workspaceId, workspaceCwd } = runtime;
    const snapshotCount = countOf(answer, 'snapshots');
    log.info('rewind snapshots loaded', { sessionId, snapshotCount, workspaceId, workspaceCwd });
    return answer;
  });

  change('post', '/rewind', async call => {
    const { runtime, sessionId, body } = call;
    const { promptId, rewindFiles = true } = body;
    if (typeof promptId !== 'string' || !promptId) {
      throw new RequestError(
        '`promptId` is required and must be a non-empty string',
        'missing_prompt_id',
      );
    }
    if (typeof rewindFiles !== 'boolean') {
      throw new RequestError(
        '`rewindFiles` must be a boolean when provided',
        'invalid_rewind_files_flag',
      );
    }
    const request = { promptId, rewindFiles };
    const answer = await runtime.bridge.rewindSession(sessionId, request, call.context);
    const { workspaceId, workspaceCwd } = runtime;
    log.info('session rewind completed', {
      sessionId,
      ...request,
      rewound: readMember(answer, 'rewound'),
      filesChangedCount: countOf(answer, 'filesChanged'),
      filesFailedCount: countOf(answer, 'filesFailed'),
      workspaceId,
      workspaceCwd,
    });
    return answer;
  });

  // Nobody is asked about such a command, so the daemon has to be started for it.
  if (!options.sessionShell) return;
  act('/shell', call => {
    const { command } = call.body;
    if (typeof command !== 'string' || !command.trim()) {
      throw new RequestError('`command` is required and must be a non-empty string');
    }
    return whileClientWaits(call.response, signal =>
      call.runtime.bridge.executeShellCommand(call.sessionId, command, signal, call.context),
    );
  });
}

/** When the client goes away, the work is given up, and there is nobody to answer. */
async function whileClientWaits<Result>(
  response: Response,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result | undefined> {
  const client = new AbortController();
  const onClose = () => client.abort();
  response.once('close', onClose);
  try {
    return await work(client.signal);
  } catch (error) {
    if (!client.signal.aborted) throw error;
    return undefined;
  } finally {
    response.off('close', onClose);
  }
}

function countOf(answer: object, name: string): number {
  const list = readMember(answer, name);
  return Array.isArray(list) ? list.length : 0;
}

const BTW_MAX_INPUT_LENGTH = 8_000;
