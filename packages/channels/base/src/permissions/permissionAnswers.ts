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
  const words = text.trim();
  const command = /^\/(approve|always|deny)(?:\s+(\S+))?$/i.exec(words);
  if (command) {
    const [, name = '', selector = ''] = command;
    const decision = COMMANDS[name.toLowerCase() as keyof typeof COMMANDS];
    return { decision, selector, instead: '', isWord: false };
  }
  const { yes, always, no } = ANSWER_WORDS[locale];
  const is = (list: readonly string[], word: string) => list.includes(word.toLowerCase());
  const [, word = '', selector = ''] = /^(\p{L}+)(?:\s+(\d{1,3}))?\s*[.!。！]*$/u.exec(words) ?? [];
  const plain = { selector, instead: '', isWord: true };
  if (is(yes, word)) return { decision: 'allow_once', ...plain };
  if (is(always, word)) return { decision: 'allow_always', ...plain };
  if (is(no, word)) return { decision: 'deny', ...plain };
  const refusal = /^(\p{L}+)(?:\s+(\d{1,3}))?\s*[,.;:!，。；：！]+\s*([\s\S]+)$/u.exec(words);
  const [, first = '', number = '', instead = ''] = refusal ?? [];
  if (!is(no, first)) return undefined;
  return { decision: 'deny', selector: number, instead: instead.trim(), isWord: true };
}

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

/** The platform gives it back without its Markdown, and of a long text the first or the last part. */
function isQuoteOf(quoted: string, text: string): boolean {
  const [found, whole] = [quoted, text].map(each => each.replace(/[^\p{L}\p{N}]+/gu, ''));
  if (!found || !whole) return false;
  return found.includes(whole.slice(0, END_CHARS)) || found.includes(whole.slice(-END_CHARS));
}

/** Enough to hold more than the words that all questions have. */
const END_CHARS = 200;
