/*
 * Turns Markdown text into rows for the terminal. The text is sanitized and scanned into blocks,
 * then numbered in order, and each block goes through a cache shared by the whole module before it
 * is drawn by its kind. A quote scans its own text and sends the blocks through the same path
 * again, one level deeper and two columns narrower. Each step hands down the width that is left,
 * and the indentation is put in front of the rows afterwards. Whether a drawing is final travels
 * back up with the rows and decides if it may be remembered.
 */
import { hasInflatedTable } from '@tarn-code/core/utils/text/markdownCost';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { previewDiagram } from '../../diagrams/diagramPreview.ts';
import { fitLine } from '../../diagrams/sourcePreview.ts';
import { BoundedCache } from '../../text/boundedCache.ts';
import { expandTabs, stringWidth } from '../../text/textWidth.ts';
import { theme } from '../themes/semanticColors.ts';
import type { Theme } from '../themes/theme.ts';
import { themeManager } from '../themes/themeManager.ts';
import { type MarkdownBlock, scanMarkdown } from './blockScanner.ts';
import { drawCodeLines } from './codeBlock.ts';
import { applyStyle, colorize, type TextStyle } from './colorCarry.ts';
import { renderInlineLatex } from './inlineLatex.ts';
import { type InlineOptions, renderInlineMarkdown } from './inlineMarkdown.ts';
import { NO_SOURCE_BLOCKS, type SourceBlockCounts } from './sourceBlocks.ts';
import { renderTable } from './TableRenderer.ts';
import { parseTable } from './tableRows.ts';
import { type TextRow, wrapRows } from './wrapText.ts';

export interface DrawOptions extends InlineOptions {
  /**
   * In columns. Values below 1 are drawn as 1.
   */
  contentWidth: number;
  /** More text will come. */
  isPending: boolean;
  /** What earlier texts hold, so that the numbers of the blocks go on. */
  sourceCopyIndexOffsets?: SourceBlockCounts;
}

export interface DrawnBlock {
  rows: readonly TextRow[];
  /** False when a later drawing will look better: see `drawCodeLines`. */
  isComplete: boolean;
  /** The source of a finished diagram, of which there may be a picture. */
  diagram?: string;
}

/** The lines of a text on the screen, none wider than the content, block by block. */
export function drawMarkdown(text: string, options: DrawOptions): DrawnBlock[] {
  const clean = expandTabs(sanitizeTerminalText(text));
  return drawBlocks(scanMarkdown(clean, options), {
    ...options,
    contentWidth: Math.max(1, options.contentWidth),
    counts: options.sourceCopyIndexOffsets ?? NO_SOURCE_BLOCKS,
    quoteDepth: 0,
  });
}

interface BlockOptions extends DrawOptions {
  counts: SourceBlockCounts;
  quoteDepth: number;
}

function drawBlocks(blocks: readonly MarkdownBlock[], options: BlockOptions): DrawnBlock[] {
  // A copy, so that counting here leaves the given offsets alone and a second drawing of the same
  // text gives the same numbers. With an offset of 2 for `ts`, the next `ts` block is labelled `ts
  // 3`.
  const languages = new Map(options.counts.codeBlockLanguageCounts);
  let formulas = options.counts.mathBlockCount;
  return blocks.map(block => {
    let label = '';
    // Code without a language gets no label and does not move any number on.
    if (block.type === 'code' && block.language) {
      const number = (languages.get(block.language) ?? 0) + 1;
      languages.set(block.language, number);
      label = `${block.language} ${number}`;
    } else if (block.type === 'math') {
      label = `math ${++formulas}`;
    }
    // Only what stands by itself can be copied by its number.
    return drawRemembered(block, options.quoteDepth > 0 ? '' : label, options);
  });
}

/** A finished block is drawn once, however often the text around it is. */
function drawRemembered(block: MarkdownBlock, label: string, options: BlockOptions): DrawnBlock {
  // The colours are part of the remembered rows, so another theme makes all of them useless.
  // Themes are compared by identity.
  const activeTheme = themeManager.getActiveTheme();
  if (activeTheme !== rememberedTheme) {
    drawings.clear();
    rememberedTheme = activeTheme;
  }
  const { contentWidth, textColor, showsLinks, enableInlineMath, quoteDepth } = options;
  const { hasGap, column, isInList, source } = block;
  // Whatever changes the drawing of a finished block has to be in here; an option that is missing
  // would bring back rows drawn for another value. The label is included because the same code may
  // stand in a text twice under different numbers.
  const key = [
    [contentWidth, textColor, showsLinks, enableInlineMath, quoteDepth, hasGap, column, isInList],
    label,
    source,
  ].join('\n');
  // An open block may still grow, so it is neither looked up nor stored.
  const known = block.isOpen ? undefined : drawings.get(key);
  if (known) return known;

  // Indentation takes at most half of the width, so deep lists keep room for their text: column 10
  // in a width of 12 gives 6 and leaves 6. With a width of 1 it is 0, so at least one column
  // remains.
  const indent = Math.min(column, Math.floor(contentWidth / 2));
  const drawn = drawBlock(block, label, { ...options, contentWidth: contentWidth - indent });
  const rows = indentRows(drawn.rows, indent);
  const result = { ...drawn, rows: hasGap ? [{ text: '' }, ...rows] : rows };
  // A drawing that is not complete stays out of the cache, or the better one would never replace
  // it.
  if (!block.isOpen && result.isComplete) drawings.remember(key, result);
  return result;
}

/**
 * The size of an entry counts two for each UTF-16 unit of its rows, colour sequences included: a
 * row of 80 units counts as 160.
 */
const drawings = new BoundedCache<DrawnBlock>(1000, 16_777_216, ({ rows }) =>
  rows.reduce((size, { text }) => size + 2 * text.length, 0),
);
let rememberedTheme: Theme | undefined;

/**
 * The width is already without the indentation of the block. Only quotes and code can come back
 * incomplete.
 */
function drawBlock(block: MarkdownBlock, label: string, options: BlockOptions): DrawnBlock {
  const { contentWidth: width } = options;
  const inline = (text: string) => renderInlineMarkdown(text, options);
  switch (block.type) {
    case 'heading':
      return finished(drawHeading(block.level, block.text, options));
    case 'paragraph':
      return finished(drawParagraph(inline(block.text), block.isInList, width));
    case 'listItem':
      return finished(drawListItem(block.marker, block.text, options));
    case 'rule':
      return finished([{ text: colorize('─'.repeat(width), theme.border.default) }]);
    case 'quote':
      return drawQuote(block.text, block.isOpen, options);
    case 'math':
      return finished([...drawLabel(label, width), ...drawFormula(block.lines, width)]);
    case 'table': {
      // Drawing it would stop all keys for minutes, also those that end the program.
      if (hasInflatedTable(block.lines.join('\n'))) {
        return finished(block.lines.flatMap(line => wrapRows(line, width, { hard: true })));
      }
      const { isOpen: isStreaming, hasOpenLine: hasOpenRow } = block;
      const tableOptions = { ...options, isStreaming, hasOpenRow };
      return finished(renderTable(parseTable(block.lines), tableOptions).map(text => ({ text })));
    }
    case 'code':
      // While its block is open, a diagram is shown as code, because half a source can't be relied
      // on to give a drawing.
      return block.language === 'mermaid' && !block.isOpen
        ? drawDiagram(block.lines.join('\n'), label, width)
        : drawCode(block, label, width);
  }
}

function finished(rows: readonly TextRow[]): DrawnBlock {
  return { rows, isComplete: true };
}

/** Puts blanks or a sign in front of each row, which are not part of its text. */
function indentRows(rows: readonly TextRow[], columns: number, sign = ''): readonly TextRow[] {
  if (columns === 0) return rows;
  // A sign has to fill exactly `columns` cells, since `lead` is counted from that number and not
  // measured.
  const start = sign || ' '.repeat(columns);
  // Leads add up: code within a quote has 2 for its own indentation and 2 for the bar, so 4. Empty
  // rows get no blanks, but they do get a sign, which keeps the bar of a quote unbroken.
  return rows.map(row => ({
    ...row,
    text: row.text || sign ? start + row.text : '',
    lead: columns + (row.lead ?? 0),
  }));
}

function drawHeading(level: number, text: string, options: BlockOptions): TextRow[] {
  const textColor = level <= 2 ? theme.text.accent : options.textColor;
  const title = renderInlineMarkdown(text, { ...options, ...(textColor && { textColor }) });
  // Levels 5 and 6 look like level 4. The styles are put on before wrapping, so that they cover
  // the whole title and not only its first row.
  const styled = HEADING_STYLES[Math.min(level, 4) - 1]?.reduce(applyStyle, title) ?? title;
  return wrapRows(styled, options.contentWidth, { hard: true });
}

const HEADING_STYLES: ReadonlyArray<readonly TextStyle[]> = [
  ['bold', 'underline'],
  ['bold'],
  ['bold'],
  ['italic'],
];

function drawParagraph(text: string, isInList: boolean, width: number): readonly TextRow[] {
  // Each line is wrapped by itself and all its rows keep its indentation: four leading blanks at a
  // width of 20 give rows of 16 columns, each four further in.
  return text.split('\n').flatMap(line => {
    // The indentation of a list is in the column already.
    const indent = isInList ? 0 : Math.min(line.length - line.trimStart().length, width >> 1);
    return indentRows(wrapRows(line.trimStart(), width - indent, { hard: true }), indent);
  });
}

function drawListItem(marker: string, source: string, options: BlockOptions): TextRow[] {
  // `[x] done` shows a ticked box in place of the marker and then `done`. Without a blank behind
  // the bracket it is ordinary text.
  const task = /^\[([ xX])\]\s+/.exec(source);
  const sign = task ? (task[1] === ' ' ? '☐' : '☑') : marker;
  const text = renderInlineMarkdown(source.slice(task?.[0].length ?? 0), options);
  // Further rows begin below the text and not below the marker: `10.` takes three columns and a
  // blank, so they are indented by 4.
  const indent = stringWidth(sign) + 1;
  const rows = wrapRows(text, Math.max(1, options.contentWidth - indent), { hard: true });
  // An item without text still shows its marker.
  const [first = { text: '' }, ...rest] = rows;
  const marked = { ...first, text: `${colorize(sign, theme.text.accent)} ${first.text}` };
  return [marked, ...indentRows(rest, indent)];
}

function drawQuote(text: string, isPending: boolean, options: BlockOptions): DrawnBlock {
  const bar = `${colorize('│', theme.border.default)} `;
  const contentWidth = Math.max(1, options.contentWidth - 2);
  // Here the recursion ends. The depth starts at 0, so six quotes within each other are scanned,
  // and the text of a seventh is wrapped as it was written.
  if (options.quoteDepth >= DEEPEST_QUOTE) {
    return finished(indentRows(wrapRows(text, contentWidth, { hard: true }), 2, bar));
  }
  // The inner blocks pass through the cache too, so a quote that is still growing draws only its
  // unfinished parts again.
  const inner = drawBlocks(scanMarkdown(text, { isPending }), {
    ...options,
    contentWidth,
    textColor: theme.text.secondary,
    quoteDepth: options.quoteDepth + 1,
  });
  // One incomplete block makes the whole quote incomplete. The source of a diagram inside is not
  // passed on.
  return {
    rows: indentRows(
      inner.flatMap(({ rows }) => rows),
      2,
      bar,
    ),
    isComplete: inner.every(({ isComplete }) => isComplete),
  };
}

const DEEPEST_QUOTE = 6;

/** Behind a fence may stand anything, not only the name of a language. */
function drawLabel(label: string, width: number): TextRow[] {
  // The lead spans the full width, so that no part of the label counts as text of the block.
  // Without a label, as within quotes, there is no row at all.
  return label
    ? [{ text: colorize(fitLine(label, width), theme.text.secondary), lead: width }]
    : [];
}

function drawFormula(source: readonly string[], width: number): TextRow[] {
  // `a &= b \\` becomes `a = b`, while an escaped `\&` stays. Lines that held nothing but
  // `\begin{…}` or `\end{…}` are empty then and drop out.
  const lines = source
    // Terminals can't align the parts of an equation, so their marks would only disturb.
    .map(line => line.replace(/\\(?:begin|end)\{[^{}]*\}/g, '').replace(/(?<!\\)&|\\\\\s*$/g, ''))
    .filter(line => line.trim() !== '');
  return lines.flatMap(line => {
    const formula = colorize(renderInlineLatex(line, 0), theme.text.accent);
    return indentRows(
      wrapRows(formula, Math.max(1, width - CODE_INDENT), { hard: true }),
      CODE_INDENT,
    );
  });
}

function drawCode(
  { lines: source, language, hasOpenLine }: Extract<MarkdownBlock, { type: 'code' }>,
  label: string,
  width: number,
): DrawnBlock {
  const { rows, isComplete } = drawCodeLines(source, {
    language,
    width: Math.max(1, width - CODE_INDENT),
    theme: themeManager.getActiveTheme(),
    hasOpenLine,
  });
  // The label stands at the edge of the block, and only the code is indented.
  return { rows: [...drawLabel(label, width), ...indentRows(rows, CODE_INDENT)], isComplete };
}

function drawDiagram(source: string, label: string, width: number): DrawnBlock {
  const preview = previewDiagram(source, Math.max(1, width - CODE_INDENT));
  const title = `${colorize(label, theme.text.secondary)} ${applyStyle(preview.title, 'bold')}`;
  const warning = preview.warning ? colorize(preview.warning, theme.status.warning) : '';
  // Title and warning are wrapped here. The lines of the preview are not, as they were requested
  // for the width without the indentation.
  return {
    rows: [
      ...wrapRows(title.trimStart(), width, { hard: true }),
      ...indentRows(
        preview.lines.map(text => ({ text })),
        CODE_INDENT,
      ),
      ...(warning ? wrapRows(warning, width, { hard: true }) : []),
    ],
    isComplete: true,
    diagram: source,
  };
}

/** Of code and formulas. */
export const CODE_INDENT = 2;
