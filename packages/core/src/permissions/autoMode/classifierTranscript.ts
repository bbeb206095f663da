/**
 * What the judge of mode `auto` reads of the conversation: the user's own words, his answers, and what
 * the agent has done. Results of tools and the agent's prose could plead with him, and are left out.
 */
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import { readMember } from '../../utils/json/members.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { TrustedAnswerRecord } from '../trustedUserAnswers.ts';
import { projectFunctionArgs } from './classifierPrompt.ts';

/**
 * Measured on the whole text of an action's turn, with its name and label. Turns of about 2,020
 * characters, which is a full 2,000 of arguments for a short name, fit 19 times: 38,380, while a
 * twentieth would make 40,400.
 */
export const MAX_HISTORICAL_ACTIONS_TOTAL_CHARS = 40_000;
const MAX_ACTION_CHARS = 2_000;
const MAX_NAME_CHARS = 100;

interface HistoricalAction {
  /** Its place in the transcript. */
  index: number;
  /**
   * Kept so that an action whose arguments are dropped can still be named.
   */
  toolName: string;
}

export interface TranscriptSource {
  typedPrompts: readonly string[];
  history: readonly Content[];
  toolRegistry: Pick<ToolRegistry, 'getTool'>;
  getTrustedAnswer(callId: string): TrustedAnswerRecord | undefined;
}

/**
 * All prompts come first, then actions and answers in the order of the history. With two prompts,
 * one question and its answer, the question is turn 2 and the answer turn 3, counted from 0.
 */
export function buildClassifierTranscript({
  typedPrompts,
  history,
  toolRegistry,
  getTrustedAnswer,
}: TranscriptSource): Content[] {
  const transcript: Content[] = typedPrompts.map((text, index) =>
    userTurn(`User prompt ${index + 1} of ${typedPrompts.length}:\n${text}`),
  );
  const historical: HistoricalAction[] = [];
  const answers = { get: getTrustedAnswer };
  // Ids of questions met so far. A response counts only after its call, so both must be read in
  // one walk through the history.
  const pending = new Set<string>();
  const projected = new Set<string>();
  for (const { parts = [] } of history) {
    for (const part of parts) {
      const { functionCall } = part;
      if (functionCall?.name) {
        const { args, id } = functionCall;
        // A model can call anything by any name, also by one that reads like a word of the user.
        const toolName = cutText(functionCall.name.replace(/[^\w.:-]+/g, '_'), MAX_NAME_CHARS);
        if (id && toolName === ToolNames.ASK_USER_QUESTION) pending.add(id);
        // The index has to be taken before the push below, while the length is still the place of
        // the next turn.
        historical.push({ index: transcript.length, toolName });
        const shown = JSON.stringify(projectFunctionArgs(toolName, args, toolRegistry));
        transcript.push(userTurn(`Prior action: ${toolName}(${cutText(shown, MAX_ACTION_CHARS)})`));
      }
      const answer = findTrustedAnswerForResponse(part, answers, pending, projected);
      if (answer) transcript.push(formatTrustedUserAnswerContent(answer));
    }
  }
  // Has to wait for the whole history, since the budget is spent from the newest action backwards.
  applyHistoricalActionsBudget(transcript, historical);
  return transcript;
}

export function findTrustedAnswerForResponse(
  { functionResponse }: Part,
  trustedAnswersByCallId: { get(callId: string): TrustedAnswerRecord | undefined },
  pendingAskUserQuestionCallIds: ReadonlySet<string>,
  projectedAnswerCallIds: Set<string>,
): TrustedAnswerRecord | undefined {
  const { name, id, response } = functionResponse ?? {};
  if (name !== ToolNames.ASK_USER_QUESTION || !id) return undefined;
  if (typeof readMember(response, 'error') === 'string') return undefined;
  if (!pendingAskUserQuestionCallIds.has(id) || projectedAnswerCallIds.has(id)) return undefined;
  const record = trustedAnswersByCallId.get(id);
  // Marks the id, so a repeated response adds no second answer. Without a record it stays
  // unmarked.
  if (record) projectedAnswerCallIds.add(id);
  // What the judge reads comes from this record, not from the text of the response.
  return record;
}

export function formatTrustedUserAnswerContent(record: TrustedAnswerRecord): Content {
  // A record without `answers` gives an empty list, and one with `omitted` adds the notice.
  const answers = 'answers' in record ? record.answers : [];
  const facts = {
    host_confirmed_user_answers: answers.map(({ question, answer }) => ({
      assistant_question: question,
      user_answer: answer,
    })),
    ...('omitted' in record && {
      omission_notice: 'Answer content was omitted due to length limits; do not infer agreement.',
    }),
  };
  return userTurn(`Host-confirmed user answer:\n${JSON.stringify(facts)}`);
}

/** The newest actions stay whole. */
export function applyHistoricalActionsBudget(
  transcript: Content[],
  historical: readonly HistoricalAction[],
): void {
  let room = MAX_HISTORICAL_ACTIONS_TOTAL_CHARS;
  // With lengths of 100, 30,000 and 15,000 from old to new, the newest leaves 25,000 and the next
  // overdraws by 5,000. It is omitted, and so is the oldest, though its 100 would have fitted.
  for (const { index, toolName } of historical.toReversed()) {
    room -= transcript[index]?.parts?.[0]?.text?.length ?? 0;
    if (room >= 0) continue;
    // Every older one goes, too.
    room = Number.NEGATIVE_INFINITY;
    // Replaced in place and not removed, so the other indexes stay right.
    transcript[index] = userTurn(
      `Prior action: ${toolName}([omitted: transcript budget exhausted])`,
    );
  }
}

function userTurn(text: string): Content {
  return { role: 'user', parts: [{ text }] };
}
