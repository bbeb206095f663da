/*
 * Sums up a recorded conversation for its export: where it ran, with which model, how many prompts
 * and tokens it took and which files it changed. `collectSessionMetadata` takes the folder and
 * branch from the first record and the model from an answer, then spreads in the results of two
 * separate passes over the same records, one for tokens and one for changes. Facts that may be
 * missing are left out as keys instead of being set to undefined.
 */
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';

export interface SessionMetadata {
  sessionId: string;
  startTime: string;
  exportTime: string;
  cwd: string;
  gitRepo?: string;
  gitBranch?: string;
  model?: string;
  channel?: string;
  promptCount: number;
  contextUsagePercent?: number;
  contextWindowSize?: number;
  totalTokens: number;
  /**
   * Distinct paths, as in `uniqueFiles`: a file edited three times counts once here, while its
   * lines count at each edit.
   */
  filesWritten: number;
  linesAdded: number;
  linesRemoved: number;
  uniqueFiles: string[];
}

export interface ExportedConversation {
  sessionId: string;
  startTime: string;
  messages: readonly ChatRecord[];
}

export async function collectSessionMetadata(
  { sessionId, startTime, messages }: ExportedConversation,
  config: { getChannel?(): string | undefined },
): Promise<SessionMetadata> {
  const [first] = messages;
  const cwd = readText(first, 'cwd') ?? '';
  const gitBranch = readText(first, 'gitBranch');
  const { getGitRepoName } = await import('@tarn-code/core/git/platforms/github');
  const gitRepo = cwd ? await getGitRepoName(cwd) : undefined;
  // The first answer that names a model decides; a later switch doesn't show.
  const answer = messages.find(record => record.type === 'assistant' && record.model);
  const model = readText(answer, 'model');
  const channel = config.getChannel?.();
  return {
    sessionId,
    startTime,
    exportTime: new Date().toISOString(),
    cwd,
    ...(gitRepo && { gitRepo }),
    ...(gitBranch && { gitBranch }),
    ...(model && { model }),
    ...(channel && { channel }),
    promptCount: messages.filter(({ type, subtype }) => type === 'user' && !subtype).length,
    ...calculateTokenStats(messages),
    ...countChanges(messages),
  };
}

export function calculateTokenStats(
  records: readonly ChatRecord[],
): Pick<SessionMetadata, 'totalTokens' | 'contextUsagePercent' | 'contextWindowSize'> {
  let totalTokens = 0;
  let window: number | undefined;
  let usage: { percent: number; window: number } | undefined;
  for (const record of records) {
    // Stands before the check for answers, as a subagent's tokens come in tool results.
    totalTokens += extractTaskToolTokens(record);
    if (record.type !== 'assistant') continue;
    const { usageMetadata, contextWindowSize } = record;
    const count = usageMetadata?.totalTokenCount;
    totalTokens += count ?? 0;
    if (contextWindowSize) window = contextWindowSize;
    if (count && contextWindowSize) {
      // Rounded to tenths of a percent: 51,234 of 200,000 gives 256.17, then 256, so 25.6.
      const percent = Math.round((count / contextWindowSize) * 1_000) / 10;
      usage = { percent, window: contextWindowSize };
    }
  }
  // The window of the last measured answer goes first, so that percent and size belong together. A
  // later answer may name another window without a token count; such a window is used when nothing
  // was measured.
  const contextWindowSize = usage?.window ?? window;
  return {
    totalTokens,
    ...(usage && { contextUsagePercent: usage.percent }),
    ...(contextWindowSize !== undefined && { contextWindowSize }),
  };
}

/** Of a finished subagent. */
export function extractTaskToolTokens({ type, toolCallResult }: ChatRecord): number {
  const display: unknown = toolCallResult?.resultDisplay;
  if (type !== 'tool_result' || !isRecord(display) || display['type'] !== 'task_execution')
    return 0;
  const { executionSummary: summary } = display;
  if (!isRecord(summary)) return 0;
  const read = (name: string) => {
    const count = summary[name];
    return typeof count === 'number' ? count : 0;
  };
  // A given total is taken as it is, even 0. Without one the parts are added up, and a part that
  // is no number counts as 0.
  if (typeof summary['totalTokens'] === 'number') return summary['totalTokens'];
  return ['inputTokens', 'outputTokens', 'thoughtTokens', 'cachedTokens']
    .map(read)
    .reduce((sum, count) => sum + count, 0);
}

function countChanges(
  records: readonly ChatRecord[],
): Pick<SessionMetadata, 'filesWritten' | 'linesAdded' | 'linesRemoved' | 'uniqueFiles'> {
  const files = new Set<string>();
  let linesAdded = 0;
  let linesRemoved = 0;
  for (const { toolCallResult } of records) {
    const display: unknown = toolCallResult?.resultDisplay;
    if (toolCallResult?.status !== 'success' || !isRecord(display)) continue;
    const { filePath, fileName, fileDiff, diffStat } = display;
    const path = typeof filePath === 'string' ? filePath : fileName;
    if (typeof fileDiff !== 'string' || typeof path !== 'string') continue;
    // Comes before the look at `diffStat`, so a change without line counts still names its file.
    files.add(path);
    if (!isRecord(diffStat)) continue;
    linesAdded += Number(diffStat['linesAdded']) || 0;
    linesRemoved += Number(diffStat['linesRemoved']) || 0;
  }
  const uniqueFiles = [...files];
  return { filesWritten: uniqueFiles.length, linesAdded, linesRemoved, uniqueFiles };
}
