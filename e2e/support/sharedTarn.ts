import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, expect } from 'vitest';
import { openTarn, server, useModelAndHome } from './scenario.ts';

/**
 * One interface for all tests of a group that say nothing about its start. Each test has a session, a script
 * and requests of its own; home and project are the same. After a failure the next one gets a new interface.
 */
export function shareTarn(...start: Parameters<typeof openTarn>): () => TerminalDriver {
  let terminal: TerminalDriver | undefined;
  useModelAndHome({ shared: true });

  beforeEach(async () => {
    if (terminal) await clear(terminal);
    server.reset();
    terminal ??= await openTarn(...start);
  });

  afterEach(({ task }) => {
    if (task.result?.state === 'fail') {
      terminal?.kill('SIGKILL');
      terminal = undefined;
    }
    expect(server.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
  });

  return () => {
    if (!terminal) throw new Error('The interface opens with the first test.');
    return terminal;
  };
}

async function clear({ output, type, waitUntil }: TerminalDriver): Promise<void> {
  // The screen may still show the words from the last time.
  const { length } = output();
  await type('/clear\r');
  await waitUntil(() => output().includes('A new session has begun.', length));
}
