/**
 * Texts of models and strangers as they may stand in a posted review: they call nobody, lead nowhere,
 * load no picture, and hold no key.
 */
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine, sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import { isCode, scanLines } from './markdownLines.ts';

/** One line. */
export function markdownField(text: string, maxLength = 300): string {
  const line = sanitizeLine(maskSecrets(removeInvisible(text), MASK));
  const shown = line.length > maxLength ? `${cutText(line, maxLength - 1)}…` : line;
  // In front of a line these would begin a heading, a list or a quotation.
  return neutralize(shown).replace(/^(?:[#>+=~|-]|\*(?=\s)|\d+(?=[.)]\s))/, sign =>
    /\d/.test(sign) ? `${sign}\\` : `\\${sign}`,
  );
}

/** Several lines. Code in a fence stays as it is. */
export function inertMarkdown(text: string): string {
  const clean = sanitizeTerminalText(maskSecrets(removeInvisible(text), MASK)).trim();
  // No tag will be left, nor a definition of a link, so none may decide what is code.
  const kinds = scanLines(clean.replace(/[<[]/g, '‹')).map(({ kind }) => kind);
  const lines = clean.split('\n').map((line, index) => {
    const kind = kinds[index] ?? 'text';
    // A button would put the lines of the block into the change.
    if (kind === 'fence') return disarmCommand(line.replace(SUGGESTION, '$1'));
    return isCode(kind) ? line : neutralize(line.replace(COMMAND, '$1`$2`'));
  });
  return closeFence(lines).join('\n');
}

/**
 * Bots of a repository obey "/approve" and "/cherry-pick:main" at the beginning of a line, with the rights of the account that has posted it.
 * They read the raw text, and so its code as well.
 */
const COMMAND = /^([\s>]*)(\/[a-z][\w-]*(?![\w/-]|\.\w)[^\s`]*)/i;

function disarmCommand(code: string): string {
  return code.replace(COMMAND, '$1 $2');
}

/** Also in a list or a quotation, and with letters written as character references. */
const SUGGESTION = /^([\s>*+\d.)-]*(?:`{3,}|~{3,}(?!~)))\s*(?:suggestion\b|[^\s`]*[&\\]).*$/is;
const MASK = '***';

function removeInvisible(text: string): string {
  return text.replace(/[\u00ad\u061c\u180e\u200b\u200e\u200f\u2060-\u206f\ufeff]/g, '');
}

/** Outside of code, which shows everything as it is. */
function neutralize(line: string): string {
  const ticks = line.replace(/`{2,}/g, "'").split('`');
  // The last one of an odd number opens nothing.
  const isOdd = ticks.length % 2 === 0;
  const parts = isOdd ? [...ticks.slice(0, -2), ticks.slice(-2).join("'")] : ticks;
  return parts
    .map((part, index) => (index % 2 === 1 ? `\`${part}\`` : neutralizeProse(part)))
    .join('');
}

function neutralizeProse(text: string): string {
  return text
    .split(LIVE_TEXT)
    .map((part, index) =>
      index % 2 === 1
        ? `\`${part}\``
        : part
            .replace(/[\\[\]]/g, '\\$&')
            .replaceAll('<', '&lt;')
            .replace(/&(?=#?\w+;)/g, escapeReference),
    )
    .join('');
}

/** Character references could spell what is taken out above, but `&lt;` is our own. */
function escapeReference(_sign: string, offset: number, text: string): string {
  return text.startsWith('&lt;', offset) ? '&' : '&amp;';
}

// Addresses, `@name`, and `#7` of another repository: a platform makes links of them by itself. The whole word
// counts: behind a piece of code, the rest of it would begin a new one.
const LIVE_TEXT =
  /((?:https?:\/\/|ftp:\/\/|www\.|mailto:)[^\s`<>]+|(?<![\w./@+-])[\w./+-]*@[\w./@+-]*\w|(?<![\w.-])[\w.-]{1,100}\/[\w.-]{1,100}#\d[\w./#@-]*)/i;

/** What follows in the remark must not become code. A fence in a list or a quotation ends with that. */
function closeFence(lines: readonly string[]): readonly string[] {
  const isClosed = (them: readonly string[]) => {
    return scanLines([...them, '', 'end'].join('\n')).at(-1)?.kind !== 'fence';
  };
  if (isClosed(lines)) return lines;
  const signs = lines.flatMap(line => line.match(/`{3,}|~{3,}/g) ?? []);
  const length = Math.max(...signs.map(sign => sign.length));
  return ['`', '~'].map(sign => [...lines, sign.repeat(length)]).find(isClosed) ?? lines;
}

/** The text from which `markdownField` has made a field. */
export function readField(field: string): string {
  return field
    .replace(/\\([\\[\]#>+=~|*-])|\\(?<=^\d+\\)/g, '$1')
    .replaceAll('&lt;', '<')
    .replaceAll('&amp;', '&');
}
