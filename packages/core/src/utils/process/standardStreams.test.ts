/*
 * Spies on stderr to compare the exact text that is written.
 */
import { expect, test, vi } from 'vitest';
import { writeStderrLine } from './standardStreams.ts';

test('what people read holds nothing that their terminal would obey', () => {
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  try {
    // Both escape sequences vanish whole, while the line break and the tab stay.
    writeStderrLine("Refused: \x1b]52;c;ZXZpbA==\x07touch '\x1b[6na'\n\tNext");
    expect(write).toHaveBeenCalledExactlyOnceWith("Refused: touch 'a'\n\tNext\n");
  } finally {
    write.mockRestore();
  }
});
