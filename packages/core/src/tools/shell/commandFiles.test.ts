/*
 * Checks which files count as known after a command, without running any: the tests write the
 * files and hand over the output themselves. `followFiles` is called first, and the function that
 * it gives gets the output. What was learned is then read back through `checkPriorRead`, where
 * editing asks for less than overwriting.
 */
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { checkPriorRead, type PriorReadPurpose } from '../files/priorRead.ts';
import { followFiles } from './commandFiles.ts';

const home = useTestHome();

test('what a command has shown or written can be changed, but not what others have changed', async () => {
  const names = ['shown', 'counted', 'mended', 'changed', 'overrun'];
  for (const name of names) home.write(name, 'one\ntwo\n');
  const config = new Config({ targetDir: home.project });
  const cache = config.getFileReadCache();
  const read = { full: true, cacheable: true };
  // `shown` and `counted` are left out, so that whatever is known of them later comes from the
  // command.
  for (const name of ['mended', 'changed', 'overrun']) {
    const file = join(home.project, name);
    cache.recordRead(file, statSync(file), read);
  }
  // These two no longer match what the cache has recorded. The command writes to `overrun`, but
  // only prints from `changed`.
  home.write('changed', 'one\n2\nthree\n');
  home.write('overrun', 'one\n2\nthree\n');

  const command =
    "head -1 shown changed | sort; wc -l counted; sed -i 's/two/2 of 2/' mended overrun; cat > new <<< x";
  const noteFiles = await followFiles(config, command, home.project);
  // Does the work of `sed` and `cat >`. It has to come after `followFiles`, which looks at the
  // files as they were before: `mended` as it was read, `overrun` changed by others, `new` not
  // there.
  for (const name of ['mended', 'overrun', 'new']) {
    writeFileSync(join(home.project, name), 'one\n2 of 2\n');
  }
  await noteFiles('one');
  const may = async (purpose: PriorReadPurpose, name: string) =>
    (await checkPriorRead(cache, join(home.project, name), purpose)).ok;
  const editable: string[] = [];
  for (const name of [...names, 'new']) if (await may('editing', name)) editable.push(name);
  // `counted` is missing because `wc` shows no content, `changed` and `overrun` because of the
  // change by others.
  expect(editable).toEqual(['shown', 'mended', 'new']);
  expect(await may('overwriting', 'shown')).toBe(false);
  // It was read in full once, but the write is recorded as partial knowledge.
  expect(await may('overwriting', 'mended')).toBe(false);
});

// In the last column `all` means that a file may be overwritten, `some` that it may only be
// edited. A file that is not named may not even be edited.
test.each([
  ['cat a', 'one  \r\ntwo', 'a: all'],
  ['cat a b; echo ---', 'one\ntwo\nbee one\nbee two\n---', 'a: all, b: all'],
  ['tail -1 b', 'bee two', 'b: some'],
  ['cat ?', 'one\ntwo\nbee one\nbee two', 'a: all, b: all'],
  // What `head` has cut off was never seen.
  ['cat * src/* | head -1', 'one', 'a: some'],
  ['for f in src/*; do cat "$f"; done', 'sea one\n}\nsea two', 'src/c: all'],
  ['grep -rn sea .', './src/c:1:sea one', 'src/c: some'],
  ['cd src && grep -r sea', 'c:sea one', 'src/c: some'],
  ['rg -n -A1 sea src', 'src/c\n1:sea one\n2-}', 'src/c: some'],
  ['rg -l sea', 'src/c', ''],
  // The output may say anything of files that were not searched.
  ['grep -rn sea src', 'a:1:one\nsrc/c:1:sea one', 'src/c: some'],
  ['grep -rc sea .', './src/c:2', ''],
  ['git diff', '--- a/src/c\n+++ b/src/c\n@@ -1 +1 @@\n-sea 1\n+sea one', 'src/c: some'],
  ['git diff', '--- a/src/c\n+++ b/src/c\n@@@ -1 -1 +1 @@@\n++sea one', 'src/c: some'],
  // As it was once.
  ['git show main~9', '--- a/src/c\n+++ b/src/c\n@@ -1 +1 @@\n-sea 1\n+sea 0', ''],
  ['echo', '--- a/src/c\n+++ b/src/c\n@@ -1 +1 @@\n-sea 1\n+sea one', ''],
])('%s shows %j, which is %j', async (command, output, seen) => {
  const config = new Config({ targetDir: home.project });
  // The blanks after `one` are missing from most of the outputs, and the file must count as shown
  // in full even so.
  home.write('a', 'one  \ntwo\n');
  home.write('b', 'bee one\nbee two\n');
  home.write('src/c', 'sea one\n}\nsea two\n');
  // Makes the project a repository, from whose root the names after `+++ b/` are resolved.
  home.write('.git/HEAD', 'ref: refs/heads/main\n');
  await (await followFiles(config, command, home.project))(output);
  const known = ['a', 'b', 'src/c'].flatMap(name => {
    const may = (purpose: PriorReadPurpose) =>
      checkPriorRead(config.getFileReadCache(), join(home.project, name), purpose).ok;
    return may('editing') ? [`${name}: ${may('overwriting') ? 'all' : 'some'}`] : [];
  });
  expect(known.join(', ')).toBe(seen);
});
