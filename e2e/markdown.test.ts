import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startTerminal } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';

let program: string;
let folder: string;

beforeAll(async () => {
  program = buildScript('e2e/support/markdownProbe.tsx');
  folder = mkdtempSync(join(tmpdir(), 'tarn-markdown-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

async function show(text: string, columns: number, mode = 'whole') {
  const file = join(folder, 'answer.md');
  const report = join(folder, 'report.json');
  writeFileSync(file, text);
  const env = { ...process.env, CI: '1', NODE_ENV: 'production', TMUX: undefined };
  const terminal = startTerminal(process.execPath, [program, file, report, mode], {
    env,
    columns,
    rows: 40,
  });
  try {
    expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [] });
    const times: number[] = JSON.parse(readFileSync(report, 'utf8'));
    return { lines: terminal.screen().lines, output: terminal.output().toString(), times };
  } finally {
    await terminal.close();
  }
}

const SECTION = [
  '## A part of the answer',
  `${'Some **strong** words with `code` and a [link](https://example.com/a). '.repeat(8)}`,
  '- one\n  - two\n    1. three, which is long enough to need another line on a narrow screen\n  - four',
  `| 名前 | 説明 | n |\n|---|:-:|--:|\n| 東京 | ${'とても長い説明です。'.repeat(12)} | 1 |\n| 大阪 | 短い | 22 |`,
  '```json\n{"a": [1, 2, {"b": null}], "c": "text"}\n```',
  `\`\`\`ts\n${'export const value: number = compute(1, "two"); // why\n'.repeat(12)}\`\`\``,
  '```\nplain text\n  ┌──┐\n```',
  '```mermaid\nflowchart LR\nA[Start] --> B{Ok?}\nB -->|yes| C(End)\n```',
  '$$\n\\frac{a}{b} = \\sqrt{x^2 + y^2}\n$$',
].join('\n\n');
const ANSWER = `${`${SECTION}\n\n`.repeat(15)}The end.`;

test.each([40, 80, 200])(
  'a long answer in pieces ends as the whole one at %i columns',
  async columns => {
    expect(ANSWER.length).toBeGreaterThan(25_000);
    const whole = await show(ANSWER, columns);
    const streamed = await show(ANSWER, columns, 'pieces');
    expect(streamed.lines).toEqual(whole.lines);

    const { times } = streamed;
    // A frame takes some 5 ms; now and then one comes with the cleaning of the memory.
    const slow = times.filter(time => time > 100);
    expect(slow.length).toBeLessThan(times.length / 50);
    const half = times.length >> 1;
    const sum = (list: readonly number[]) => list.reduce((total, time) => total + time, 0);
    // Work that grows with the answer would take three times as long in the second half.
    expect(sum(times.slice(half))).toBeLessThan(sum(times.slice(0, half)) * 2);
  },
);

test('an answer can neither rename the window nor fill the clipboard', async () => {
  const { output, lines } = await show(
    '\x1b]0;stolen\x07\x1b]52;c;c3RvbGVu\x07\x1b[10;10Hsafe `\x1b]2;x\x1b\\code`',
    80,
  );
  expect(lines[0]).toBe('safe code');
  expect(output).not.toMatch(/\x1b\](?:0|2|52);|stolen|\x1b\[10;10H/);
});
