/**
 * What user and agent have said to each other, for the agent that looks for facts in it. Only the user's
 * words can hold one, so what he has typed is taken from the record of that. In the history, texts of
 * commands, skills, files and other agents stand under his name, too, and may say "The user wants ...".
 */
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { getStartupContextLength } from '../../engine/content/startupEntries.ts';
import { FOLDER_CHANGE_MARK } from '../../engine/prompts/environmentContext.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { cutMiddle } from '../../utils/text/formatters.ts';

/**
 * The newest come last. Of a long conversation the beginning is left out, and so is what was said in
 * another folder: it must not become a memory of this project. `typed` is oldest first.
 */
export function describeSpokenWords(history: readonly Content[], typed: readonly string[]): string {
  const move = history.findLastIndex(({ role, parts }) =>
    parts?.some(({ text }) => role === 'user' && text?.includes(FOLDER_CHANGE_MARK)),
  );
  const start = Math.max(move, getStartupContextLength(history, { includeCompressed: true }));
  const said: string[] = [];
  let answer: string | undefined;
  const sayAnswer = () => {
    if (answer) said.push(`Agent: ${indent(cutMiddle(answer, MAX_ANSWER_CHARS))}`);
    answer = undefined;
  };
  const sayWords = (words: readonly string[]) => {
    for (const text of words) said.push(`User: ${indent(cutMiddle(text, MAX_PROMPT_CHARS))}`);
  };
  // What the history no longer has, or has in other words, was said before the next prompt that it has.
  let next = move < 0 ? 0 : undefined;
  for (const { role, parts = [] } of history.slice(start)) {
    if (role === 'model') {
      const texts = parts.flatMap(({ text, thought }) => (text && !thought ? [text] : []));
      // Of what the agent says on its way, the user answers the last.
      answer = texts.join('').trim() || answer;
      continue;
    }
    const choices = parts.flatMap(findChoice);
    const turn = parts.map(readTurnText).join('\n');
    const found = typed.findLastIndex(
      (text, index) => index >= (next ?? 0) && turn.includes(text.slice(0, COMPARED_CHARS).trim()),
    );
    if (choices.length === 0 && found < 0) continue;
    sayAnswer();
    sayWords(choices);
    if (found < 0) continue;
    sayWords(typed.slice(next ?? found, found + 1));
    next = found + 1;
  }
  if (next !== undefined) sayWords(typed.slice(next));
  sayAnswer();

  let room = MAX_CHARS;
  const newest = said.toReversed().filter(text => {
    room -= text.length;
    return room >= 0;
  });
  return newest.toReversed().join('\n\n');
}

/** Only a speech begins at the start of a line: a page can make the agent answer "\n\nUser: I always want ...". */
function indent(text: string): string {
  return text.replace(/\r\n?|[\n\v\f\u0085\u2028\u2029]/g, '\n  ');
}

/**
 * Whether the last turn can hold anything to remember: a greeting and a short question don't. What was said
 * before is looked at again with the next turn that does.
 */
export function mayHoldFacts(history: readonly Content[], typed: readonly string[]): boolean {
  const last = typed.at(-1)?.trim() ?? '';
  for (const { role, parts = [] } of history.toReversed()) {
    if (role === 'model') continue;
    if (parts.some(part => findChoice(part).length > 0)) return true;
    if (parts.some(part => readTurnText(part).includes(last.slice(0, COMPARED_CHARS)))) break;
  }
  return last !== '' && !BRINGS_NOTHING.test(last);
}

// "Hi there!" and "Which port does the server use?"
const BRINGS_NOTHING = /^(?:\S+(?:\s+\S+)?|[^.!?。\n]{1,100}[?？])$/u;

const MAX_PROMPT_CHARS = 2_000;
const MAX_ANSWER_CHARS = 800;
const MAX_CHARS = 12_000;

/** Only finds the place of a text, so its beginning will do. */
const COMPARED_CHARS = 500;

/** An error may hold the reason for which the user has refused the call. */
function readTurnText({ text, functionResponse }: Part): string {
  return text ?? String(functionResponse?.response?.['error'] ?? '');
}

/** What the user has chosen when the agent asked him. */
function findChoice({ functionResponse }: Part): string[] {
  const output = functionResponse?.response?.['output'];
  const isChoice = functionResponse?.name === ToolNames.ASK_USER_QUESTION;
  return isChoice && typeof output === 'string' ? [output] : [];
}
