import {
  PROMPT_CANCEL_METHOD,
  SERVE_CONTROL_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { generateSessionRecap } from '@tarn-code/core/engine/sideRequests/sessionRecap';
import { classifyLastTurn } from '../../slashCommands/registry/lastTurn.ts';
import { askBtw } from '../../slashCommands/session/btwCommand.ts';
import { invalidParams } from '../requestErrors.ts';
import { getOpenQuestions } from '../restore/replayHistory.ts';
import type { Session } from '../session/acpSession.ts';
import { enterFolder } from '../session/workingFolder.ts';
import { readSessionSource } from '../sessionSource.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { type ExtHandlers, type ExtParams, ofSession } from './extHandler.ts';
import { persistArtifacts } from './persistArtifacts.ts';
import { readOptionalString, readRequiredString } from './requestFields.ts';
import { writeLanguage } from './workspaceControls.ts';

const {
  sessionArtifactsPersist,
  sessionBranchWorkingDirectory,
  sessionBtw,
  sessionContinue,
  sessionLanguage,
  sessionRecap,
  sessionSource,
} = SERVE_CONTROL_EXT_METHODS;

/** What is asked of a session beside its conversation. */
export const SESSION_SIDE_HANDLERS: ExtHandlers = {
  [sessionRecap]: ofSession(async ({ config }, _params, _agent, signal) => ({
    recap: (await generateSessionRecap(config, signal)) ?? null,
  })),
  [sessionBtw]: ofSession(async ({ id, config }, params, _agent, signal) => {
    const question = readRequiredString(params['question'], 'question');
    return {
      sessionId: id,
      answer: await askBtw(config, question, signal),
    };
  }),
  /** Whether an empty prompt that is marked as a continuation would go on with something. */
  [sessionContinue]: ofSession(async session => {
    const kind = classifyLastTurn(session.config);
    if (session.gates.hasActiveTurn()) return { accepted: false, reason: 'busy' };
    if (getOpenQuestions(session).length > 0) return { accepted: true, kind: 'open_question' };
    return kind === 'none'
      ? { accepted: false, reason: 'nothing_interrupted' }
      : { accepted: true, kind };
  }),
  [sessionSource]: ofSession(async ({ config }, params) => {
    const source = readSessionSource(params);
    if (!source) throw invalidParams('Missing sourceType');
    const { sourceType, sourceId } = source;
    const recorder = config.getChatRecordingService();
    const persisted = (await recorder?.recordSessionSource(sourceType, sourceId)) ?? false;
    if (persisted)
      Object.assign(config, { sessionSourceType: sourceType, sessionSourceId: sourceId });
    return { persisted };
  }),
  [sessionArtifactsPersist]: persistArtifacts,
  [sessionLanguage]: ofSession(async (session, params) => {
    await writeLanguage({ ...params, cwd: session.config.getTargetDir() });
    await session.sendAvailableCommandsUpdate();
    return {};
  }),
  [sessionBranchWorkingDirectory]: ofSession(changeDirectory),
  [PROMPT_CANCEL_METHOD]: ofSession(async (session, params) => {
    const promptId = readOptionalString(params['promptId'], 'promptId');
    return { cancelled: session.cancelPrompt(promptId) };
  }),
};

async function changeDirectory(
  session: Session,
  params: ExtParams,
  agent: Pick<TarnAgent, 'historyMutations'>,
): Promise<object> {
  const path = readRequiredString(params['path'], 'path');
  const wanted = Storage.resolvePath(path, session.config.getTargetDir());
  return agent.historyMutations.run(session.id, async () => {
    const release = session.gates.beginHistoryMutation();
    try {
      return { cwd: await enterFolder(session, wanted) };
    } finally {
      release();
    }
  });
}
