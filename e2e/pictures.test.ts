import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome();

/** Stands in for the program that draws diagrams. Only the header of its picture is ever read. */
const RENDERER = `#!${process.execPath}
const header = Buffer.from('89504e470d0a1a0a0000000d49484452000002800000014000', 'hex');
const output = process.argv[process.argv.indexOf('-o') + 1];
setTimeout(() => require('fs').writeFileSync(output, header), 500);
`;

test('a diagram becomes a picture, though its text is printed already', async () => {
  const renderer = join(home.home, 'mmdc');
  writeFileSync(renderer, RENDERER);
  chmodSync(renderer, 0o755);
  server.addSteps({ text: 'Look:\n\n```mermaid\nflowchart TD\nA[Start]-->B\n```\n\nDone.' });
  const env = { KITTY_WINDOW_ID: '1', TARN_CODE_MERMAID_MMD_CLI: renderer };
  const terminal = await openTarn([], { env, columns: 60, rows: 40 });

  await terminal.type('draw\n');
  await terminal.waitForText('│ Start │');
  const countPictures = () => terminal.output().toString().split('\x1b_Ga=T,U=1').length - 1;
  await terminal.waitUntil(({ lines }) => lines.some(line => line.includes('\u{10eeee}')));
  expect(terminal.screen().lines.join('\n')).not.toContain('│ Start │');

  // A terminal that clears its screen forgets the pictures too.
  await vi.waitFor(() => expect(countPictures()).toBeGreaterThan(0));
  const before = countPictures();
  await terminal.type('\x0c');
  await vi.waitFor(() => expect(countPictures()).toBeGreaterThan(before));
});
