/*
 * Checks how Markdown becomes terminal rows, by drawing small texts and comparing the rows. The
 * tests cover a text that arrives in pieces, the numbering of code and math blocks, links and
 * inline marks, control sequences inside a text, and the time for very long input. One helper
 * returns rows with their colour sequences, the other strips these where only the words matter.
 * The highlighter is loaded once before the tests, since code gets no colours until then.
 */
import { stripVTControlCharacters } from 'node:util';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { beforeAll, expect, test } from 'vitest';
import { stringWidth } from '../../text/textWidth.ts';
import { loadHighlighter } from './codeHighlighting.ts';
import { drawMarkdown } from './drawMarkdown.ts';
import {
  addSourceBlockCounts,
  countMarkdownSourceBlocks,
  findSafeSplit,
  NO_SOURCE_BLOCKS,
} from './sourceBlocks.ts';

const OPTIONS = { isPending: false, showsLinks: false, enableInlineMath: true };

// Without a loaded highlighter drawCodeLines reports its rows as incomplete each time, so the last
// test about colours could not succeed.
beforeAll(loadHighlighter);

function draw(text: string, contentWidth = 80, options = {}): string[] {
  // The given options are spread last, so a test can override the defaults and even the width.
  return drawMarkdown(text, { ...OPTIONS, contentWidth, ...options }).flatMap(({ rows }) =>
    rows.map(row => row.text),
  );
}

function show(text: string, contentWidth?: number, options?: object): string[] {
  return draw(text, contentWidth, options).map(stripVTControlCharacters);
}

/**
 * The blocks are chosen for being easy to cut wrongly: a blank line and a fence inside a list
 * item, a bar within code in a table cell, and a four-backtick fence that holds a three-backtick
 * one.
 */
const ANSWER = [
  '# A title with `code`',
  'Text with **bold and *both***, a [link](https://example.com/a_(b)) and $x^2$.\nA second line.',
  '- one\n  1. deeper, and long enough for a second line on a narrow screen\n\n     ```json\n     {"a": 1}\n     ```\n- [x] two',
  '| Name | 说明 |\n|:--|--:|\n| `a|b` | 这是一个很长的中文说明，需要换行显示才可以，否则就放不下了 |\n| c | 短 |',
  '````md\n```json\n````\n\n```json\n[2]\n```',
  '> quoted\n> - item',
  '$$\n\\frac{a}{b} \\leq \\alpha\n$$',
  '```mermaid\ngraph TD\nA[Start] --> B{Ok?}\nB -->|yes| C\n```',
  'The end.',
].join('\n\n');

test.each([40, 80, 200])('a text in pieces looks like the whole one at %i columns', width => {
  const whole = draw(ANSWER, width);
  expect(Math.max(...whole.map(stringWidth))).toBeLessThanOrEqual(width);

  for (const step of [1, 7, 40]) {
    const shown: string[] = [];
    let sourceCopyIndexOffsets = NO_SOURCE_BLOCKS;
    let rest = '';
    for (let position = 0; position < ANSWER.length; position += step) {
      rest += ANSWER.slice(position, position + step);
      // Only the text before the split is drawn for good. The rest waits and is joined with the
      // next piece.
      const end = findSafeSplit(rest);
      const finished = rest.slice(0, end);
      shown.push(...draw(finished, width, { sourceCopyIndexOffsets }));
      const counts = countMarkdownSourceBlocks(finished);
      // Counted after the drawing, because the offsets stand for blocks before the piece. Added
      // earlier, they would make a first json block start at 2.
      sourceCopyIndexOffsets = addSourceBlockCounts(sourceCopyIndexOffsets, counts);
      rest = rest.slice(end);
    }
    shown.push(...draw(rest, width, { sourceCopyIndexOffsets }));
    expect(shown).toEqual(whole);
  }
});

test('what is still being written never jumps back', () => {
  const open = (text: string) => show(text, 80, { isPending: true });
  expect(open('``')).toEqual([]);
  expect(open('```js')).toEqual([]);
  expect(open('```js\nconst a')).toEqual(['js 1', '  const a']);
  // The unfinished second line consists of marks only, so scanMarkdown leaves it out and the head
  // is still a paragraph. With its line break, as in the next case, it makes a table.
  expect(open('| a | b |\n|---|-')).toEqual(['| a | b |']);
  expect(open('| a | b |\n|---|---|\n')[0]).toContain('┌');
  expect(open('done\n---')).toEqual(['done']);
});

test('a table turns into records once and stays so', () => {
  const long = 'word '.repeat(60);
  const table = `| a | b |\n|---|---|\n| x | y |\n| x | ${long}|\n| x | y |\n`;
  // Head and delimiter row take 10 characters each with their line breaks, so the shortest slice,
  // of 20, is already a table. The complete text is drawn separately below, no longer pending.
  const forms = Array.from({ length: table.length - 20 }, (_, index) => {
    const lines = show(table.slice(0, index + 20), 30, { isPending: true });
    return lines.some(line => line.includes('┌')) ? 'grid' : 'records';
  });
  forms.push(show(table, 30).some(line => line.includes('┌')) ? 'grid' : 'records');
  expect(forms.join(' ')).toMatch(/^(grid ?)+(records ?)*$/);
  expect(forms.at(-1)).toBe('records');
});

test('the numbers of the blocks are those that the text counts', () => {
  // Fences of another kind or a shorter length are content: the inner json line does not count,
  // nor do the backticks between the tildes. JSON counts as json, and the last block has no
  // language, which leaves three.
  const text =
    '````json\n```json\n````\n~~~JSON\n```\n~~~\n- a\n  ```json\n  1\n  ```\n$$\nx\n$$\n```\n```';
  const { codeBlockLanguageCounts, mathBlockCount } = countMarkdownSourceBlocks(text);
  expect([...codeBlockLanguageCounts]).toEqual([['json', 3]]);
  expect(mathBlockCount).toBe(1);
  const labels = show(text).filter(line => /^ *(?:json|math) \d$/.test(line));
  expect(labels.map(label => label.trim())).toEqual(['json 1', 'json 2', 'json 3', 'math 1']);

  const sourceCopyIndexOffsets = countMarkdownSourceBlocks('```json\n1\n```');
  expect(show('```json\n2\n```', 80, { sourceCopyIndexOffsets })[0]).toBe('json 2');
});

test.each([
  ['[https://bank.example](https://evil.example)', 'https://bank.example (https://evil.example)'],
  ['[here](https://a.example)', 'here (https://a.example)'],
  ['see https://a.example/b_c.', 'see https://a.example/b_c.'],
  ['[a_b_c.ts](src/a.ts)', 'a_b_c.ts (src/a.ts)'],
  ['2 * 3 * 4 and src/*.ts and snake_case_name', '2 * 3 * 4 and src/*.ts and snake_case_name'],
  ['src/**/*.ts, test/**/*.ts, __init__.py', 'src/**/*.ts, test/**/*.ts, __init__.py'],
  ['costs $5 or $6, but $x_1$', 'costs $5 or $6, but x₁'],
  ['**a *b*** ~~c~~ ``d`e`` \\*f\\*', 'a b c d`e *f*'],
])('%s', (markdown, text) => {
  expect(show(markdown)).toEqual([text]);
});

test('where the terminal opens links, only honest labels hide their address', () => {
  const options = { showsLinks: true };
  expect(draw('[here](https://a.example)', 80, options)[0]).toContain(
    '\x1b]8;;https://a.example\x07',
  );
  expect(show('[here](https://a.example)', 80, options)[0]).toBe('here');
  expect(show('[b.example](https://a.example)', 80, options)[0]).toBe(
    'b.example (https://a.example)',
  );
  expect(show('[run](javascript:alert)', 80, options)[0]).toBe('run (javascript:alert)');
});

test('no sequence of an answer reaches the terminal', () => {
  const hostile = '\x1b]0;title\x07\x1b]52;c;YQ==\x07\x1b[2J\x9b2J\x1b_Gx\x1b\\safe';
  const text = [hostile, `\`\`\`js\n${hostile}\n\`\`\``, `| ${hostile} |\n|---|\n| b |`].join(
    '\n\n',
  );
  // Finds control characters that do not begin a colour or style sequence, the only kind allowed
  // in the rows.
  const sequences = draw(text)
    .join('\n')
    .match(/[\x1b\x80-\x9f](?!\[[\d;]*m)/g);
  expect(sequences).toBeNull();
  expect(show(hostile)).toEqual(['safe']);
});

test('endless lines don’t hold up the screen', () => {
  const started = getCpuTime();
  // 13 characters times 4000 are 52,000, which fill 650 rows of 80, so the limit of 600 also shows
  // that nothing is cut off.
  expect(draw(`\`\`\`\n${'const a = 1; '.repeat(4000)}\n\`\`\``).length).toBeGreaterThan(600);
  for (const unit of ['*', '_', '`', '[', '$', '|', ' ', '**a', '「', '[a](', '<']) {
    draw(unit.repeat(20_000 / unit.length));
  }
  // Each row of one bar would become two thousand cells.
  draw(`|${'a|'.repeat(2000)}\n|${'-|'.repeat(2000)}\n${'|\n'.repeat(2000)}`);
  expect(getCpuTime() - started).toBeLessThan(2000);
});

test('the colours of a very long block come to an end', () => {
  const lines = Array.from({ length: 7000 }, (_, index) => `const value${index} = ${index};`);
  const options = { ...OPTIONS, contentWidth: 80 };
  // Lines coloured in one drawing are remembered for the next. Those from index 1000 on stay plain
  // and do not count as missing, so 7000 lines can still become complete.
  const isComplete = () =>
    drawMarkdown(`\`\`\`js\n${lines.join('\n')}\n\`\`\``, options).every(block => block.isComplete);
  // Each drawing has only so much time for colours, and goes on where the last one has stopped.
  expect(Array.from({ length: 50 }, isComplete)).toContain(true);
});

test('what stands behind a fence is no wider than the screen', () => {
  const [label = ''] = show(`\`\`\`${'language'.repeat(10)}\ncode\n\`\`\``, 20);
  expect(stringWidth(label)).toBe(20);
});
