/*
 * Runs the watcher on a real file in a temporary folder and collects what its listener is told.
 * The steps build on each other, because the watcher compares each write with the last state that
 * the listener took over.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LspConfigWatcher } from './lspConfigWatcher.ts';

let folder: string;
let watcher: LspConfigWatcher;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'lsp-watcher-')));
});
afterEach(async () => {
  await watcher.stopWatching();
  rmSync(folder, { recursive: true });
});

const write = (text: string, name = '.lsp.json') => writeFileSync(join(folder, name), text);

test('tells what the change of the file means, until it has been taken over', async () => {
  write('{ "go": { "command": "gopls", "args": [] } }');
  const events: string[] = [];
  let isRefusing = false;
  watcher = new LspConfigWatcher(folder);
  await watcher.startWatching(async ({ changeType, error }) => {
    events.push(error ?? changeType);
    if (isRefusing) throw new Error('busy');
  });
  const expectNext = (event: string) =>
    vi.waitFor(() => expect(events.splice(0)).toEqual([event]), 5_000);

  // Neither another order nor another file says anything new.
  write('{\n"go": {"args": [], "command": "gopls"}}');
  write('{}', 'go.lsp.json');
  // Gives the two writes a run of their own; without the pause the debounce would merge them with
  // the broken text below.
  await sleep(LspConfigWatcher.DEBOUNCE_MS * 2);
  write('{ "go": ');
  await expectNext('Invalid JSON in .lsp.json; existing LSP runtime state is unchanged.');
  // The invalid state was taken over and has no canonical text, so even the first content counts
  // as modified.
  write('{ "go": { "command": "gopls", "args": [] } }');
  await expectNext('modified');
  isRefusing = true;
  write('{ "rust": {} }');
  await expectNext('modified');
  isRefusing = false;
  // The extra space means nothing new. It is told because the refused state was not remembered.
  write('{ "rust": {}  }');
  await expectNext('modified');
  rmSync(join(folder, '.lsp.json'));
  await expectNext('deleted');
  write('{}');
  await expectNext('created');
});
