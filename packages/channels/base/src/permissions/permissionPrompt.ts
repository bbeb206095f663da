import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { sanitizePromptText, sanitizeQuotedText } from '../text/guards.ts';
import {
  type PermissionPresentationDecision,
  permissionParameterSummary,
  permissionToolName,
} from './permissionChoices.ts';
import { ANSWER_WORDS, type PermissionLocale } from './permissionCopy.ts';

/**
 * What a member reads before he says yes: all of it, since what stands behind a cut could be the dangerous
 * end. Nothing when it is longer than a chat can show, or when a key stands where a program could be named.
 */
export function describePermissionRequest(
  toolCall: unknown,
  maxLength: number,
): string | undefined {
  const content = readMember(toolCall, 'content');
  const details = Array.isArray(content)
    ? content.map(describeContent).filter(Boolean).map(keepApart)
    : [];
  const title = readText(toolCall, 'title') ?? '';
  const command = readText(readMember(toolCall, 'rawInput'), 'command');
  // A warning may happen to hold the same words: `git run`.
  const isRepeated = Boolean(
    command && details.some(text => text.startsWith('```') && text.includes(command)),
  );
  const parts = [...(title && !isRepeated ? [fenceText(title)] : []), ...details];
  if (parts.length === 0) return undefined;
  const kind = readText(toolCall, 'kind') ?? '';
  const question = QUESTIONS.get(kind) ?? describeTool(toolCall);
  const whole = sanitizePromptText([question, ...parts].join('\n'));
  let isReadable = true;
  const text = maskSecrets(whole, (...found) => {
    isReadable &&= !mayBeName(...found);
    return hideValue(...found);
  });
  return isReadable && text.length <= maxLength ? text : undefined;
}

/**
 * "Answer: yes · always (run 'npm test' commands) · no". What "always" covers stands there whole, where
 * buttons have little room.
 */
export function describeAnswers(
  decisions: readonly PermissionPresentationDecision[],
  { locale, always = '', number }: { locale: PermissionLocale; always?: string; number?: number },
): string {
  const words = ANSWER_WORDS[locale];
  const suffix = number === undefined ? '' : ` ${number}`;
  const answers = decisions.map(({ kind }) => {
    if (kind === 'allow_once') return `${words.yes[0]}${suffix}`;
    if (kind === 'deny') return `${words.no[0]}${suffix}`;
    return `${words.always[0]}${suffix} (${toInlineCode(always.replace(/^Always Allow /, ''))})`;
  });
  return `${locale === 'zh' ? '回答：' : 'Answer: '}${answers.join(' · ')}`;
}

/**
 * The name of a folder can begin a block of code or a picture. Then the chat would show the command below it in
 * other words, or not at all. And a folder `my*files*` would be shown as another one.
 */
function keepApart(text: string): string {
  const [, fence] = /^(`{3,})\n[\s\S]*\n\1$/.exec(text) ?? [];
  const isBlock = fence !== undefined && text.split(fence).length === 3;
  // A plan is written in Markdown.
  const signs = text.includes('\n') ? OPENING_SIGN : MARKDOWN_SIGN;
  return !isBlock && signs.test(text) ? fenceText(text) : text;
}

const OPENING_SIGN = /`{3}|~{3}|\[IMAGE:/i;
/** Within a word, as in `my_files`, and alone, as in `~/notes`, two of them mean nothing. */
const MARKDOWN_SIGN = /[`*<[\]\\]|~.*~|\$.*\$|&[#\w]|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/u;

/** Else a command in it would be read as Markdown, which hides what it is made of. */
function toInlineCode(text: string): string {
  const line = maskSecrets(sanitizeQuotedText(text, LONGEST_SCOPE), hideValue);
  const runs = line.match(/`+/g) ?? [];
  const fence = '`'.repeat(Math.max(0, ...runs.map(({ length }) => length)) + 1);
  return line.includes('`') ? `${fence} ${line} ${fence}` : `${fence}${line}${fence}`;
}

/**
 * Hides a value, and nothing that a shell would do: in `token=a1;reboot` only "a1" is one. What the member
 * allows must not stand behind a mask.
 */
function hideValue(secret: string, sign: string, before: string): string {
  // Of a private key, the lines that are too long for a command.
  if (secret.startsWith('-----')) return secret.replace(/[\w+/=]{40,}/g, MASK);
  if (isWord(secret, sign, before)) return secret;
  return secret.replace(/^[^\s;&|<>(){}$`\\]+/, MASK);
}

/** `npx npm-made-of-plain-words` looks like a key to a pattern, and runs what it names. */
function isWord(secret: string, sign: string, before: string): boolean {
  // `token= program` runs the program, `token=@file` sends the file, and `token:x/run.sh` is a path.
  if (/\w=[ \t]/.test(sign) || /^[@/~.]|\.\.\/|\.[a-z]{1,4}$/i.test(secret)) return true;
  const isRandom = /(?:\d[a-z]+){2}/i.test(secret);
  // `https://code.example/hooks/name-of-a-package` is an address like any other.
  return !isRandom && (sign.endsWith('/') || !isValue(before + sign));
}

function mayBeName(secret: string, sign: string, before: string): boolean {
  return !secret.startsWith('-----') && !isWord(secret, sign, before) && !isValue(before + sign);
}

/** Whether what follows is a value, and can't be what is run, installed or deleted. */
function isValue(before: string): boolean {
  return VALUE_PLACES.some(place => place.test(before));
}

/** Under `GIT_ASKPASS`, `TOKEN_COMMAND` and `--key-file` stands a program or a file. */
const SECRET_NAME =
  '(?<!ask)(?:key|token|secret|pass(?:word|wd|phrase)?|pwd|auth|credential)s?(?:[_-]?\\d+)?';
const VALUE_PLACES = [
  // `API_KEY=`, `"token": "`
  new RegExp(`${SECRET_NAME}["'\`]?(?:=|[ \\t]*:[ \\t]*|[ \\t]+is[ \\t]+)["'\`]?$`, 'i'),
  // `--api-key `
  new RegExp(`(?:^|\\s)--?[\\w-]{0,40}${SECRET_NAME}[ \\t]+["'\`]?$`, 'i'),
  /:[ \t]*(?:bearer|basic|token)[ \t]+$/i,
  // The host can be read.
  /$(?<=:\/\/[^\s;&|<>(){}$`\\]*)/,
];

function describeTool(toolCall: unknown): string {
  const parameters = permissionParameterSummary(toolCall);
  const name = permissionToolName(toolCall);
  return `May I use ${name}${parameters ? ` (${parameters})` : ''}?`;
}

function describeContent(entry: unknown): string {
  if (readText(entry, 'type') !== 'diff')
    return readText(readMember(entry, 'content'), 'text') ?? '';
  const path = readText(entry, 'path') ?? '';
  const [before, after] = [readText(entry, 'oldText') ?? '', readText(entry, 'newText') ?? ''];
  const lines = createPatchSmart(path, before, after, '', '').trimEnd().split('\n').slice(2);
  return fenceText(lines.join('\n'));
}

const QUESTIONS: ReadonlyMap<string, string> = new Map([
  ['execute', 'May I run this?'],
  ['edit', 'May I change this?'],
]);
const MASK = '[secret]';
const LONGEST_SCOPE = 12_000;
