/*
 * Checks both directions of the side channel with a real file and streams in memory. The first
 * test appends lines while the interface is busy, then replaces the file. The second closes one
 * bridge twice and floods another whose stream nobody reads.
 */
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DualOutputBridge } from './dualOutputBridge.ts';
import { RemoteInputWatcher } from './remoteInputWatcher.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'side-'));
  file = join(folder, 'input.jsonl');
});

afterEach(() => rmSync(folder, { recursive: true }));

const submit = (text: string) => `${JSON.stringify({ type: 'submit', text })}\n`;

test('prompts are taken from whole lines that were added, also after the file was replaced', async () => {
  writeFileSync(file, submit('old'));
  const prompts: string[] = [];
  const answers: unknown[] = [];
  let isBusy = true;
  const watcher = new RemoteInputWatcher(
    file,
    text => {
      if (isBusy) return false;
      if (text === 'broken') throw new Error('no');
      prompts.push(text);
      return true;
    },
    10,
  );
  watcher.setConfirmationHandler((id, allowed) => answers.push([id, allowed]));
  await watcher.startWatching();
  // The last nine characters begin a record that has no line feed yet. A look that falls between
  // the two appends has to leave them for later.
  appendFileSync(file, `${submit('broken')}no JSON\n${submit('one')}${submit('two').slice(0, 9)}`);
  appendFileSync(file, submit('two').slice(9));
  const answer = { type: 'confirmation_response', request_id: 'r', allowed: true };
  appendFileSync(file, `${JSON.stringify(answer)}\n`);
  // The answer gets through although the prompts written before it are still held up.
  await vi.waitFor(() => expect(answers).toEqual([['r', true]]), 5_000);
  expect(prompts).toEqual([]);
  isBusy = false;
  await vi.waitFor(() => expect(prompts).toEqual(['one', 'two']), 5_000);
  // The file is now shorter than the part already read, so that part can't be hashed and reading
  // begins at zero.
  writeFileSync(file, submit('new'));
  await vi.waitFor(() => expect(prompts).toEqual(['one', 'two', 'new']), 5_000);
  watcher.shutdown();
});

test('the bridge says goodbye once, and stops writing to a reader that does not keep up', async () => {
  const config = {
    getSessionId: () => 's',
    getModel: () => 'm',
    onChatRecordingFailure: () => () => {},
  };
  const read = new PassThrough();
  const bridge = new DualOutputBridge(config, read);
  bridge.emitControlResponse('r', true);
  const ends = [bridge.shutdown(), bridge.shutdown()];
  const text = (await read.toArray()).join('');
  await Promise.all(ends);
  expect(text.match(/session_end/g)).toHaveLength(1);
  expect(bridge.isConnected).toBe(false);

  const stuck = new PassThrough();
  const other = new DualOutputBridge(config, stuck);
  for (let count = 0; count < 20; count++) {
    other.emitSystemMessage('note', { text: 'x'.repeat(1_048_576) });
  }
  expect(other.isConnected).toBe(false);
  // The limit of 8 MiB is for the write side and is checked before each event. One more event and
  // what the read side has taken may come on top.
  expect(stuck.writableLength + stuck.readableLength).toBeLessThan(11 * 1_048_576);
  // Has to settle although nobody reads, which it does by destroying the stream.
  await other.shutdown();
});
