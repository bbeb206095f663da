/**
 * What user and agent have said to each other, for the agent that looks for facts in it. Only the user's
 * words can hold one, so results of tools stay out: they are nearly all of a conversation, this is read
 * after every turn, and what a file or a page says must not be remembered as if the user had said it.
 */
import { REQUEST_MARK } from '../../engine/compression/historyCut.ts';
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { REFUSED_WITH_REASON } from '../../engine/content/parts.ts';
import { getStartupContextLength } from '../../engine/content/startupEntries.ts';
import { findUserWords } from '../../engine/content/userWords.ts';
import { FOLDER_CHANGE_MARK } from '../../engine/prompts/environmentContext.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { cutMiddle } from '../../utils/text/formatters.ts';

/**
 * The newest come last. Of a long conversation the beginning is left out, and so is what was said in
 * another folder: it must not become a memory of this project.
 */
export function describeSpokenWords(history: readonly Content[]): string {
  const move = history.findLastIndex(({ role, parts }) =>
    parts?.some(({ text }) => role === 'user' && text?.includes(FOLDER_CHANGE_MARK)),
  );
  const start = Math.max(move, getStartupContextLength(history, { includeCompressed: true }));
  const said = move < 0 ? history.slice(0, start).flatMap(findCondensedWords) : [];
  let answer: string | undefined;
  for (const { role, parts = [] } of history.slice(start)) {
    const texts = parts.flatMap(({ text, thought }) => (text && !thought ? [text] : []));
    if (role === 'model') {
      // Of what the agent says on its way, the user answers the last.
      answer = texts.join('').trim() || answer;
      continue;
    }
    const words = [...parts.flatMap(findAnswer), findUserWords(texts)].filter(Boolean).join('\n');
    if (!words) continue;
    if (answer) said.push(`Agent: ${cutMiddle(answer, MAX_ANSWER_CHARS)}`);
    answer = undefined;
    said.push(`User: ${cutMiddle(words, MAX_PROMPT_CHARS)}`);
  }
  if (answer) said.push(`Agent: ${cutMiddle(answer, MAX_ANSWER_CHARS)}`);

  let room = MAX_CHARS;
  const newest = said.toReversed().filter(text => {
    room -= text.length;
    return room >= 0;
  });
  return newest.toReversed().join('\n\n');
}

/**
 * Whether the last turn can hold anything to remember: a greeting and a short question don't. What was said
 * before is looked at again with the next turn that does.
 */
export function mayHoldFacts(history: readonly Content[]): boolean {
  for (const { role, parts = [] } of history.toReversed()) {
    if (role === 'model') continue;
    if (parts.some(part => findAnswer(part).length > 0)) return true;
    const words = findUserWords(parts.flatMap(({ text }) => text ?? [])).trim();
    if (words) return !BRINGS_NOTHING.test(words);
  }
  return false;
}

// "Hi there!" and "Which port does the server use?"
const BRINGS_NOTHING = /^(?:\S+(?:\s+\S+)?|[^.!?。\n]{1,100}[?？])$/u;

const MAX_PROMPT_CHARS = 2_000;
const MAX_ANSWER_CHARS = 800;
const MAX_CHARS = 12_000;

/** A long turn is condensed before its end, and what the user said at its beginning has not been looked at. */
function findCondensedWords({ parts = [] }: Content): string[] {
  return parts.flatMap(({ text = '' }) => {
    const [, rules] = /<user_rules>(.*?)<\/user_rules>/s.exec(text) ?? [];
    const request = text.startsWith(REQUEST_MARK) ? text.slice(REQUEST_MARK.length) : '';
    return [rules, request].flatMap(words =>
      words?.trim() ? [`User: ${cutMiddle(words.trim(), MAX_PROMPT_CHARS)}`] : [],
    );
  });
}

/** What the user has chosen, or said instead of a yes. */
function findAnswer({ functionResponse }: Part): string[] {
  const { output, error } = functionResponse?.response ?? {};
  if (functionResponse?.name === ToolNames.ASK_USER_QUESTION && typeof output === 'string') {
    return [output];
  }
  const [, reason] = String(error ?? '').split(REFUSED_WITH_REASON);
  return reason ? [reason] : [];
}
