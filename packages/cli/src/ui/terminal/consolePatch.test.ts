/*
 * Checks that guarded streams let through only what writeToTerminal sends, and that ending the
 * guard twice is harmless.
 */
import { expect, test, vi } from 'vitest';
import { guardOutput, writeToTerminal } from './consolePatch.ts';

test('only the interface writes to the terminal while the guard stands', () => {
  // Spied on before the guard, which keeps the write it finds as its own way out.
  const out = vi.spyOn(process.stdout, 'write').mockReturnValue(true);
  const err = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const end = guardOutput();
  process.stdout.write('stray\n');
  process.stderr.write('warning');
  writeToTerminal('frame');
  end();
  end();
  process.stdout.write('after');
  expect(out.mock.calls.flat()).toEqual(['frame', 'after']);
  expect(err).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});
