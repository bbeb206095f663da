/*
 * Checks how the agent's tools read, change, search and restore files, down to single bytes. Some
 * tests write files into the project and hand a list of tool steps to a helper script, which
 * returns one report for each step. The others queue answers on the scripted model server, run the
 * whole program and look at the requests it sent. The scripts and the program work in the same
 * project folder and home, so settings and environment have to be in place before a run starts.
 * Undoing spans several runs, which pass their state on through a snapshot file.
 */
import { execFile } from 'node:child_process';
import {
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import type { FileReport, FileStep } from './support/files.ts';
import { runForReports } from './support/runScript.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

/**
 * Parsing and printing this again would change it: 12345678901234567890 is too large for a
 * JavaScript number and 1.0 would become 1. An edit therefore has to leave the text around the
 * cell's source alone.
 */
const NOTEBOOK = `{
 "cells": [
  {
   "cell_type": "code",
   "id": "sum",
   "execution_count": 1,
   "metadata": {},
   "outputs": [{"output_type": "display_data", "metadata": {}, "data": {"application/json": {"id": 12345678901234567890, "x": 1.0}}}],
   "source": ["1 + 1"]
  }
 ],
 "metadata": {},
 "nbformat": 4,
 "nbformat_minor": 5
}
`;
/**
 * The names are also the paths in the project. Covered are UTF-16 with a byte order mark, single
 * bytes that are not valid UTF-8, and line ends that differ within one file without a last one.
 */
const FILES = {
  'utf16.txt': Buffer.from('\ufeffone\r\ntwo\r\nthree\r\n', 'utf16le'),
  'western.txt': Buffer.from('caf\xe9 \x80 5\nna\xefve\nend\n', 'latin1'),
  'mixed.txt': Buffer.from('dos\r\nunix\ndos again\r\nlast'),
  'a.ipynb': Buffer.from(NOTEBOOK),
};

test('files of all kinds change only where they were edited, and each prompt can be undone', async () => {
  for (const [name, content] of Object.entries(FILES)) {
    writeFileSync(join(home.project, name), content);
  }
  const read = Object.keys(FILES).map(name => ({ tool: 'read_file', args: { file_path: name } }));
  // The subagent reads mixed.txt for itself, because in the second round it is the one that edits
  // it.
  const agentRead = { tool: 'read_file', args: { file_path: 'mixed.txt' }, asSubagent: true };
  const created = { file_path: 'new/deep.txt', content: 'first\n' };
  // Each call of work gets this file, so that the later rewinds know what the earlier runs
  // changed.
  const snapshots = join(home.home, 'snapshots.json');

  const first = await work(
    [
      { prompt: 'p1' },
      ...read,
      agentRead,
      edit('utf16.txt', 'two\n', 'zwei\ndrei\n'),
      edit('western.txt', 'naïve', 'naïf'),
      { tool: 'write_file', args: created },
    ],
    snapshots,
  );
  expect(first.filter(({ failed }) => failed)).toEqual([]);
  const between = readProject();
  // The edit was given with plain line feeds, but zwei and drei end in CRLF like their neighbours.
  // In '\xeff' the escape takes two digits, so it is the byte EF and then the letter f, the end of
  // naïf.
  expect(between).toEqual({
    ...FILES,
    'utf16.txt': Buffer.from('\ufeffone\r\nzwei\r\ndrei\r\nthree\r\n', 'utf16le'),
    'western.txt': Buffer.from('caf\xe9 \x80 5\nna\xeff\nend\n', 'latin1'),
    'new/deep.txt': Buffer.from('first\n'),
  });

  // The files are read again, as this is a run of its own. The edit of mixed.txt names its lines
  // with plain line feeds, although the first one ends in CRLF in the file.
  const second = await work(
    [
      { prompt: 'p2' },
      ...read,
      agentRead,
      { tool: 'read_file', args: { file_path: 'new/deep.txt' } },
      { ...edit('mixed.txt', 'dos\nunix\n', 'dos\nnew\nunix\n'), asSubagent: true },
      {
        tool: 'notebook_edit',
        args: { notebook_path: 'a.ipynb', cell_id: 'sum', new_source: '2' },
      },
      edit('utf16.txt', 'drei', '3'),
      { tool: 'write_file', args: { ...created, content: 'second\n' } },
    ],
    snapshots,
  );
  expect(second.filter(({ failed }) => failed)).toEqual([]);
  const changed = readProject();
  // The new line took the CRLF of the line before it, while "unix" kept its plain line feed.
  expect(changed['mixed.txt']?.toString()).toBe('dos\r\nnew\r\nunix\ndos again\r\nlast');
  // Cuts out the source array, so that the rest of the notebook can be compared as text, with
  // spacing and numbers. The pattern stops at the first closing bracket, so a source must not
  // contain one.
  const withoutSource = (text = '') => text.replace(/"source": \[[^\]]*\]/, '');
  expect(withoutSource(changed['a.ipynb']?.toString())).toBe(withoutSource(NOTEBOOK));
  expect(JSON.parse(String(changed['a.ipynb'])).cells[0].source).toEqual(['2']);

  // The prompts are taken back from the latest to the first, and each step must give the exact
  // bytes from before that prompt.
  await work([{ rewind: 'p2' }], snapshots);
  expect(readProject()).toEqual(between);
  await work([{ rewind: 'p1' }], snapshots);
  // new/deep.txt did not exist before the first prompt, so it has to be gone as well.
  expect(readProject()).toEqual(FILES);
});

test('a log of 300 MB is read where the model wants, and never as a whole', async () => {
  // 3,000,000 lines of 100 bytes make 300 MB.
  writeLog(3_000_000);
  const read = (args: object): FileStep => ({
    tool: 'read_file',
    args: { file_path: 'big.log', ...args },
  });
  const [, window, beyond, end] = await work([
    read({ limit: 1 }),
    read({ offset: 2_000_000, limit: 2 }),
    read({ offset: 2_900_000, limit: 2 }),
    read({ byte_offset: 299_000_050, limit: 2 }),
  ]);
  expect(window?.answer).toContain(logLine(2_000_000) + logLine(2_000_001).trimEnd());
  // So far into the file, a line offset is answered with a pointer to byte_offset.
  expect(beyond?.answer).toContain('byte_offset');
  expect(end?.answer).toContain(`\n${logLine(2_990_001)}`);
  for (const report of [window, beyond, end]) {
    // Less than a third of the file's size, which reading it as a whole would exceed.
    expect(report?.grownBytes).toBeLessThan(100e6);
    expect(report?.blockedMs).toBeLessThan(allowedNow(50));
  }
});

test('a large image reaches a model that sees, and another one describes it for a model that does not', async () => {
  const { default: sharp } = await import('sharp');
  // These are 24 million pixels at a ratio of 3 to 2. The checks below want the same ratio with at
  // most 1.6 million.
  const size = { width: 6000, height: 4000, channels: 3, background: '#c04020' } as const;
  await sharp({ create: size }).png().toFile(join(home.project, 'big.png'));
  const read: ModelStep = {
    toolCalls: [{ name: 'read_file', arguments: { file_path: 'big.png' } }],
  };
  // Five requests are expected: two from the run with the seeing model, then blind, seeing and
  // blind again from the second run.
  server.addSteps(
    { ...read, when: { model: 'seeing' } },
    { text: 'A wall.', when: { model: 'seeing' } },
    { ...read, when: { model: 'blind' } },
    { text: 'A red wall.', when: { model: 'seeing' } },
    { text: 'A wall.', when: { model: 'blind' } },
  );
  const entry = { baseUrl: server.baseUrl, envKey: 'OPENAI_API_KEY' };
  const models = [
    { ...entry, id: 'blind', generationConfig: { modalities: {} } },
    { ...entry, id: 'seeing', visionOnly: true, generationConfig: { modalities: { image: true } } },
  ];
  home.write(`${home.tarnHome}/settings.json`, {
    modelProviders: { openai: models },
    security: { auth: { selectedType: 'openai' } },
  });
  const env = { ...home.env, OPENAI_API_KEY: server.env.OPENAI_API_KEY };
  const options = { cwd: home.project, env, timeout: 120_000 };
  const run = (model: string) =>
    promisify(execFile)(process.execPath, [tarnProgram, '-m', model, '-p', 'What is it?'], options);

  await run('seeing');
  // The first request holds the prompt, the second the result of read_file with the picture.
  const [, shown] = server.requests;
  const [, data = ''] = /data:image\/jpeg;base64,([^"]+)/.exec(shown?.bodyText ?? '') ?? [];
  const { width = 0, height = 0 } = await sharp(Buffer.from(data, 'base64')).metadata();
  expect(width / height).toBeCloseTo(1.5, 1);
  expect(width * height).toBeLessThanOrEqual(1.6e6);
  // The model is also told the original width, though it gets a smaller picture.
  expect(shown?.bodyText).toContain('6000');

  const { stderr } = await run('blind');
  expect(stderr).toMatch(/Converted 1 image\(s\) to text via seeing.* were sent to that model/);
  // Skips the two requests of the first run and the one in which the blind model asked for the
  // file.
  const [, , , asked, told] = server.requests;
  expect(asked?.body.model).toBe('seeing');
  expect(asked?.bodyText).toContain('data:image/jpeg;base64,');
  expect(told?.body.model).toBe('blind');
  expect(told?.bodyText).toContain('A red wall.');
  expect(told?.bodyText).not.toContain('base64');
});

test('searching finds the same with ripgrep and without, and nothing that is ignored', async () => {
  home.write('.gitignore', 'secret/\n*.log\n');
  home.write('secret/a.ts', 'foobar --pre=sh');
  home.write('x.log', 'foobar');
  home.write('src/a.ts', 'const foobar = 1;\n  foo(bar)\nTODO: Grüße\n');
  home.write('src/.hidden.ts', 'run --pre=sh\nfoobaz\n');
  home.write('b.md', '# Title\n\nfoobar\tend\n');
  // Among these are a lookahead, which ripgrep's default engine lacks, and a text that ripgrep
  // would take for its option --pre if it were not passed as a pattern. The last two are not valid
  // expressions.
  const patterns = [
    'foobar',
    'foo(?!bar)',
    '(?i)todo',
    '--pre=sh',
    '^\\s+foo',
    'foo\\(bar\\)',
    '\\bTitle$',
    'Gr.{2}e',
    'nothing like this',
    'foo(',
    'nothing(',
  ];
  const steps = patterns.map(pattern => ({ tool: 'grep_search', args: { pattern } }));
  const withRipgrep = await work(steps);
  // Both ways to ripgrep are closed for the second round: the built-in one by the setting, an
  // installed one by the empty PATH.
  home.write(`${home.tarnHome}/settings.json`, { tools: { useBuiltinRipgrep: false } });
  home.env['PATH'] = '';
  const without = await work(steps);

  // Puts the pattern beside each result, so that a difference names its search. A failure counts
  // as such, without its message.
  const describe = (reports: FileReport[]) =>
    reports.map(({ answer, failed }, index) => [patterns[index], failed || answer]);
  expect(describe(without)).toEqual(describe(withRipgrep));
  // "foo(" is no valid expression but stands literally in src/a.ts, so it succeeds. "nothing("
  // stands nowhere and is the only one that fails.
  expect(withRipgrep.map(({ failed }) => failed)).toEqual([...Array(10).fill(false), true]);
  expect(withRipgrep[0]?.answer).toMatch(/b\.md[\s\S]*a\.ts/);
  expect(withRipgrep[3]?.answer).toContain('.hidden.ts');
  expect(withRipgrep.map(({ answer }) => answer).join('\n')).not.toMatch(/^(?:secret|x\.log)/m);
});

test('a change made in a run without a screen is kept for undoing it', async () => {
  home.write('a.txt', 'old text');
  const call = (name: string, args: object): ModelStep => ({
    toolCalls: [{ name, arguments: { file_path: 'a.txt', ...args } }],
  });
  server.addSteps(call('read_file', {}), call('edit', { old_string: 'old', new_string: 'new' }), {
    text: 'Done.',
  });
  await promisify(execFile)(process.execPath, [tarnProgram, '--yolo', '-p', 'Change it.'], {
    cwd: home.project,
    env: { ...home.env, ...server.env },
    timeout: 120_000,
  });
  expect(home.read('a.txt')).toBe('new text');
  const kept = join(home.tarnHome, 'file-history');
  const names = readdirSync(kept, { recursive: true, encoding: 'utf8' });
  // If no backup was made, the name stays empty and the path below is the folder itself, which
  // cannot be read as a file.
  const [backup = ''] = names.filter(name => name.includes('@v1'));
  expect(home.read(join(kept, backup))).toBe('old text');
});

function edit(file_path: string, old_string: string, new_string: string) {
  return { tool: 'edit', args: { file_path, old_string, new_string } };
}

/**
 * Runs the steps in one script process and gives their reports in the same order. Without a
 * snapshot file, nothing is handed on to a later call.
 */
function work(steps: FileStep[], snapshots?: string): Promise<FileReport[]> {
  const args = [JSON.stringify(steps), ...(snapshots ? [snapshots] : [])];
  return runForReports('e2e/support/files.ts', args, {
    cwd: home.project,
    env: home.env,
    timeout: 120_000,
  });
}

/**
 * Maps each path, relative to the project, to its bytes. The recursive listing names folders too,
 * so they are filtered out, and an empty folder left behind goes unnoticed.
 */
function readProject(): Record<string, Buffer> {
  const names = readdirSync(home.project, { recursive: true, encoding: 'utf8' });
  const files = names.filter(name => statSync(join(home.project, name)).isFile());
  return Object.fromEntries(files.map(name => [name, readFileSync(join(home.project, name))]));
}

/** Each line has 100 bytes. Only those near a multiple of ten thousand say which one they are. */
function writeLog(lines: number): void {
  const file = openSync(join(home.project, 'big.log'), 'w');
  const atOnce = 10_000;
  // One block of 10,000 lines, or 1 MB, is written again and again, so the log never lies in
  // memory as a whole. The number of lines has to be a multiple of this, or more are written than
  // asked for.
  const block = Buffer.from(`${'.'.repeat(99)}\n`.repeat(atOnce));
  for (let first = 0; first < lines; first += atOnce) {
    // Only the first ten lines of the block are renewed. Each label fills exactly 100 bytes and so
    // covers the one from the round before.
    for (let index = 0; index < 10; index++) block.write(logLine(first + index), index * 100);
    writeSync(file, block);
  }
  closeSync(file);
}

function logLine(index: number): string {
  // The label is padded to 99 characters and the line feed makes 100, on which the offsets in the
  // tests rely.
  return `${`line ${index} `.padEnd(99, '.')}\n`;
}
