/*
 * Checks the skills in the bundled folder against the rest of the program. A parameterised test
 * takes its cases from the folders found on disk and compares each header and the tools it speaks
 * of with ToolNames. The other tests start the palette script as a child process and compare its
 * exit status and output. The folder is listed while tests are collected, so a new skill is
 * covered without a change here.
 */
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { shippedFolderPath } from '../runtime/shippedFiles.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { readMember } from '../utils/json/members.ts';
import { parseYaml, splitFrontMatter } from '../utils/text/frontMatter.ts';

const folder = shippedFolderPath('skills/bundled');
const toolNames: readonly string[] = Object.values(ToolNames);

test.each(readdirSync(folder))('%s speaks of tools by the names that the model sees', name => {
  const { frontMatter = '', body } = splitFrontMatter(
    readFileSync(join(folder, name, 'SKILL.md'), 'utf8'),
  );
  const header = parseYaml(frontMatter);
  // It goes into every request.
  expect(header).toMatchObject({ name, description: expect.stringMatching(/^.{20,100}\.$/) });
  const required = readMember(header, 'requires') ?? [];
  // Matches words in backticks that have an underscore, with or without select: before them:
  // select:some_tool gives some_tool, while a plain word in backticks is passed over as ordinary
  // code.
  const inText = Array.from(
    body.matchAll(/`(?:select:)?([a-z]+(?:_[a-z]+)+)`/g),
    match => match[1],
  );
  const unknown = [required, inText].flat().filter(tool => !toolNames.includes(String(tool)));
  expect(unknown).toEqual([]);
});

const script = join(folder, 'dataviz/scripts/validate_palette.mjs');

/** Status, and all that was printed. */
async function checkPalette(...args: string[]): Promise<[number, string]> {
  try {
    const { stdout } = await promisify(execFile)(process.execPath, [script, ...args]);
    return [0, stdout];
  } catch (error) {
    // execFile rejects when the script exits with another status than 0. The error carries that
    // status and both streams, so an expected failure becomes a plain result for the table below.
    const { code, stdout, stderr } = error as { code: number; stdout: string; stderr: string };
    return [code, stdout + stderr];
  }
}

test.each([
  [['--mode'], 2, 'Error: --mode requires a value (light or dark)\n'],
  [['--mode', '--x', '#f80'], 2, 'Error: --mode requires a value (light or dark)\n'],
  [['--mode=', '#f80'], 2, 'Error: --mode requires a value (light or dark)\n'],
  [['#abcd'], 2, 'Error: "#abcd" is not a colour'],
  [['#f80 #ff8800'], 1, '#f80 and #ff8800 look alike.'],
  [['#D55E00, #117733'], 1, 'look alike to people without red cones.'],
  [['#fff,#000'], 1, '#fff  lightness 1.00  chroma 0.00\n#000  lightness 0.00'],
  [['--mode=dark', ' #E69F00 ', '#000'], 0, 'This palette works on a dark background.'],
])('the palette checker with %j ends with %d', async (args, status, text) => {
  expect(await checkPalette(...args)).toEqual([status, expect.stringContaining(text)]);
});

test('the palettes that the skill proposes pass', async () => {
  const text = readFileSync(join(folder, 'dataviz/references/palette.md'), 'utf8');
  const rows = Array.from(text.matchAll(/groups, on (light|dark) \| `([^`]+)`/g));
  // Without this count, a changed wording in palette.md would match nothing, and the loop would
  // pass without a check.
  expect(rows).toHaveLength(2);
  for (const [, mode = '', palette = ''] of rows) {
    expect(await checkPalette('--mode', mode, palette)).toEqual([0, expect.any(String)]);
  }
});
