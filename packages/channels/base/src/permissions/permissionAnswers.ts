import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { PermissionDecision } from './permissionChoices.ts';
import { ANSWER_WORDS, type PermissionLocale } from './permissionCopy.ts';

export interface PermissionAnswer {
  decision: PermissionDecision;
  /** Which question is meant, where several are open: its number, or the id of its request. */
  selector: string;
  /** What the member wants instead: "no, use pnpm". */
  instead: string;
  /** A word may have been meant for something else; a command is not. */
  isWord: boolean;
}

/** Nothing for a text that is no answer. */
export function readPermissionAnswer(
  text: string,
  locale: PermissionLocale,
): PermissionAnswer | undefined {
  // A thumb has the colour that the member has chosen.
  const words = text.trim().replace(/\p{Emoji_Modifier}/gu, '');
  const command = /^\/(approve|always|deny)(?:\s+(\S+))?$/i.exec(words);
  if (command) {
    const [, name = '', selector = ''] = command;
    const decision = COMMANDS[name.toLowerCase() as keyof typeof COMMANDS];
    return { decision, selector, instead: '', isWord: false };
  }
  const { yes, always, no } = ANSWER_WORDS[locale];
  const is = (list: readonly string[], word: string) => list.includes(word.toLowerCase());
  const [, word = '', selector = ''] =
    /^(\p{L}+|👍|👎)(?:\s+(\d{1,3}))?\s*[.!。！]*$/u.exec(words) ?? [];
  const plain = { selector, instead: '', isWord: true };
  const [, polite = word] = POLITE_ANSWER.exec(words) ?? [];
  if (is(yes, polite)) return { decision: 'allow_once', ...plain };
  if (is(always, word)) return { decision: 'allow_always', ...plain };
  if (is(no, word)) return { decision: 'deny', ...plain };
  const refusal = /^(\p{L}+)(?:\s+(\d{1,3}))?\s*[,.;:!，。；：！]+\s*([\s\S]+)$/u.exec(words);
  const [, first = '', number = '', instead = ''] = refusal ?? [];
  if (!is(no, first)) return undefined;
  return { decision: 'deny', selector: number, instead: instead.trim(), isWord: true };
}

/** "ok, do it" and "yes please" say no more than the word in front. */
const POLITE_ANSWER =
  /^(\p{L}+),?\s+(?:please|thanks|thank you|do (?:it|that|so)|go ahead|run it|bitte|danke)\s*[.!]*$/iu;

const COMMANDS = { approve: 'allow_once', always: 'allow_always', deny: 'deny' } as const;

/** A question of the chat, as far as it can be told from all else that was said there. */
export interface AskedText {
  text: string;
  /** Since then something else was said in the chat. */
  isOvertaken: boolean;
}

/**
 * Whether the answer can only be about this question. "Shall I greet you in French?" wants a "yes" as well, and
 * that must not let a command run.
 */
export function isMeantFor(
  { text, isOvertaken }: AskedText,
  { selector, isWord }: PermissionAnswer,
  { referencedText }: Pick<ChannelEnvelope, 'referencedText'>,
): boolean {
  if (!isWord || selector !== '') return true;
  return referencedText === undefined ? !isOvertaken : isQuoteOf(referencedText, text);
}

/**
 * The platform gives it back without its Markdown, perhaps with a label in front, and of a long text only a part. An
 * earlier question may begin with the same words, so each letter counts.
 */
function isQuoteOf(quoted: string, text: string): boolean {
  const [found, whole] = [quoted, text].map(each => each.replace(/[^\p{L}\p{N}]+/gu, ''));
  if (!found || !whole) return false;
  const isPart = found.length >= PART_LETTERS && whole.includes(found.slice(LABEL_LETTERS));
  return isPart || found.includes(whole);
}

/** Enough to hold more than the words that all questions have. */
const PART_LETTERS = 200;
const LABEL_LETTERS = 80;
