import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
  SESSION_HISTORY_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import {
  rewindConversation,
  UnknownPromptError,
} from '@tarn-code/core/engine/conversation/rewindConversation';
import { SessionForkError } from '@tarn-code/core/sessions/lifecycle/sessionFork';
import { listRewindPoints } from '@tarn-code/core/sessions/resume/rewindPoints';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { fireSessionDeleteHook } from '../../hooks/sessionDeleteHook.ts';
import { invalidParams } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';
import { closeSession } from '../sessionRemoval.ts';
import { withSessionStore } from '../sessionStore.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { type ExtHandlers, type ExtParams, ofSession } from './extHandler.ts';
import { readOptionalString, readRequiredString } from './requestFields.ts';

/** Changes of stored conversations. Those of one session come one after the other. */
export const SESSION_HISTORY_HANDLERS: ExtHandlers = {
  [SESSION_HISTORY_METHODS.rename]: renameSession,
  [SESSION_HISTORY_METHODS.delete]: deleteSession,
  [SESSION_HISTORY_METHODS.rewind]: ofSession(rewindSession),
  [SERVE_CONTROL_EXT_METHODS.sessionRewind]: ofSession(rewindSession),
  [SERVE_CONTROL_EXT_METHODS.sessionBranch]: ofSession(branchSession),
  [SESSION_HISTORY_METHODS.restore]: ofSession(async (session, { history }, agent) => {
    if (!isHistory(history)) throw invalidParams('Invalid history: expected a list of contents');
    await agent.historyMutations.run(session.id, async () => {
      const release = await session.gates.beginHistoryMutationAfterNews();
      // It looks itself whether the session is free. Nothing can begin in between.
      release();
      session.restoreHistory(history);
      await session.config.getLlmClient()?.refreshStartupContextReminder();
    });
    return {};
  }),
  [SERVE_STATUS_EXT_METHODS.sessionRewindSnapshots]: ofSession(listRewindSnapshots),
};

async function renameSession(agent: TarnAgent, params: ExtParams): Promise<object> {
  const sessionId = String(params['sessionId']);
  const title = readRequiredString(params['title'], 'title');
  const session = agent.sessions.get(sessionId);
  const recorder = session?.config.getChatRecordingService();
  const success = await agent.historyMutations.run(sessionId, () =>
    recorder
      ? recorder.persistCustomTitle(title, 'manual')
      : withSessionStore(params, undefined, store =>
          store.renameSession(sessionId, title, 'manual'),
        ),
  );
  return { success };
}

/** A live one ends first. */
async function deleteSession(agent: TarnAgent, params: ExtParams): Promise<object> {
  const sessionId = String(params['sessionId']);
  const session = agent.sessions.get(sessionId);
  const success = await agent.historyMutations.run(sessionId, async () => {
    await closeSession(agent, params);
    return withSessionStore(params, session, store => store.removeSession(sessionId));
  });
  const witness = session ?? [...agent.sessions.values()][0];
  if (success && witness) fireSessionDeleteHook(witness.config, sessionId);
  return { success };
}

async function rewindSession(
  session: Session,
  params: ExtParams,
  agent: TarnAgent,
): Promise<object> {
  const promptId = readRequiredString(params['promptId'], 'promptId');
  return agent.historyMutations.run(session.id, async () => {
    const release = await session.gates.beginHistoryMutationAfterNews();
    try {
      const rewindFiles = params['rewindFiles'] !== false;
      const restoresOutside = params['rewindFilesOutside'] === true;
      const { isRewound, point, targetTurnIndex, filesChanged, filesFailed, filesOutside } =
        await rewindConversation(session.config, promptId, { rewindFiles, restoresOutside }).catch(
          error => {
            if (!(error instanceof UnknownPromptError)) throw error;
            throw invalidParams(`The conversation has no prompt ${promptId}`, {
              errorKind: 'prompt_not_found',
            });
          },
        );
      if (isRewound) session.noteHistoryChange();
      return {
        success: isRewound,
        rewound: isRewound,
        prompt: point.text,
        targetTurnIndex,
        filesChanged,
        filesFailed,
        // They stay as they are, unless the client asks for them with "rewindFilesOutside".
        ...(filesOutside && { filesOutside }),
      };
    } finally {
      release();
    }
  });
}

/** Also while it works: what is not complete yet stays behind. */
async function branchSession({ config }: Session, params: ExtParams): Promise<object> {
  const service = config.getSessionService();
  const recorder = config.getChatRecordingService();
  if (!service || !recorder) throw invalidParams('This session is not saved, so it has no copy');
  const texts = ['name', 'atRecordId', 'sourceType', 'sourceId'].flatMap(name => {
    const text = readOptionalString(params[name], name);
    return text === undefined ? [] : [[name, text]];
  });
  await recorder.flush();
  const { sessionId, title } = await service
    .forkSession(config.getSessionId(), {
      ...Object.fromEntries(texts),
      readExclusively: read => recorder.runWithWriteBarrier(read),
    })
    .catch(error => {
      if (!(error instanceof SessionForkError)) throw error;
      throw invalidParams(error.message, { errorKind: 'branch_refused' });
    });
  return { sessionId, ...(title && { title }) };
}

async function listRewindSnapshots({ id, config }: Session): Promise<object> {
  const records = (await config.getChatRecordingService()?.readActiveTranscriptChain()) ?? [];
  const changes = await config.getFileHistoryService()?.countChangedSince();
  return {
    v: STATUS_SCHEMA_VERSION,
    sessionId: id,
    snapshots: listRewindPoints(records, config.getSessionId()).map(point => ({
      ...point,
      promptId: point.promptId ?? point.recordId,
      changedFileCount: (point.promptId && changes?.get(point.promptId)) || 0,
    })),
  };
}

function isHistory(value: unknown): value is Content[] {
  return (
    Array.isArray(value) &&
    value.every(
      entry =>
        isRecord(entry) &&
        ['user', 'model'].includes(String(entry['role'])) &&
        (entry['parts'] === undefined || Array.isArray(entry['parts'])),
    )
  );
}
