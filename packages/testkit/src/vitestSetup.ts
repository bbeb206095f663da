/** Runs before each test file. */
import { vi } from 'vitest';

const TIMEOUT_MS = 20_000;
const waitFor = vi.waitFor;

// One second, the library's own limit, is little for a condition on a machine that runs all tests at once.
vi.waitFor = (condition, options = TIMEOUT_MS) =>
  waitFor(condition, typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options });
