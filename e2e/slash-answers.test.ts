/** What each command says without a screen, all in one session. */
import { BUILTIN_COMMANDS } from '@tarn-code/cli/slashCommands/registry/builtinCommands';
import { beforeAll, expect, test } from 'vitest';
import { endAfterTest, home, useModelAndHome } from './support/scenario.ts';
import { StreamDriver } from './support/streamDriver.ts';

useModelAndHome({ git: false, trusted: false, signedIn: true, shared: true });

let tarn: StreamDriver;

beforeAll(() => {
  // One process serves the whole table, so each prompt continues the same session.
  tarn = new StreamDriver(home);
  endAfterTest(() => tarn.close());
});

// Each result is read before the next case sends its prompt, which ties every answer to its
// command.
test.each(BUILTIN_COMMANDS.map(({ name }) => name))('/%s', async name => {
  tarn.prompt(`/${name}`);
  const { is_error, result, error } = await tarn.result();
  const text = is_error ? error.message : result;
  // Refuses blank text, a stack trace line or the word "unknown".
  expect(text).not.toMatch(/^\s*$|\n\s+at |unknown/i);
  expect(tarn.stderr).toBe('');
});
