/** One headless answer of a user who has telemetry switched on. */
import { join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect } from 'vitest';
import { runTarn } from './runTarn.ts';
import { home, server } from './scenario.ts';

/** Stands in everything that is said and read, and must not leave by itself. */
export const MARKER = 'pineapple';

/** Call `useModelAndHome` before. */
export function startSession(telemetry: object) {
  home.write('a.txt', `the ${MARKER} file`);
  home.write(join(home.tarnHome, 'settings.json'), { telemetry: { enabled: true, ...telemetry } });
  const read = (file: string) => ({ name: 'read_file', arguments: { file_path: file } });
  server.addSteps(
    { toolCalls: [read(join(home.project, 'a.txt')), read(join(home.project, `${MARKER}.txt`))] },
    { text: `The ${MARKER} is done.` },
  );
  const env: Record<string, string> = { ...server.env };
  return { home, env };
}

export async function answerOnce({ home, env }: { home: TestHome; env: Record<string, string> }) {
  const run = await runTarn(['-p', `Read the ${MARKER}`], { home, env });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: `The ${MARKER} is done.\n` });
  return run;
}
