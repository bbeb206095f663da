/*
 * Runs two sessions side by side, each with its own view of `process.env`, and then enters both
 * views again from outside. A child process prints the variables, so what programs inherit is
 * checked as well.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { runInEnvironment, runInOwnEnvironment } from './ownEnvironment.ts';

const print = () =>
  execFileSync(process.execPath, ['-p', 'process.env.GIVEN + " " + process.env.OWN'], {
    encoding: 'utf8',
  }).trim();

test('what one session changes in its environment, no other sees', async () => {
  process.env['GIVEN'] = 'outside';
  const environments = await Promise.all(
    ['one', 'two'].map(name =>
      runInOwnEnvironment(async () => {
        process.env['OWN'] = name;
        if (name === 'two') delete process.env['GIVEN'];
        // Lets the other session write its `OWN` before this one reads again.
        await wait(1);
        expect(process.env['OWN']).toBe(name);
        return process.env;
      }),
    ),
  );
  expect(process.env).toMatchObject({ GIVEN: 'outside' });
  expect('OWN' in process.env).toBe(false);
  // Programs get it as well, and what is changed for all later on.
  process.env['GIVEN'] = 'changed';
  const seen = environments.map(environment => runInEnvironment(environment, print));
  // The first layer looks `GIVEN` up below and finds the new value; the second has recorded a
  // deletion, which still covers it.
  expect(seen).toEqual(['changed one', 'undefined two']);
  delete process.env['GIVEN'];
});
