/** Adds key bindings to the list of an editor, and leaves everything else in it as it is. */
import { readMember } from '@tarn-code/core/utils/json/members';
import { getNodeValue, type Node, type ParseError, parseTree, stripComments } from 'jsonc-parser';
import { detectFormattingOptions } from '../../../utils/jsoncEditor.ts';

export const NEWLINE_KEYS = ['shift+enter', 'ctrl+enter'] as const;

export interface KeyBindingsChange {
  /** The new content; the old one when nothing is missing. */
  text: string;
  /** Keys that do something else in the terminal already. */
  takenKeys: string[];
}

/** Nothing when the file holds no list that could be read. */
export function addNewlineBindings(text: string): KeyBindingsChange | undefined {
  const errors: ParseError[] = [];
  const content = text.trim() === '' ? '[]\n' : text;
  const list = parseTree(content, errors, { allowTrailingComma: true });
  if (errors.length > 0 || list?.type !== 'array') return undefined;
  const bindings: unknown[] = getNodeValue(list);
  const takenKeys: string[] = [];
  const missing = NEWLINE_KEYS.filter(key => {
    const rivals = bindings.filter(binding => isForTerminal(binding, key));
    if (rivals.length > 0 && !rivals.some(isNewline)) takenKeys.push(key);
    return rivals.length === 0;
  });
  return { takenKeys, text: missing.length > 0 ? append(content, list, missing) : text };
}

/** Before the end of the list, so that remarks stay beside what they speak of. */
function append(text: string, list: Node, keys: readonly string[]): string {
  const { eol } = detectFormattingOptions(text);
  const added = keys.map(key => `  ${JSON.stringify(createBinding(key))}`).join(`,${eol}`);
  const end = list.offset + list.length - 1;
  const last = list.children?.at(-1);
  const lastEnd = last ? last.offset + last.length : end;
  const comma = last && !hasComma(text.slice(lastEnd, end)) ? ',' : '';
  const rest = text.slice(lastEnd, end).trimEnd();
  return `${text.slice(0, lastEnd)}${comma}${rest}${eol}${added}${eol}${text.slice(end)}`;
}

function hasComma(text: string): boolean {
  return stripComments(text).includes(',');
}

export function createBinding(key: string): object {
  return { key, command: COMMAND, when: 'terminalFocus', args: { text: '\n' } };
}

const COMMAND = 'workbench.action.terminal.sendSequence';

/** A binding without a condition counts everywhere; one of "-command" only takes a default away. */
function isForTerminal(binding: unknown, key: string): boolean {
  const condition = readMember(binding, 'when');
  const name = readMember(binding, 'key');
  if (String(readMember(binding, 'command')).startsWith('-')) return false;
  return (
    typeof name === 'string' &&
    name.toLowerCase().replace(/\s/g, '') === key &&
    (typeof condition !== 'string' || /(?<!!)terminalFocus/.test(condition))
  );
}

function isNewline(binding: unknown): boolean {
  return (
    readMember(binding, 'command') === COMMAND &&
    readMember(readMember(binding, 'args'), 'text') === '\n'
  );
}
