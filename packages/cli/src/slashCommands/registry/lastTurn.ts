/*
 * Tells whether a conversation stopped in the middle of a turn, and turns its unanswered end into
 * a prompt for a headless run. Taking the turn asks the client for unanswered input first and
 * falls back on the history, which is repaired, read and stripped in that order. This changes the
 * client's history, while classifying only reads it.
 */
import type { Config } from '@tarn-code/core/config/config';
import { repairOrphanedToolUseTurns } from '@tarn-code/core/engine/chat/historyRepair';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import {
  detectTurnInterruption,
  type TurnInterruption,
} from '@tarn-code/core/sessions/resume/turnInterruption';
import { FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import type { HeadlessPrompt } from './runHeadlessSlashCommand.ts';

/** What the conversation was in the middle of. One with gaps can't be continued. */
export function classifyLastTurn(
  config: Pick<Config, 'getLlmClient' | 'getResumedSessionData'>,
): TurnInterruption['kind'] {
  if (config.getResumedSessionData()?.historyGaps?.length) return 'none';
  return detectTurnInterruption(config.getLlmClient()?.getHistoryShallow() ?? []).kind;
}

/** Takes out of the history what the model has not answered, so that it can be sent again. */
export function takeInterruptedTurn(
  config: Pick<Config, 'getLlmClient' | 'getResumedSessionData'>,
): HeadlessPrompt {
  const client = config.getLlmClient();
  const parts = client?.takeUnansweredInput();
  if (parts) return createHeadlessPrompt(parts);
  if (!client || classifyLastTurn(config) === 'none') {
    throw new FatalError('There is no interrupted turn to continue.');
  }
  // The repair edits the array it gets, so it works on a copy, which replaces the history only if
  // something was injected.
  const history = [...client.getHistoryShallow()];
  if (repairOrphanedToolUseTurns(history).injected.length > 0) client.setHistory(history);
  // Has to be read before the next call strips these entries.
  const left = detectTurnInterruption(client.getHistoryShallow());
  client.stripOrphanedUserEntriesFromHistory();
  return createHeadlessPrompt(left.kind === 'interrupted_prompt' ? left.parts : []);
}

function createHeadlessPrompt(content: Part[]): HeadlessPrompt {
  // One function response is enough for "tool_results"; empty content gives "retry".
  const hasResults = content.some(part => part.functionResponse);
  return { kind: 'prompt', content, turnKind: hasResults ? 'tool_results' : 'retry' };
}
