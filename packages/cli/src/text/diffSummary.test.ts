/*
 * Takes statistics through the model to the finished text and compares it line by line: the
 * alignment of the counts, the marks behind the names, and the first line alone.
 */
import { expect, test } from 'vitest';
import {
  buildDiffRenderModel,
  type FileDiffStatistics,
  renderDiffModelText,
} from './diffSummary.ts';

/**
 * The line totals are fixed and not summed from the files, so the header does not depend on them.
 */
function render(filesCount: number, files: Record<string, FileDiffStatistics>): string[] {
  const stats = { filesCount, linesAdded: 125, linesRemoved: 7 };
  const perFileStats = new Map(Object.entries(files));
  return renderDiffModelText(buildDiffRenderModel({ stats, perFileStats })).split('\n');
}

test('the counts stand in columns, and each file says what became of it', () => {
  // Nine files are counted and seven given, which leaves 2 for the last line.
  const lines = render(9, {
    'a.ts': { added: 5 },
    'b.ts': { added: 120, removed: 7, isDeleted: true },
    'new.ts': { added: 40, removed: 3, isUntracked: true },
    'big.ts': { added: 9, isUntracked: true, truncated: true },
    'new.png': { isBinary: true, oldPath: 'old.png' },
    'x\n\x1b[2J.png': { isBinary: true, isUntracked: true },
    'gone.png': { isBinary: true, isDeleted: true },
  });
  // The 120 makes the first column three digits wide. The 3 removed lines of new.ts show as 0
  // because it is untracked. Binary rows fill the seven places of "+120 -7" with their marker.
  expect(lines).toEqual([
    '9 files changed, +125 / -7',
    '  +  5 -0  a.ts',
    '  +120 -7  b.ts (deleted)',
    '  + 40 -0  new.ts (new)',
    '  +  9 -0  big.ts (new, partial)',
    '  ~        old.png → new.png (binary)',
    '  ~        x\\n\\u001b[2J.png (binary, new)',
    '  ~        gone.png (binary, deleted)',
    '  …and 2 more (showing first 7)',
  ]);
});

test('a summary without files is its first line', () => {
  // Without rows there is no line about hidden files either, although files were counted.
  expect(render(1, {})).toEqual(['1 file changed, +125 / -7']);
  expect(render(12, {})).toEqual(['12 files changed, +125 / -7']);
});
