import { setTimeout as wait } from 'node:timers/promises';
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
    if (terminal) await beginSession(terminal);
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

/** The next test finds nothing of the last one on the screen. */
export async function beginSession(terminal: TerminalDriver): Promise<void> {
  const { output, type, waitUntil } = terminal;
  for (let hasBegun = false; !hasBegun; ) {
    // The screen may still show the words from the last time.
    const { length } = output();
    await type('/clear\r');
    await waitUntil(() => ANSWER.test(output().toString('utf8', length)));
    hasBegun = output().includes(BEGUN, length);
    // What the last test has ended may need a moment, and until then the command is refused.
    if (!hasBegun) await wait(100);
  }
  await waitUntil(({ lines }) =>
    lines.every(line => !line.startsWith('> ') || line.includes('Type a prompt')),
  );
}

const BEGUN = 'A new session has begun.';
const ANSWER = /A new session has begun\.|The session can only be changed|is still running:/;
