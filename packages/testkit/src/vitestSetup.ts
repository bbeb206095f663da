/**
 * Runs before each test file. Tests of many files share a process, since starting one for each
 * took twice the time. What a file finds there is as if it were the first: the modules are evaluated
 * anew, and folder and environment are those of the beginning.
 */
// Keeps the platform that it finds when it is first loaded, and some tests pretend to be on another one.
import 'node:os';
import { afterAll, vi } from 'vitest';

vi.resetModules();

// One second, the library's own limit, is little for a condition on a machine that runs all tests at once.
const TIMEOUT_MS = 20_000;
const waitFor = vi.waitFor;
vi.waitFor = (condition, options = TIMEOUT_MS) =>
  waitFor(condition, typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options });

const folder = process.cwd();
const environment = { ...process.env };
afterAll(() => {
  vi.waitFor = waitFor;
  vi.useRealTimers();
  process.chdir(folder);
  for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name];
  Object.assign(process.env, environment);
});
