/** What is left of an agent on disk: a small file with its state, and its conversation. */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import { repairOrphanedToolUseTurns } from '../../engine/chat/historyRepair.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { SessionApiHistoryAccumulator } from '../../sessions/resume/apiHistory.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { read, writeLine } from '../../utils/files/jsonl.ts';
import { isRecord } from '../../utils/json/isRecord.ts';

/** Enough to go on with the agent in a later run of the session. */
export interface AgentMeta {
  /**
   * Is part of the names of both files of the agent, and must match the file name when the state
   * is read back.
   */
  agentId: string;
  agentType: string;
  description: string;
  prompt: string;
  /** `running` also stands for an agent that was interrupted. */
  status: 'running' | 'completed' | 'failed' | 'cancelled';
  approvalMode: string;
  /**
   * Puts the agents in order when they are read back.
   */
  startTime: number;
  lastUpdatedAt: string;
  lastError?: string;
}

/**
 * The few methods needed here, so that a caller need not have a whole config.
 */
interface FileHost {
  getSessionId(): string;
  getStorage(): Storage;
  getWorkingDir(): string;
  getCliVersion(): string | undefined;
}

export function getAgentFolder(config: FileHost, sessionId = config.getSessionId()): string {
  // The id becomes the name of a single folder: "a/b:c" turns into "a_b_c", so a separator in it
  // can't open a deeper path.
  const name = sessionId.replace(/[^A-Za-z0-9_-]/g, '_');
  return path.join(config.getStorage().getProjectDir(), 'subagents', name);
}

export function getTranscriptPath(config: FileHost, agentId: string): string {
  return path.join(getAgentFolder(config), `agent-${agentId}.jsonl`);
}

/** An agent does not end because its state can't be saved. */
export async function writeAgentMeta(config: FileHost, meta: AgentMeta): Promise<void> {
  const file = path.join(getAgentFolder(config), `agent-${meta.agentId}.meta.json`);
  try {
    // The first agent of a session finds no folder yet; with recursive, one that exists is no
    // error.
    await mkdir(path.dirname(file), { recursive: true });
    await atomicWriteJSON(file, meta);
  } catch (error) {
    // The error ends here, so a caller that awaits this goes on as if the state had been saved.
    logger.warn(`Failed to write agent meta sidecar ${file}:`, error);
  }
}

export async function readAgentMetas(config: FileHost): Promise<AgentMeta[]> {
  const folder = getAgentFolder(config);
  // A folder that can't be read, such as that of a session without agents, counts as empty.
  const names = await readdir(folder).catch(() => []);
  const metas = await Promise.all(
    names
      .filter(name => name.endsWith('.meta.json'))
      .map(async name => {
        // Caught for each file by itself: one that is broken is left out and the others still
        // load.
        try {
          const meta: unknown = JSON.parse(await readFile(path.join(folder, name), 'utf8'));
          // An id that differs from the file name is refused, because the id is what later paths
          // are built from. A file agent-x.meta.json that holds the id "y" is skipped. The arrays
          // of one or none are flattened below.
          return isAgentMeta(meta) && name === `agent-${meta.agentId}.meta.json` ? [meta] : [];
        } catch (error) {
          logger.warn(`Failed to read agent meta sidecar ${name}:`, error);
          return [];
        }
      }),
  );
  return metas.flat().sort((a, b) => a.startTime - b.startTime);
}

function isAgentMeta(value: unknown): value is AgentMeta {
  if (!isRecord(value)) return false;
  // The optional lastError and the lastUpdatedAt end up in texts too, but are not among the keys
  // that are checked.
  const { startTime, status, ...texts } = value;
  return (
    typeof startTime === 'number' &&
    ['running', 'completed', 'failed', 'cancelled'].includes(String(status)) &&
    ['agentId', 'agentType', 'description', 'prompt', 'approvalMode'].every(
      key => typeof texts[key] === 'string',
    )
  );
}

/** Writes an agent's conversation down, entry by entry, in the form of a session's transcript. */
export class AgentTranscript {
  readonly path: string;
  private readonly config: FileHost;
  /**
   * The write begun last. Its failure is caught already, so it never rejects.
   */
  private last: Promise<unknown> = Promise.resolve();
  /**
   * The record that the next one names as its parent; null begins a new chain.
   */
  private lastUuid: string | null;

  /**
   * To go on with an earlier transcript, give the lastUuid from readAgentHistory, or the new
   * records would not be linked to the old ones.
   */
  constructor(config: FileHost, agentId: string, lastUuid: string | null = null) {
    this.config = config;
    this.path = getTranscriptPath(config, agentId);
    this.lastUuid = lastUuid;
  }

  add(type: 'user' | 'assistant' | 'tool_result', message: Content): void {
    const record: ChatRecord = {
      uuid: randomUUID(),
      parentUuid: this.lastUuid,
      sessionId: this.config.getSessionId(),
      timestamp: new Date().toISOString(),
      type,
      cwd: this.config.getWorkingDir(),
      version: this.config.getCliVersion() || 'unknown',
      message,
    };
    // Set before the write has ended, so that a second call right after this one already links to
    // this record.
    this.lastUuid = record.uuid;
    this.last = writeLine(this.path, record).catch(error =>
      logger.warn(`The conversation of an agent can't be saved in ${this.path}:`, error),
    );
  }

  async flush(): Promise<void> {
    // Doesn't throw when the write has failed; that was only logged.
    await this.last;
  }
}

/** What an agent knew when it was interrupted, in a form that models accept. */
export async function readAgentHistory(
  config: FileHost,
  agentId: string,
): Promise<{ history: Content[]; lastUuid: string | null }> {
  const records = await read(getTranscriptPath(config, agentId));
  const builder = new SessionApiHistoryAccumulator({ stripThoughtsFromHistory: true });
  for (const record of records) builder.add(record);
  const history = builder.finish();
  // Works on the history in place, and only once all records are in: an interrupted agent may have
  // left calls without results, which models refuse.
  repairOrphanedToolUseTurns(history, 'interrupted');
  // Taken from the records and not from the repaired history, since new entries must follow what
  // is on disk. Without records it is null.
  const lastUuid = records.at(-1)?.['uuid'];
  return { history, lastUuid: typeof lastUuid === 'string' ? lastUuid : null };
}

/**
 * Can stand at the end because the functions above read it only when they are called.
 */
const logger = createDebugLogger('AGENT_RECORDS');
