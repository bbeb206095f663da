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
 * end. Nothing when it is longer than a chat can show.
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
  const isRepeated = Boolean(command && details.some(text => text.includes(command)));
  const parts = [...(title && !isRepeated ? [fenceText(title)] : []), ...details];
  if (parts.length === 0) return undefined;
  const kind = readText(toolCall, 'kind') ?? '';
  const question = QUESTIONS.get(kind) ?? describeTool(toolCall);
  const text = maskSecrets(sanitizePromptText([question, ...parts].join('\n')), hideValue);
  return text.length > maxLength ? undefined : text;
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
 * other words, or not at all.
 */
function keepApart(text: string): string {
  const [, fence] = /^(`{3,})\n[\s\S]*\n\1$/.exec(text) ?? [];
  const isBlock = fence !== undefined && text.split(fence).length === 3;
  return !isBlock && OPENING_SIGN.test(text) ? fenceText(text) : text;
}

const OPENING_SIGN = /`{3}|~{3}|\[IMAGE:/i;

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
function hideValue(secret: string, sign: string): string {
  // Of a private key, the lines that are too long for a command.
  if (secret.startsWith('-----')) return secret.replace(/[\w+/=]{40,}/g, MASK);
  // `token= program` runs the program, and `token=@file` sends the file.
  if (/\w=[ \t]/.test(sign) || /^[@/~.]/.test(secret)) return secret;
  return secret.replace(/^[^\s;&|<>(){}$`\\]+/, MASK);
}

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
