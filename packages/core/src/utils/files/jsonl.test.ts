/*
 * Checks how JSONL files are read despite damage, and how records are appended. The tests share a
 * fresh folder, a file path in it and the list of warnings, all set up again before each test.
 * Parsing is tried on single lines first, then through whole files, and the writers are checked by
 * reading back what they left on disk.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { setWarningWriter } from '../warnings.ts';
import {
  parseLineTolerantWithIntegrity,
  read,
  readLines,
  readLinesWithIntegrity,
  writeLine,
  writeLineSync,
} from './jsonl.ts';

let folder: string;
let file: string;
let warnings: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'jsonl-'));
  file = join(folder, 'records.jsonl');
  warnings = [];
  setWarningWriter((_, message) => warnings.push(message));
});

afterEach(() => {
  setWarningWriter(undefined);
  rmSync(folder, { recursive: true });
});

const a = { a: 1 };
/**
 * The braces and the escaped quote stand inside a string, so a scan that merely counted braces
 * would cut this record in the wrong place.
 */
const b = { b: '}"{' };
const [textA, textB] = [a, b].map(record => JSON.stringify(record));

// Objects with only white space between them count as complete; any other character outside them
// does not. In `{"x":{"y":1}{"a":1}` the outer brace never closes, so the depth never returns to 0
// and nothing is recovered, not even the inner objects.
test.each<[string, unknown[], boolean]>([
  [`${textA}${textB}`, [a, b], true],
  [`${textA} \t${textB}`, [a, b], true],
  [`${textA},${textB}`, [a, b], false],
  [`${textA}}`, [a], false],
  [`}${textA}`, [a], false],
  [`junk ${textB}`, [b], false],
  [`{"x":{"y":1}${textA}`, [], false],
  [`{"x":"${textA}`, [], false],
  [`{x:1}${textA}`, [a], false],
  [`${textA}"`, [a], false],
  ['[1]', [], false],
  ['null', [], false],
])('line %s', (line, records, complete) => {
  expect(parseLineTolerantWithIntegrity(line, 'f')).toEqual({ records, complete });
});

test('reads any line end, and strings that hold unusual ones', async () => {
  const separators = { text: 'one\u2028two\u2029three' };
  // At two bytes a letter this takes 200,000 bytes and spans several reads of 64 KiB. The text
  // before it puts the first letter at byte 67, so the boundary at 65,536 falls inside a letter,
  // which the decoder has to carry over.
  const long = { text: 'é'.repeat(100_000) };
  const lines = [
    `\uFEFF${textA}\r\n`,
    '  \n\r',
    `${textB}\r`,
    separators,
    '\n',
    long,
    '\n[1]\n',
    textA,
  ];
  writeFileSync(
    file,
    lines.map(line => (typeof line === 'string' ? line : JSON.stringify(line))).join(''),
  );
  expect(await read(file)).toEqual([a, b, separators, long, a]);
  expect(warnings).toEqual([`Skipping non-object JSONL value in ${file}`]);

  expect(await readLines(file, 2)).toEqual([a, b]);
  // Only lines that give a record count towards the limit. The fourth such line is the long one,
  // so reading stops before `[1]`; a limit of 5 reads past it and loses completeness.
  expect(await readLinesWithIntegrity(file, 4)).toMatchObject({ complete: true });
  expect(await readLinesWithIntegrity(file, 5)).toMatchObject({ complete: false });
});

test('a missing file is empty for one reader and an error for the other', async () => {
  expect(await read(file, { throwOnNonEnoentError: true })).toEqual([]);
  await expect(readLines(file, 1)).rejects.toMatchObject({ code: 'ENOENT' });
  expect(warnings).toEqual([]);
  // A folder exists but can't be read as a file, so the error is not ENOENT: it is warned about,
  // and thrown only on request.
  expect(await read(folder)).toEqual([]);
  expect(warnings).toEqual([`Error reading ${folder}:`]);
  await expect(read(folder, { throwOnNonEnoentError: true })).rejects.toThrow();
});

describe('writing', () => {
  test('records land whole and in the order of the calls', async () => {
    const deep = join(folder, 'new', 'folder', 'f.jsonl');
    const records = Array.from({ length: 50 }, (_, n) => ({ n }));
    // All calls start before any has finished, and the folders don't exist yet. The queue for the
    // path keeps the order.
    await Promise.all(records.map(record => writeLine(deep, record)));
    expect(readFileSync(deep, 'utf8')).toBe(records.map(r => `${JSON.stringify(r)}\n`).join(''));
  });

  test.each([
    ['writeLine', writeLine],
    ['writeLineSync', writeLineSync],
  ])('%s makes a file that only its owner can read', async (_, write) => {
    await write(file, a);
    // The mask drops the bits for the file type. Windows has no such permissions to compare.
    if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  });

  test.each([
    ['writeLine', writeLine],
    ['writeLineSync', writeLineSync],
  ])('%s saves its record from a torn line before it', async (_, write) => {
    writeFileSync(file, '{"a":');
    await write(file, b);
    await write(file, a);
    expect(await read(file)).toEqual([b, a]);
    // The first write finds a last byte that is no line feed and puts one in front. The second
    // finds the line ended and adds none.
    expect(readFileSync(file, 'utf8')).toBe(`{"a":\n${textB}\n${textA}\n`);
  });

  test('a removed folder stays removed, and the queue goes on', async () => {
    const inner = join(folder, 'inner', 'f.jsonl');
    // This write marks the folder as made, in a set that both writers share, so neither makes it
    // again after the removal.
    await writeLine(inner, a);
    rmSync(join(folder, 'inner'), { recursive: true });
    await expect(writeLine(inner, a)).rejects.toMatchObject({ code: 'ENOENT' });
    expect(() => writeLineSync(inner, a)).toThrow('ENOENT');
    // A bigint has no JSON form, so this fails before anything is queued or opened, and the file
    // gets only the next record.
    await expect(writeLine(file, { n: 1n })).rejects.toThrow(TypeError);
    await writeLine(file, a);
    expect(await read(file)).toEqual([a]);
  });
});
