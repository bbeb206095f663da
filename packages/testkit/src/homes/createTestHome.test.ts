/*
 * Checks a test home from both sides: through its own git helper, and through a child Node.js
 * process that prints what its environment shows it.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { expect, onTestFinished, test } from 'vitest';
import { createTestHome } from './createTestHome.ts';

test('a program in a test home finds a repository of its own and nothing of the real user', () => {
  const home = createTestHome();
  onTestFinished(home.remove);
  home.write('a.txt', 'text');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'first');
  expect(home.git('log', '--format=%an %D').trim()).toBe('Test User HEAD -> main');

  const script = 'console.log(JSON.stringify([os.homedir(), os.tmpdir(), process.env]))';
  const seen = execFileSync(process.execPath, ['-e', script], { env: home.env, encoding: 'utf8' });
  expect(JSON.parse(seen)[0]).toBe(home.home);
  // PATH comes from the real process and may name folders below the real home, so it is left out
  // of the search.
  const withoutPath = JSON.stringify({ ...JSON.parse(seen)[2], PATH: '' });
  expect(withoutPath).not.toContain(homedir());

  // The hook set at the start removes the folder again, which `force` allows.
  home.remove();
  expect(existsSync(home.project)).toBe(false);
});
