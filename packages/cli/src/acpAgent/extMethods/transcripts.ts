/*
 * Answers questions about stored conversations: a page of the transcript, the index of turns, the
 * state of one turn, and the updates a client needs to show a session. Each handler opens the
 * session store, and a session that is open first flushes its recording, so that what is read from
 * disk includes its latest records. The live session also tells whether a turn is running and how
 * its tools are presented. A session that isn't open is read from the store alone.
 */
import { RequestError } from '@agentclientprotocol/sdk';
import {
  LOAD_UPDATES_METHOD,
  SERVE_STATUS_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { createTranscriptDocument } from '@tarn-code/acp-bridge/replay/transcriptDocument';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  SESSION_TRANSCRIPT_MAX_LIMIT,
  SESSION_TRANSCRIPT_MAX_PAGE_BYTES,
} from '@tarn-code/core/sessions/reader/pageSelection';
import { SessionTranscriptNotFoundError } from '@tarn-code/core/sessions/reader/readerErrors';
import type { PageOptions } from '@tarn-code/core/sessions/reader/sessionTranscriptReader';
import { replayTranscript } from '@tarn-code/core/sessions/replay/replayDriver';
import { readClientPage, toClientUpdate } from '@tarn-code/core/sessions/replay/replayPage';
import { createToolPresentation } from '@tarn-code/core/sessions/replay/replayPresentation';
import { invalidParams } from '../requestErrors.ts';
import { LoadReplayEnvelope, selectVisibleHistoryRecords } from '../restore/restoreOptions.ts';
import { findSettledTurnResult } from '../restore/settledTurns.ts';
import { withSessionStore } from '../sessionStore.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';
import { normalizeOptionalNumber, readOptionalString } from './requestFields.ts';

const { sessionTranscript, sessionTurnIndex, sessionTurnStatus } = SERVE_STATUS_EXT_METHODS;

/** Pages of stored conversations, for clients that show them without loading the session. */
export const TRANSCRIPT_HANDLERS: ExtHandlers = {
  [sessionTranscript]: (agent, params) =>
    read(agent, params, async (reader, sessionId) =>
      createTranscriptDocument(
        await readClientPage(reader, sessionId, readPageOptions(params), {
          // Passed as a function, so the reader can ask at the moment it matters and not just
          // before the page is read.
          isBusy: () => isBusy(agent, sessionId),
          ...getPresentation(agent, sessionId),
        }),
      ),
    ),
  [sessionTurnIndex]: (agent, params) =>
    read(agent, params, async (reader, sessionId) => {
      const { snapshot, limit } = readPageOptions(params);
      // A start of 0 or an empty text counts as not given, and the option is then left out.
      const start = normalizeOptionalNumber(params['start'] || undefined);
      const page = await reader.readTurnIndex(sessionId, {
        ...(snapshot !== undefined && { snapshot }),
        ...(limit !== undefined && { limit }),
        ...(start !== undefined && { start }),
      });
      return { v: STATUS_SCHEMA_VERSION, sessionId, ...page };
    }),
  async [sessionTurnStatus](agent, params) {
    const sessionId = String(params['sessionId']);
    const promptId = readOptionalString(params['promptId'], 'promptId');
    // The live session is asked first, since a prompt that is still running has no settled result
    // to find. Only when it knows of none is the stored transcript searched, and a turn missing
    // there too is answered with the state "unknown".
    const running = agent.sessions.get(sessionId)?.findRunningPrompt(promptId);
    if (running) return { v: STATUS_SCHEMA_VERSION, sessionId, ...running };
    return read(agent, params, async reader => {
      const turn = await findSettledTurnResult(reader, sessionId, promptId);
      return { v: STATUS_SCHEMA_VERSION, sessionId, ...(turn ?? { state: 'unknown' }) };
    });
  },
  /** Without the gate of a load: the session works on, and what it is doing stays open. */
  async [LOAD_UPDATES_METHOD](agent, params) {
    const sessionId = String(params['sessionId']);
    // Taken before the flush and the load, to be compared with the state after them.
    const wasIdle = !isBusy(agent, sessionId);
    return withSessionStore(params, agent.sessions.get(sessionId), async store => {
      await agent.sessions.get(sessionId)?.config.getChatRecordingService()?.flush();
      const data = await store.loadSession(sessionId);
      if (!data) throw resourceNotFound(sessionId);
      const isIdle = !isBusy(agent, sessionId);
      // Both looks must find the session idle. If a turn began during the read, the second is
      // false; if one ended during it, the first is false, and the records may lack its end. In
      // either case the replay is told that the conversation is unfinished, so open work isn't
      // closed off.
      const isFinal = wasIdle && isIdle;
      logger.debug(
        `[ACP] restore replay finalizeDangling=${isFinal} (idleBeforeRead=${wasIdle}, idleAtReplay=${isIdle}) session=${sessionId}`,
      );
      // The inherited part of the history is hidden only for a literal true; a text such as "true"
      // does not count.
      const records = selectVisibleHistoryRecords(
        data.conversation.messages,
        params['hideInheritedHistory'] === true,
      );
      const replay = replayTranscript(records, {
        gaps: data.historyGaps ?? [],
        isUnfinished: !isFinal,
        ...getPresentation(agent, sessionId),
      });
      const envelope = new LoadReplayEnvelope(sessionId);
      for (const emission of replay) envelope.add(toClientUpdate(sessionId, emission));
      return { updates: envelope.updates };
    });
  },
};

/** Only a session that is open knows its tools. */
function getPresentation({ sessions }: TarnAgent, sessionId: string) {
  // Without an open session this gives undefined, and spreading that into the options adds
  // nothing.
  const session = sessions.get(sessionId);
  return session && { presentation: createToolPresentation(session.context) };
}

type Reader = Parameters<typeof findSettledTurnResult>[0];

/**
 * Shared by the handlers that need only the transcript reader. It turns two kinds of error into
 * answers for the client: a missing transcript becomes "Resource not found", and a RangeError
 * becomes invalid parameters with its message. Other errors pass through.
 */
async function read(
  agent: TarnAgent,
  params: ExtParams,
  work: (reader: Reader, sessionId: string) => Promise<object>,
): Promise<object> {
  const sessionId = String(params['sessionId']);
  const session = agent.sessions.get(sessionId);
  try {
    return await withSessionStore(params, session, async store => {
      // Records may still be waiting to be written. Without the flush, a page of a running session
      // could lack its latest entries.
      await session?.config.getChatRecordingService()?.flush();
      return work(store.transcriptReader, sessionId);
    });
  } catch (error) {
    // The daemon looks for exactly this answer.
    if (error instanceof SessionTranscriptNotFoundError) throw resourceNotFound(sessionId);
    if (error instanceof RangeError) throw invalidParams(error.message);
    throw error;
  }
}

function resourceNotFound(sessionId: string): RequestError {
  return new RequestError(-32002, 'Resource not found', { sessionId });
}

function readPageOptions(params: ExtParams): PageOptions {
  const { direction, limit } = params;
  // flatMap removes one level of nesting, hence the double brackets: a cursor "c1" leaves the pair
  // ["cursor", "c1"], which Object.fromEntries turns into { cursor: "c1" }. A field that isn't
  // given leaves nothing.
  const texts = ['cursor', 'atRecordId', 'beforeRecordId', 'snapshot'].flatMap(name => {
    const text = readOptionalString(params[name], name);
    return text === undefined ? [] : [[name, text]];
  });
  const count = normalizeOptionalNumber(limit);
  // "backward" is the only direction passed on; any other value is dropped without an error. A
  // limit above the maximum is lowered to it, and the byte limit can't be chosen by the client.
  return {
    ...Object.fromEntries(texts),
    ...(direction === 'backward' && { direction }),
    ...(count !== undefined && { limit: Math.min(count, SESSION_TRANSCRIPT_MAX_LIMIT) }),
    maxBytes: SESSION_TRANSCRIPT_MAX_PAGE_BYTES,
  };
}

/**
 * A session that isn't open counts as idle.
 */
function isBusy({ sessions }: TarnAgent, sessionId: string): boolean {
  return sessions.get(sessionId)?.gates.hasActiveTurn() ?? false;
}

const logger = createDebugLogger('ACP');
