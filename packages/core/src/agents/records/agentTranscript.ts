/** The conversation of an agent, in the form of a session's transcript. */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { joinAnswerText } from '../../engine/chat/answerParts.ts';
import { repairOrphanedToolUseTurns } from '../../engine/chat/historyRepair.ts';
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import { getCachedGitBranch } from '../../git/repository.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { SessionApiHistoryAccumulator } from '../../sessions/resume/apiHistory.ts';
import { reconstructHistory } from '../../sessions/store/sessionLoading.ts';
import { read, writeLine } from '../../utils/files/jsonl.ts';
import type { AgentEventEmitter } from '../runtime/agentEvents.ts';
import { findAgentFolder } from './agentFolder.ts';
import type { AgentFileHost } from './agentMeta.ts';
import { AgentStream } from './agentStream.ts';

export interface TranscriptOptions {
  /** The task, as the first record of this run. */
  initialUserPrompt?: string;
  /** There when the agent goes on: the record behind which the new ones stand. */
  lastUuid?: string | null;
}

/**
 * Shares folder and stem with the path from `getAgentMetaPath`. `readAgentMetas` passes it over
 * because of its ending.
 */
export function getTranscriptPath(config: AgentFileHost, agentId: string): string {
  const folder = findAgentFolder(config);
  return path.join(folder, `agent-${agentId}.jsonl`);
}

/** Writes until `cleanup` is called, which waits for what is still to be written. */
export function attachJsonlTranscriptWriter(
  emitter: AgentEventEmitter,
  config: AgentFileHost,
  jsonlPath: string,
  { initialUserPrompt, lastUuid = null }: TranscriptOptions,
): { cleanup: () => Promise<void> } {
  // Links each record to the one before it. An agent that goes on starts from the last record of
  // its earlier run, so both runs form one chain; null begins a new one.
  let parentUuid = lastUuid;
  let last: Promise<unknown> = Promise.resolve();
  const add = (
    type: 'user' | 'assistant' | 'tool_result',
    parts: readonly Part[],
    tokens?: UsageMetadata,
  ) => {
    const cwd = config.getTargetDir();
    const record: ChatRecord = {
      uuid: randomUUID(),
      parentUuid,
      sessionId: config.getSessionId(),
      timestamp: new Date().toISOString(),
      type,
      cwd,
      version: config.getCliVersion() || 'unknown',
      gitBranch: getCachedGitBranch(cwd) ?? null,
      message: { role: type === 'assistant' ? 'model' : 'user', parts: [...parts] },
      ...(tokens && { usageMetadata: tokens }),
    };
    // Moved on at once, not when the write is done: the next event may come earlier and must
    // already find this record as its parent.
    parentUuid = record.uuid;
    last = writeLine(jsonlPath, record).catch(error =>
      logger.warn(`The conversation of an agent can't be saved in ${jsonlPath}:`, error),
    );
  };
  const stream = new AgentStream(jsonlPath);
  // Added before any listener is there, so the task stands ahead of whatever the agent answers.
  if (initialUserPrompt !== undefined) add('user', [{ text: initialUserPrompt }]);
  // Finished rounds, tool results and outside messages become records in the transcript. Calls,
  // pieces of text and tool output go only to the stream, which `cleanup` removes.
  const removers = [
    emitter.on('round_text', ({ parts, tokens }) => {
      // A round without parts is still kept when it carries tokens, so that its usage is not lost.
      if (parts.length > 0 || tokens) add('assistant', parts, tokens);
    }),
    emitter.on('tool_call', ({ name, description }) =>
      stream.pushNote(`\n[${name}] ${description}\n`),
    ),
    emitter.on('tool_responses_finalized', ({ responseParts }) =>
      add('tool_result', responseParts),
    ),
    emitter.on('external_message', ({ text }) => add('user', [{ text }])),
    emitter.on('stream_text', ({ text, thought }) => {
      // The answer under way has no record yet, so its words name the record that will be its
      // parent. Thoughts are left out.
      if (!thought) stream.pushWords(text, parentUuid);
    }),
    emitter.on('tool_output_update', ({ output }) => {
      if (typeof output === 'string') stream.pushOutput(output);
    }),
  ];
  return {
    cleanup: async () => {
      // Listeners go first: a late event could otherwise start the stream's timer again and bring
      // its file back after `close` has removed it.
      for (const remove of removers) remove();
      await Promise.all([last, stream.close()]);
    },
  };
}

/** What an agent knew when it was interrupted, in a form that models accept. */
export async function readAgentHistory(
  jsonlPath: string,
): Promise<{ history: Content[]; lastUuid: string | null }> {
  const { messages } = reconstructHistory(await read(jsonlPath));
  const builder = new SessionApiHistoryAccumulator({ stripThoughtsFromHistory: true });
  for (const record of messages) if (!isWhitespaceOnlyAssistant(record)) builder.add(record);
  const history = builder.finish();
  // An interrupted run may end in a tool call without a response. The repair works on the array
  // itself, and needs the finished history.
  repairOrphanedToolUseTurns(history, 'interrupted');
  // Taken from all messages, also a blank one that the history leaves out, so new records join the
  // true end of the chain.
  return { history, lastUuid: messages.at(-1)?.uuid ?? null };
}

/** What it has said at the end, or before it was interrupted. */
export async function readLastWords(jsonlPath: string): Promise<string> {
  const { history } = await readAgentHistory(jsonlPath);
  // Blank answers are already gone here, so a last round of mere whitespace does not hide the
  // words before it.
  const answers = history.filter(({ role }) => role === 'model');
  return joinAnswerText(answers.at(-1)?.parts ?? []);
}

/**
 * Also true for a record with no parts at all, such as a round kept only for its tokens. A tool
 * call has no `text`, so a record that holds one stays, even beside blank text.
 */
function isWhitespaceOnlyAssistant({ type, message }: ChatRecord): boolean {
  if (type !== 'assistant') return false;
  return (message?.parts ?? []).every(part => part.text !== undefined && !part.text.trim());
}

const logger = createDebugLogger('AGENT_RECORDS');
