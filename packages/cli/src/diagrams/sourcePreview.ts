// What all previews of diagrams share: reading the source line by line, and showing it when nothing
// else can be made of it.
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { truncateToWidth } from '../text/textWidth.ts';

export interface DiagramPreview {
  title: string;
  lines: readonly string[];
  warning?: string;
}

/** How many lines of a source are shown. */
const SOURCE_LIMIT = 200;
/** How many lines a list or tree is made of. */
export const GENERIC_PREVIEW_LIMIT = 100;
/** How many lines of them are drawn. */
export const RENDERED_LINE_LIMIT = 60;

export const BUDGET_WARNING = `Only the first ${RENDERED_LINE_LIMIT} lines of the diagram are shown.`;

export function previewSourceFallback(
  source: string,
  contentWidth: number,
  diagramType: string,
  warning = 'Visual preview is not available; showing source so it remains readable and copyable.',
): DiagramPreview {
  const lines = sanitizeTerminalText(source)
    .trim()
    .split('\n')
    .map(line => line.trimEnd());
  const shown = ['```mermaid', ...lines.slice(0, SOURCE_LIMIT), '```'];
  const isCut = lines.length > SOURCE_LIMIT;
  return {
    title: `Mermaid source (${diagramType})`,
    lines: shown.map(line => fitLine(line, contentWidth)),
    warning: isCut ? `${warning} Source truncated to ${SOURCE_LIMIT} lines.` : warning,
  };
}

/** Only as much of a line is measured as could fit: measuring takes time. */
export function fitLine(line: string, width: number): string {
  return truncateToWidth(cutText(line, LONGEST_CHARACTER * (width + 1)), width);
}

const LONGEST_CHARACTER = 16;

/** What a source says, without its first line, its comments and its empty lines. */
export function diagramLines(
  source: string,
  startPattern: RegExp,
  limit = GENERIC_PREVIEW_LIMIT,
): { lines: string[]; truncated: boolean } {
  const lines = source
    .split(/\r?\n/)
    .map(normalizeLine)
    .filter(line => isContent(line, startPattern));
  return { lines: lines.slice(0, limit), truncated: lines.length > limit };
}

export function isContent(normalizedLine: string, startPattern: RegExp): boolean {
  return (
    normalizedLine !== '' && !normalizedLine.startsWith('%%') && !startPattern.test(normalizedLine)
  );
}

export function normalizeLine(line: string): string {
  return sanitizeTerminalText(line).replaceAll('\t', ' ').trim();
}

/** Takes off what ends a statement and what names a style. */
export function stripMermaidPunctuation(text: string): string {
  return (
    text
      .trim()
      .replace(/:::[\w-]+$/, '')
      // Each row of signs is looked at once, or a long one would take seconds.
      .replace(/^["';]+|(?<!["';])["';]+$/g, '')
      .trim()
  );
}
