/** A small file beside the transcript of an agent says what has become of it. */
import { mkdir, readdir, readFile, utimes } from 'node:fs/promises';
import path from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { isFiniteNumber } from '../../utils/json/isFiniteNumber.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import type { AgentActivity, AgentStats } from '../background/backgroundTaskRegistry.ts';
import type { PersistedCliFlags } from '../runtime/persistedCliFlags.ts';
import { type AgentFolderHost, findAgentFolder } from './agentFolder.ts';

/** Enough to go on with the agent in a later run of the session. */
export interface AgentMeta {
  agentId: string;
  agentType: string;
  description: string;
  prompt: string;
  /** `running` also stands for an agent that was interrupted. */
  status: 'running' | 'completed' | 'failed' | 'cancelled';
  approvalMode: string;
  /** The session may have another one by the time when the agent goes on. */
  model?: string;
  startTime: number;
  lastUpdatedAt: string;
  lastError?: string | undefined;
  /** It works in a worktree of its own. */
  isolation?: 'worktree';
  /** The worktree to which it was sent. */
  workingDirectory?: string;
  persistedCliFlags?: PersistedCliFlags;
  /** The call waits for its answer, so it never goes on by itself. */
  isForeground?: boolean;
  /** The call that started it: a rewind that takes the call back ends the agent, too. */
  toolUseId?: string;
  /** There when it has ended. */
  stats?: AgentStats;
  recentActivities?: readonly AgentActivity[];
}

export interface AgentFileHost extends AgentFolderHost {
  getTargetDir(): string;
  getCliVersion(): string | undefined;
}

export function getAgentMetaPath(config: AgentFileHost, agentId: string): string {
  const folder = findAgentFolder(config);
  return path.join(folder, `agent-${agentId}${META_ENDING}`);
}

/** An agent does not end because its state can't be saved. */
export async function writeAgentMeta(metaPath: string, meta: AgentMeta): Promise<void> {
  const folder = path.dirname(metaPath);
  try {
    await mkdir(folder, { recursive: true });
    await atomicWriteJSON(metaPath, meta, { mode: 0o600 });
  } catch (error) {
    logger.warn(`Failed to write agent meta sidecar ${metaPath}:`, error);
    return;
  }
  const now = new Date();
  await utimes(folder, now, now).catch(error =>
    logger.warn(`Failed to refresh agent session directory for ${metaPath}:`, error),
  );
}

/** What can't be read at this moment stays as it is: a few fields alone would lose the agent. */
export async function patchAgentMeta(metaPath: string, patch: Partial<AgentMeta>): Promise<void> {
  const meta = await readAgentMeta(metaPath);
  if (!meta) {
    logger.warn(`The agent meta sidecar ${metaPath} can't be read, and is left alone.`);
    return;
  }
  const lastUpdatedAt = new Date().toISOString();
  await writeAgentMeta(metaPath, { ...meta, lastUpdatedAt, ...patch });
}

export async function readAgentMeta(metaPath: string): Promise<AgentMeta | undefined> {
  try {
    const meta: unknown = JSON.parse(await readFile(metaPath, 'utf8'));
    return isAgentMeta(meta) ? meta : undefined;
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) {
      logger.warn(`Failed to read agent meta sidecar ${metaPath}:`, error);
    }
    return undefined;
  }
}

/** What lists show of an agent that has ended. Whatever is no such figure or step is left out. */
export function getAgentMetaTerminalSummary(
  stats: unknown,
  recentActivities: unknown,
): Pick<AgentMeta, 'stats' | 'recentActivities'> {
  const { totalTokens, outputTokens, toolUses, durationMs } = isRecord(stats) ? stats : {};
  const hasStats =
    isFiniteNumber(totalTokens) &&
    isFiniteNumber(outputTokens) &&
    isFiniteNumber(toolUses) &&
    isFiniteNumber(durationMs);
  return {
    ...(hasStats && { stats: { totalTokens, outputTokens, toolUses, durationMs } }),
    ...(Array.isArray(recentActivities) && {
      recentActivities: recentActivities
        .filter(isActivity)
        .slice(-MAX_PERSISTED_RECENT_ACTIVITIES)
        .map(({ name, description, at }) => ({ name, description, at })),
    }),
  };
}

const MAX_PERSISTED_RECENT_ACTIVITIES = 10;

function isActivity(value: unknown): value is AgentActivity {
  if (!isRecord(value)) return false;
  const { name, description, at } = value;
  return typeof name === 'string' && typeof description === 'string' && isFiniteNumber(at);
}

/** All in the folder of a session, the oldest first. */
export async function readAgentMetas(folder: string): Promise<AgentMeta[]> {
  const names = await readdir(folder).catch(() => []);
  const metas = await Promise.all(
    names
      .filter(name => name.endsWith(META_ENDING))
      .map(async name => {
        const meta = await readAgentMeta(path.join(folder, name));
        return meta && name === `agent-${meta.agentId}${META_ENDING}` ? [meta] : [];
      }),
  );
  return metas.flat().sort((a, b) => a.startTime - b.startTime);
}

const META_ENDING = '.meta.json';

function isAgentMeta(value: unknown): value is AgentMeta {
  if (!isRecord(value)) return false;
  const { startTime, status, model, isolation, workingDirectory, ...texts } = value;
  const { persistedCliFlags: flags, toolUseId } = value;
  return (
    typeof startTime === 'number' &&
    ['running', 'completed', 'failed', 'cancelled'].includes(String(status)) &&
    ['agentId', 'agentType', 'description', 'prompt', 'approvalMode'].every(
      key => typeof texts[key] === 'string',
    ) &&
    (model === undefined || typeof model === 'string') &&
    (toolUseId === undefined || typeof toolUseId === 'string') &&
    (flags === undefined || isRecord(flags)) &&
    (isolation === undefined || isolation === 'worktree') &&
    (workingDirectory === undefined || typeof workingDirectory === 'string')
  );
}

const logger = createDebugLogger('AGENT_RECORDS');
