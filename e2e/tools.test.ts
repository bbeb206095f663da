/*
 * Runs a support script against scripted model answers that ask for reads and a write, then checks
 * the statuses of each batch, the answers the model got back and the note on disk. The tests share
 * one helper, which queues the model's steps before the script starts and returns the reports
 * together with the requests. The note and the fake programs are laid out anew for each test.
 */
import type { ModelRequest, ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { FakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { beforeEach, expect, test } from 'vitest';
import { runForReports } from './support/runScript.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';
import type { BatchReport } from './support/tools.ts';

let programs: FakePrograms;

useModelAndHome({ git: false });

beforeEach(() => {
  programs = makeFakePrograms();
  // The note uses CRLF while the proposed texts use bare newlines, so a write also shows whether
  // the line endings of the file are kept.
  home.write('note.txt', 'old\r\nlines\r\n');
});

const WRITE = { name: 'write_note', arguments: { path: 'note.txt', text: 'new\n' } };
const READS_AND_WRITE: ModelStep = {
  toolCalls: [{ name: 'read_a' }, { name: 'read_b' }, { name: 'read_c' }, WRITE],
};

test('without a user the reads overlap, the write is refused, and half a call never runs', async () => {
  // The arguments are given as a raw string because they break off in the middle of the JSON,
  // which an object could not express.
  const cut = { name: 'write_note', arguments: '{"path":"note.txt","text":"ha' };
  const { reports, requests } = await work(
    [READS_AND_WRITE, { toolCalls: [cut], finishReason: 'length' }, { text: 'Done.' }],
    ['go'],
  );
  expect(reports.map(({ statuses }) => statuses)).toEqual([
    ['success', 'success', 'success', 'error'],
    ['error'],
  ]);
  expect(reports[0]?.mostReadsAtOnce).toBe(3);
  // The first request comes before any tool has run. The second carries the four answers of the
  // first batch, and the third ends with the answer to the cut call, hence the look at its last
  // one.
  const [, second, third] = requests;
  const answers = toolAnswers(second);
  expect(answers).toHaveLength(4);
  expect(answers.slice(0, 3)).toEqual(['read', 'read', 'read']);
  expect(answers[3]).toContain("needs the user's approval, and nobody can give it");
  expect(toolAnswers(third).at(-1)).toContain('cut off at the output limit');
  expect(home.read('note.txt')).toBe('old\r\nlines\r\n');
});

test('the user edits the proposal, sees the new diff, and that text is written', async () => {
  programs.add('vim', { writesFile: 'mine\nand more\n' });
  const { reports } = await work(
    [READS_AND_WRITE, { text: 'Done.' }],
    ['--answer=modify_with_editor', '--answer=proceed_once', 'go'],
  );
  expect(reports[0]?.statuses).toEqual(['success', 'success', 'success', 'success']);
  // The first diff shows the model's proposal, the second the text left by the editor, which the
  // second answer then approves.
  expect(reports[0]?.diffs).toEqual([
    expect.stringContaining('+new'),
    expect.stringContaining('+and more'),
  ]);
  expect(home.read('note.txt')).toBe('mine\r\nand more\r\n');
});

test('an abort during the question ends the batch, and the next prompt is served', async () => {
  const { reports } = await work(
    [
      { toolCalls: [WRITE] },
      { text: 'Stopped.' },
      { toolCalls: [{ name: 'read_a' }] },
      { text: 'Done.' },
    ],
    ['--abort-question', 'go', 'again'],
  );
  expect(reports.map(({ statuses }) => statuses)).toEqual([['cancelled'], ['success']]);
  expect(home.read('note.txt')).toBe('old\r\nlines\r\n');
});

async function work(steps: ModelStep[], args: string[]) {
  server.addSteps(...steps);
  const reports = await runForReports<BatchReport>('e2e/support/tools.ts', args, {
    cwd: home.project,
    env: { ...home.env, ...server.env, PATH: programs.path },
    timeout: 120_000,
  });
  return { reports, requests: server.requests };
}

/** What the model got for its calls, in the order of the request. */
function toolAnswers(request: ModelRequest | undefined): string[] {
  // A request that was never made gives an empty list, so a test fails on its own expectation and
  // not on a missing body.
  const answers = request?.body.messages?.filter(({ role }) => role === 'tool') ?? [];
  return answers.map(({ content }) =>
    typeof content === 'string' ? content : (content?.map(({ text }) => text).join('') ?? ''),
  );
}
