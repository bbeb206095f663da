/** One file that describes an output style: Markdown, with an optional header. */
import { basename } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import {
  normalizeContent,
  sanitizeLine,
  stripHtmlComments,
} from '../../utils/text/sanitizeText.ts';
import {
  DEFAULT_OUTPUT_STYLE_NAME,
  getBuiltInOutputStyle,
  isSameStyleName,
} from './builtInStyles.ts';
import type { OutputStyle, OutputStyleSource } from './outputStyle.ts';

/** Fails with the reason when the file describes no usable style. */
export function parseOutputStyleFile(
  text: string,
  filePath: string,
  source: OutputStyleSource,
): OutputStyle {
  // A block that isn't accepted as a header stays in the body, rules included, so no text is lost.
  const { header, body } = readHeader(normalizeContent(text));
  // Comments go first, so that a body of nothing else ends up empty and is refused below.
  const prompt = stripHtmlComments(body).trim();
  // A name that isn't a string counts as missing and the file name steps in. A blank string does
  // not: it is trimmed to nothing and refused.
  const name = validateOutputStyleName(
    typeof header['name'] === 'string'
      ? header['name'].trim()
      : basename(filePath).replace(/\.md$/i, '').trim(),
  );
  if (!prompt) throw new Error('the file has no prompt body');
  const unknownKeys = Object.keys(header).filter(key => !KNOWN_KEYS.has(key));
  if (unknownKeys.length > 0) {
    const keys = unknownKeys.join(', ');
    debugLogger.warn(`Output style ${filePath}: ignoring unknown frontmatter keys ${keys}`);
  }
  // Three sources in turn: the header, the first telling line of the prompt, a made-up phrase. A
  // text that is empty after cleaning falls through to the next.
  const given = typeof header['description'] === 'string' ? header['description'] : '';
  const description =
    sanitizeLine(given) || sanitizeLine(deriveDescription(prompt)) || `Custom ${name} output style`;
  const keepCodingInstructions = resolveKeepCodingInstructions(header, name, filePath);
  return { name, source, description, keepCodingInstructions, prompt };
}

/**
 * Tells a header from text that merely stands between two horizontal rules. An unknown key
 * speaks for text.
 */
export function isFrontmatterBlock(block: string): boolean {
  // Indented lines belong to the key above them, so they are accepted once a key has been seen.
  let hasKey = false;
  for (const line of block.split('\n')) {
    if (/^\s*(?:#|$)/.test(line)) continue;
    if (/^\s/.test(line)) {
      if (!hasKey) return false;
      continue;
    }
    // The key must start the line, and its colon needs a space or the line's end after it:
    // `name:x` makes the block text.
    const [, key] = /^([\w-]+):(?:\s|$)/.exec(line) ?? [];
    if (!key || !KNOWN_KEYS.has(key)) return false;
    hasKey = true;
  }
  // Without any key, only comments and blank lines are left.
  return true;
}

/**
 * Returns the name as it came, untrimmed, so callers trim first.
 */
export function validateOutputStyleName(name: string): string {
  if (!name) throw new Error('the style name is empty');
  if (name.length > MAX_OUTPUT_STYLE_NAME_LENGTH) {
    throw new Error(`the style name is longer than ${MAX_OUTPUT_STYLE_NAME_LENGTH} characters`);
  }
  // This covers line breaks as well as invisible characters. The name later stands in a heading of
  // the system prompt, which a line break would split.
  if (/[\p{Cc}\p{Cf}]/u.test(name)) throw new Error('the style name contains control characters');
  // Otherwise a file could shadow the default style in the catalog, where names are compared
  // without case.
  if (isSameStyleName(name, DEFAULT_OUTPUT_STYLE_NAME)) {
    throw new Error('"default" is reserved for the built-in default style');
  }
  return name;
}

/**
 * Without the key, a file named like a built-in style takes over that style's setting. Other names
 * get false.
 */
export function resolveKeepCodingInstructions(
  header: Readonly<Record<string, unknown>>,
  name: string,
  filePath: string,
): boolean {
  const value = header['keep-coding-instructions'];
  if (value === undefined) return getBuiltInOutputStyle(name)?.keepCodingInstructions ?? false;
  // A quoted `" TRUE "` becomes `true`. The number 1 stays a number, matches neither word and ends
  // in the warning.
  const word = typeof value === 'string' ? value.trim().toLowerCase() : value;
  if (word === true || word === 'true') return true;
  if (word === false || word === 'false') return false;
  debugLogger.warn(
    `Output style ${filePath}: keep-coding-instructions value ${JSON.stringify(value)} is not true or false; treating it as false`,
  );
  return false;
}

/** The first line of the text that says something, without its Markdown. */
export function deriveDescription(body: string): string {
  // Code says nothing about the style. If a fence is never closed, the rest of the text is skipped
  // too.
  let isInFence = false;
  for (const line of body.split('\n').map(each => each.trim())) {
    if (line.startsWith('```') || line.startsWith('~~~')) {
      isInFence = !isInFence;
      continue;
    }
    if (isInFence) continue;
    // One leading mark for a heading, list or quote goes, then the emphasis marks: `# **Big**
    // `text`` becomes `Big text`, and `1) one` becomes `one`.
    const text = line
      .replace(/^(?:#{1,6}\s+|[-*+]\s+|>\s*|\d+[.)]\s+)/, '')
      .replace(/[*_`]/g, '')
      .trim();
    // A line such as `***` has nothing left, so the search goes on.
    if (!text) continue;
    // 119 characters and the ellipsis make exactly 120.
    return text.length > MAX_DERIVED_DESCRIPTION_LENGTH
      ? `${text.slice(0, MAX_DERIVED_DESCRIPTION_LENGTH - 1)}…`
      : text;
  }
  return '';
}

export const MAX_OUTPUT_STYLE_NAME_LENGTH = 64;
export const MAX_DERIVED_DESCRIPTION_LENGTH = 120;

/** Also those that style files written for other tools have: with them, the header is still one. */
const KNOWN_KEYS: ReadonlySet<string> = new Set([
  'name',
  'description',
  'keep-coding-instructions',
  'author',
  'version',
  'tags',
  'license',
  'category',
  'title',
  'model',
  'color',
]);

/**
 * Without an accepted header the body is the full text, not the part after the block. A blank
 * block skips the parser and gives an empty header.
 */
function readHeader(text: string): { header: Record<string, unknown>; body: string } {
  const { frontMatter, body } = splitFrontMatter(text);
  return frontMatter !== undefined && isFrontmatterBlock(frontMatter)
    ? { header: frontMatter.trim() ? parseFrontMatter(frontMatter) : {}, body }
    : { header: {}, body: text };
}

const debugLogger = createDebugLogger('OUTPUT_STYLES');
