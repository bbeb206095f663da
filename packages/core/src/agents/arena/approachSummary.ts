/** Tells in one sentence how an agent of an arena has gone about its task. */
import { parseLooseJsonObject } from '../../engine/sideRequests/looseJson.ts';
import { runSideQuery, type SideQueryConfig } from '../../engine/sideRequests/sideQuery.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readText } from '../../utils/json/members.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { AgentMessage } from '../runtime/agentMessages.ts';
import { summarizeDiff } from './agentDiff.ts';
import { type ArenaAgentResult, isSuccess } from './arenaResult.ts';

/**
 * After this time the figures stand in for the sentence.
 */
const SUMMARY_MS = 20_000;
const MAX_DIFF_LENGTH = 20_000;
const MAX_TRANSCRIPT_LENGTH = 6_000;
const MAX_TEXT_LENGTH = 2_000;

const INSTRUCTION =
  'Summarize this Arena agent approach for user comparison. Use git diff as the source of truth for what changed. Use transcript/finalText only to infer intent and architectural decisions. Do not pick a winner. Return only compact JSON: {"summary":"one sentence summary"}.';

/** Never fails: figures take the place of a sentence that could not be had. */
export async function generateAgentApproachSummary(
  config: SideQueryConfig,
  task: string,
  result: ArenaAgentResult,
  transcript: readonly AgentMessage[],
  signal: AbortSignal,
): Promise<string> {
  // An agent without a usable result is described at once, which saves a request to the model.
  if (!isSuccess(result.status)) return describeResult(result);
  const prompt = { task, instruction: INSTRUCTION, agent: describeAgent(result, transcript) };
  try {
    // There is a single attempt, ended by the caller's signal or by the 20 seconds, whichever
    // comes first. Both end in the catch below, so a caller that aborts gets the figures too, not
    // an error.
    const { text } = await runSideQuery(config, {
      purpose: 'arena-approach-summary',
      contents: [{ role: 'user', parts: [{ text: JSON.stringify(prompt, null, 2) }] }],
      maxAttempts: 1,
      abortSignal: AbortSignal.any([signal, AbortSignal.timeout(SUMMARY_MS)]),
    });
    // `||` and not `??`, because a summary of nothing but blanks is empty after `trim` and has to
    // give way to the figures as well.
    return readText(parseLooseJsonObject(text), 'summary')?.trim() || describeResult(result);
  } catch (error) {
    logger.warn(`Failed to generate Arena approach summary for ${result.agentId}:`, error);
    return describeResult(result);
  }
}

/** What can be said without a model. */
export function describeResult(
  result: Pick<ArenaAgentResult, 'status' | 'error' | 'diff' | 'diffSummary' | 'stats'>,
): string {
  // The lines of the diff are counted only when there is no summary. A summary that names no files
  // is believed, even beside a diff with text.
  const { status, error, diff, diffSummary = summarizeDiff(diff), stats } = result;
  if (!isSuccess(status)) {
    return `Did not produce an applicable result${error ? `: ${error}` : ''}.`;
  }
  const { files, additions, deletions } = diffSummary;
  // Decided by the files, not by the lines, so this comes before any figure is put into words.
  if (files.length === 0) return 'No code changes detected.';
  const fileWord = files.length === 1 ? 'file' : 'files';
  const callWord = stats.totalToolCalls === 1 ? 'tool call' : 'tool calls';
  return `Changed ${files.length} ${fileWord} with ${stats.totalToolCalls} ${callWord} (+${additions}/-${deletions}).`;
}

/**
 * Puts together what the model gets to see. Without a summary the figures are zero here, unlike in
 * `describeResult`, which counts them from the diff. The diff itself still goes along, and the
 * instruction makes it the source of truth.
 */
function describeAgent(result: ArenaAgentResult, transcript: readonly AgentMessage[]): object {
  const { agentId, model, status, finalText = '', diff, diffSummary, stats } = result;
  const { files = [], additions = 0, deletions = 0 } = diffSummary ?? {};
  return {
    agentId,
    model: model.modelId,
    status,
    metrics: {
      files: files.length,
      additions,
      deletions,
      tokens: stats.totalTokens,
      durationMs: stats.totalDurationMs,
      toolCalls: stats.totalToolCalls,
    },
    files,
    finalText: cutText(finalText, MAX_TEXT_LENGTH),
    transcript: formatTranscript(transcript),
    diff: cutText(diff, MAX_DIFF_LENGTH),
  };
}

/**
 * Leaves out thoughts and cuts the joined text, not each message, so one long message can use up
 * the room of the others.
 */
export function formatTranscript(transcript: readonly AgentMessage[]): string {
  const lines = transcript
    .filter(({ thought }) => !thought)
    .map(({ role, content, metadata }) => {
      // A message with a tool name gets it in its label: a failed `edit` with the content `c`
      // becomes `tool_result:edit (failed): c`.
      const tool = readText(metadata, 'toolName');
      const label = tool === undefined ? role : `${role}:${tool}`;
      const { success } = metadata ?? {};
      // Without a boolean there is no suffix, so a message whose outcome is not known is not shown
      // as a failure.
      const suffix = typeof success === 'boolean' ? (success ? ' (ok)' : ' (failed)') : '';
      return `${label}${suffix}: ${content}`;
    });
  return cutText(lines.join('\n'), MAX_TRANSCRIPT_LENGTH);
}

const logger = createDebugLogger('ARENA');
