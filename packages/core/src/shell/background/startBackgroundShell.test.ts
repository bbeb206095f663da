/*
 * Runs a real endless shell loop against a limit of 100 bytes and checks that it is ended and
 * writes no more.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackgroundShell } from './startBackgroundShell.ts';

test.skipIf(process.platform === 'win32')('output without end does not fill the disk', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'output-'));
  const outputPath = join(directory, 'output');
  const command = 'while :; do echo 0123456789; sleep 0.01; done';
  const { ended } = startBackgroundShell(command, { directory }, outputPath, 100);
  const { error } = await ended;
  expect(error?.message).toMatch(/^Ended because its output has grown over/);
  const { size } = statSync(outputPath);
  // Time enough for several more lines of the loop, which sleeps 10 ms between them, so an
  // unchanged size shows that it has stopped.
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(statSync(outputPath).size).toBe(size);
  rmSync(directory, { recursive: true });
});
