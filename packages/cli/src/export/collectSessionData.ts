import type { Config } from '@tarn-code/core/config/config';
import type { ChatRecord, HistoryGap } from '@tarn-code/core/sessions/records/chatRecord';
import { replayTranscript } from '@tarn-code/core/sessions/replay/replayDriver';
import { ToolCallEmitter } from '@tarn-code/core/sessions/updates/toolCallEmitter';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { ExportContext, type ExportMessage } from './exportContext.ts';
import {
  collectSessionMetadata,
  type ExportedConversation,
  type SessionMetadata,
} from './exportMetadata.ts';

export interface CollectedSession {
  sessionId: string;
  startTime: string;
  messages: ExportMessage[];
  metadata: SessionMetadata;
}

/** Replays a session into what a reader of its export will see. */
export async function collectSessionData(
  conversation: ExportedConversation,
  config: Pick<Config, 'getToolRegistry' | 'getChannel'>,
  gaps: readonly HistoryGap[] = [],
): Promise<CollectedSession> {
  const { sessionId, startTime, messages: records } = conversation;
  const emitter = new ToolCallEmitter({ sessionId, sendUpdate: async () => {}, config });
  const context = new ExportContext({
    noticeRecordIds: new Set(records.filter(isNotice).map(({ uuid }) => uuid)),
    gapRecordIds: new Set(gaps.map(({ childUuid }) => childUuid)),
  });
  const emissions = replayTranscript(records, {
    gaps,
    presentation: {
      resolveToolMetadata: (name, args) =>
        emitter.resolveToolMetadata(name, isRecord(args) ? args : undefined),
      formatHistoryGap: () => undefined,
    },
  });
  for (const emission of emissions) context.add(emission);
  const metadata = await collectSessionMetadata(conversation, config);
  return { sessionId, startTime, messages: context.messages, metadata };
}

/** Said by the program, not by the model. */
function isNotice({ type, subtype }: ChatRecord): boolean {
  return type === 'system' || subtype === 'notification' || subtype === 'cron';
}
