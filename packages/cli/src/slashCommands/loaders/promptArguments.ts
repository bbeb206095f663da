/** What a user types behind a server's prompt, and what the server wants to know. */
import type { McpPrompt } from '@tarn-code/core/mcp/mcpClient';
import { t } from '../../i18n/translate.ts';
import type { CompletionItem } from '../model/slashCommand.ts';

type Declared = NonNullable<McpPrompt['arguments']>;

export interface PromptArguments {
  values: Record<string, string>;
  /** What no argument is left for. */
  rest: string;
}

/** Fails with a text that lists all arguments when a required one is missing. */
export function readPromptArguments(text: string, declared: Declared): PromptArguments {
  const values: Record<string, string> = {};
  const unnamed: string[] = [];
  for (const { name, value, raw } of splitArguments(text)) {
    if (name !== undefined && declared.some(each => each.name === name)) values[name] = value;
    else unnamed.push(name === undefined ? value : raw);
  }
  const open = declared.filter(({ name }) => values[name] === undefined);
  for (const [index, { name }] of open.entries()) {
    // Who types a sentence for the last one needs no quotes.
    const own = index === open.length - 1 ? unnamed.splice(0).join(' ') : unnamed.shift();
    if (own) values[name] = own;
  }
  const missing = declared.filter(({ name, required }) => required && !values[name]);
  if (missing.length > 0) throw new Error(describeMissing(missing, declared));
  return { values, rest: unnamed.join(' ') };
}

/** Names that are still to be given, while one of them is typed. */
export function suggestPromptArguments(partial: string, declared: Declared): CompletionItem[] {
  const words = splitArguments(partial);
  const last = words.at(-1);
  if (last && (last.name !== undefined || !last.raw.startsWith('-'))) return [];
  const before = last ? partial.slice(0, partial.length - last.raw.length) : '';
  return declared
    .filter(({ name }) => !words.some(word => word.name === name))
    .filter(({ name }) => `--${name}`.startsWith(last?.raw ?? ''))
    .map(({ name, description }) => ({
      value: `${before}--${name}=`,
      label: `--${name}=`,
      ...(description && { description }),
      // The value follows without a blank.
      isDirectory: true,
    }));
}

/** "<to> [tone]", as it is shown behind the name of the command. */
export function describePromptArguments(declared: Declared): string {
  return declared.map(({ name, required }) => (required ? `<${name}>` : `[${name}]`)).join(' ');
}

interface Argument {
  name?: string;
  value: string;
  raw: string;
}

/** A quote counts where a value begins: "don't" has none. */
function splitArguments(text: string): Argument[] {
  return Array.from(text.matchAll(ARGUMENT)).flatMap(match => {
    const [raw, name, inDouble, inSingle, plain = ''] = match;
    const value = inDouble?.replace(/\\(["\\])/g, '$1') ?? inSingle ?? plain;
    return raw ? { raw, value, ...(name !== undefined && { name }) } : [];
  });
}

const ARGUMENT = /(?:--([^\s="']+)=)?(?:"((?:\\.|[^"\\])*)"(?!\S)|'([^']*)'(?!\S)|(\S+)|(?<==))/g;

function describeMissing(missing: Declared, declared: Declared): string {
  const lines = declared.map(({ name, description, required }) =>
    [`  --${name}=…`, description, required ? '' : `(${t('optional')})`].filter(Boolean).join('  '),
  );
  const names = missing.map(({ name }) => name).join(', ');
  return [t('Missing: {{names}}. The arguments are:', { names }), ...lines].join('\n');
}
