/*
 * Checks the smaller parts that Markdown drawing is built from: formulas, table rows, colours,
 * wrapping and the colouring of code. The tables of cases mostly hold the edges, where input has
 * to stay as it was written.
 */
import { expect, test } from 'vitest';
import { DefaultDark } from '../themes/builtin/darkThemes.ts';
import {
  highlightAndRenderLine,
  loadHighlighter,
  looksLikeDiagramOrArt,
} from './codeHighlighting.ts';
import { getColorCode, preserveForegroundAcrossLineBreaks } from './colorCarry.ts';
import { renderInlineLatex } from './inlineLatex.ts';
import { isTableStart, splitMarkdownTableRow } from './tableRows.ts';
import { wrapText } from './wrapText.ts';

// A command with a blank before its group is left alone. No raised slash exists, so `x^{a/b}`
// keeps its sign and gets parentheses instead of being raised in part.
test.each([
  ['\\frac{1}{2}', '1/2'],
  ['\\frac{\\sqrt{x+1}}{y_i}', '√(x+1)/yᵢ'],
  ['\\frac {1}{2}', '\\frac {1}{2}'],
  ['x^2 + x^{10} \\le \\alpha', 'x² + x¹⁰ ≤ α'],
  ['x^{a/b}', 'x^(a/b)'],
  ['\\left( \\unknown \\right)', '( \\unknown )'],
  ['a\\_b\\,c', 'a_b c'],
])('the formula %s', (source, text) => {
  expect(renderInlineLatex(source)).toBe(text);
});

// Bars that are escaped or stand in code or a formula don't split. A lone `$5` opens no formula,
// and outer bars leave empty cells at both ends.
test.each([
  ['a \\| b | c', ['a | b', 'c']],
  ['`a|b` | ``c`|d`` ', ['`a|b`', '``c`|d``']],
  ['$|x|$ | $5 | 6', ['$|x|$', '$5', '6']],
  ['|---|---|', ['', '---', '---', '']],
])('the cells of %s', (row, cells) => {
  expect(splitMarkdownTableRow(row)).toEqual(cells);
});

// The separator needs as many cells as the header, and only dashes and colons in them.
test.each([
  ['| a | b |', '|---|:-:|', true],
  ['| a | b |', '|---|---|---|', false],
  ['a | b', '--- | ---', true],
  ['| a | b |', '| - x | - |', false],
  ['| a | b |', undefined, false],
])('%s over %s', (header, separator, isTable) => {
  expect(isTableStart(separator === undefined ? [header] : [header, separator], 0)).toBe(isTable);
});

test('a colour goes on behind each line break until it ends', () => {
  const red = '\x1b[31m';
  expect(preserveForegroundAcrossLineBreaks(`${red}a\nb\x1b[0m\nc`)).toBe(
    `${red}a\x1b[39m\n${red}b\x1b[0m\nc`,
  );
  // From a combined sequence only the colour is repeated on the next line, not the bold.
  const full = '\x1b[38;2;1;2;3m';
  expect(preserveForegroundAcrossLineBreaks(`\x1b[1;38;2;1;2;3ma\nb`)).toBe(
    `\x1b[1;38;2;1;2;3ma\x1b[39m\n${full}b`,
  );
});

// Short hex digits are doubled, so `#0f8` is 0, 255, 136. Names ignore case, and unknown colours
// give no code.
test.each([
  ['#0f8', '\x1b[38;2;0;255;136m'],
  ['#zzz', ''],
  ['Red', '\x1b[31m'],
  ['nothing', ''],
])('the colour %s', (color, code) => {
  expect(getColorCode(color)).toBe(code);
});

// Only `hard` cuts a word that is too long. A wide comma may not begin a line, so it takes the
// character before it along, though that one would still have fitted.
test.each([
  ['one two three', 7, false, ['one two', 'three']],
  ['  indented text', 10, false, ['  indented', 'text']],
  ['a longest', 4, false, ['a', 'longest']],
  ['a longest', 4, true, ['a', 'long', 'est']],
  ['中文，字', 4, false, ['中', '文，', '字']],
  ['\x1b[1mab cd\x1b[22m', 2, false, ['\x1b[1mab\x1b[22m', '\x1b[1mcd\x1b[22m']],
])('wraps "%s" at %i', (text, width, hard, lines) => {
  expect(wrapText(text, width, { hard })).toEqual(lines);
});

test('drawings and prose in code are not coloured at random', async () => {
  const highlighter = await loadHighlighter();
  const color = (line: string, language?: string) =>
    highlightAndRenderLine(line, language, DefaultDark, highlighter);
  for (const art of ['┌──┐', '+--+', '这是一个说明 x']) {
    expect(looksLikeDiagramOrArt(art)).toBe(true);
    expect(color(art)).toBe(art);
  }
  expect(color('const a = 1;', 'js')).toContainEqual({
    text: 'const',
    color: DefaultDark.getClassColor('keyword'),
  });
  // A line this long comes back as plain text.
  expect(color('x'.repeat(600))).toBe('x'.repeat(600));
});
