/*
 * Checks that the tool and the file's place together decide whether a call counts as reading or
 * writing a memory.
 */
import { join } from 'node:path';
import { getUserAutoMemoryRoot } from '@tarn-code/core/memory/store/memoryPaths';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { detectMemoryOp } from './savedMemories.ts';

const home = useTestHome();

test.each([
  ['write_file', 'memory', 'write'],
  ['edit', 'memory', 'write'],
  ['read_file', 'memory', 'read'],
  ['grep_search', 'memory', undefined],
  ['write_file', 'project', undefined],
  ['write_file', undefined, undefined],
])('%s of a file in the %s: %s', (name, place, operation) => {
  const folder = place === 'memory' ? getUserAutoMemoryRoot() : home.project;
  // Without a place the call has no file_path at all, and the answer must be undefined rather than
  // an error.
  const args = place ? { file_path: join(folder, 'a.md') } : {};
  expect(detectMemoryOp(name, args, home.project)).toBe(operation);
});
