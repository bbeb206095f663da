import { BoundedCache } from '../../text/boundedCache.ts';
import { stringWidth } from '../../text/textWidth.ts';
import type { Theme } from '../themes/theme.ts';
import {
  getLoadedHighlighter,
  highlightAndRenderLine,
  highlightAndRenderText,
  type StyledSpan,
} from './codeHighlighting.ts';
import { colorize } from './colorCarry.ts';
import { cutWidth, type TextRow } from './wrapText.ts';

export interface CodeOptions {
  language: string | undefined;
  width: number;
  theme: Theme;
  /** The last line is still being written. */
  hasOpenLine: boolean;
}

export interface DrawnCode {
  rows: TextRow[];
  /** False when colours are still missing, because their time was up or their program is not there yet. */
  isComplete: boolean;
}

/** Code with its colours. Long lines go on below themselves, with all their blanks. */
export function drawCodeLines(source: readonly string[], options: CodeOptions): DrawnCode {
  const { language, width, theme, hasOpenLine } = options;
  const highlighter = getLoadedHighlighter();
  const deadline = performance.now() + (hasOpenLine ? OPEN_BLOCK_MS : BLOCK_MS);
  let isComplete = highlighter !== undefined;
  if (theme !== rememberedTheme) {
    highlightedLines.clear();
    rememberedTheme = theme;
  }

  const rows = source.flatMap((line, index) => {
    // Guessing the language again with each character would cost more than the rest of the frame.
    const isOpen = hasOpenLine && index === source.length - 1;
    if ((isOpen && !language) || index >= MOST_COLORED_LINES) return cutSpans(line, width);
    const key = `${language ?? ''}\n${line}`;
    const known = highlighter && highlightedLines.get(key);
    if (known !== undefined) return cutSpans(known, width);
    if (performance.now() > deadline) {
      isComplete = false;
      return cutSpans(line, width);
    }
    const spans = highlightAndRenderLine(line, language, theme, highlighter);
    if (highlighter && !isOpen) highlightedLines.remember(key, spans);
    return cutSpans(spans, width);
  });
  return { rows, isComplete };
}

/**
 * A finished text as a whole: what is quoted may go on over several lines, and a command behind it must
 * not look like a part of it. Longer ones have no colours, which is better than wrong ones.
 */
export function drawWholeCode(
  text: string,
  { language, width, theme }: Omit<CodeOptions, 'hasOpenLine'>,
): TextRow[] {
  const highlighter = text.length <= LONGEST_WHOLE ? getLoadedHighlighter() : undefined;
  const spans = language && highlightAndRenderText(text, language, theme, highlighter);
  return splitSpans(spans || [{ text }]).flatMap(line => cutSpans(line, width));
}

const LONGEST_WHOLE = 20_000;

function splitSpans(spans: readonly StyledSpan[]): StyledSpan[][] {
  const lines: StyledSpan[][] = [[]];
  for (const { text, color } of spans) {
    for (const [index, piece] of text.split('\n').entries()) {
      if (index > 0) lines.push([]);
      if (piece) lines.at(-1)?.push({ text: piece, ...(color && { color }) });
    }
  }
  return lines;
}

const BLOCK_MS = 50;
/** Of a block that is larger than the memory for lines, each drawing would push out the last one. */
const MOST_COLORED_LINES = 1000;
/** While a block grows it is drawn many times, and gets its colours one after the other. */
const OPEN_BLOCK_MS = 8;

const highlightedLines = new BoundedCache<readonly StyledSpan[] | string>(5000, 4_194_304, spans =>
  typeof spans === 'string'
    ? spans.length
    : spans.reduce((size, { text }) => size + text.length + SPAN_OVERHEAD, 0),
);
let rememberedTheme: Theme | undefined;
const SPAN_OVERHEAD = 40;

function cutSpans(line: readonly StyledSpan[] | string, width: number): TextRow[] {
  const rows = [''];
  let room = width;
  for (const { text, color } of typeof line === 'string'
    ? [{ text: line, color: undefined }]
    : line) {
    let start = 0;
    while (start < text.length) {
      const rest = text.slice(start);
      const piece = cutWidth(rest, room) || (room < width ? '' : (Array.from(rest)[0] ?? rest));
      rows[rows.length - 1] += piece && colorize(piece, color);
      start += piece.length;
      room -= stringWidth(piece);
      if (start < text.length) {
        rows.push('');
        room = width;
      }
    }
  }
  return rows.map((text, index) => (index < rows.length - 1 ? { text, joiner: '' } : { text }));
}
