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
  for (const name of ['mended', 'changed', 'overrun']) {
    const file = join(home.project, name);
    cache.recordRead(file, statSync(file), read);
  }
  home.write('changed', 'one\n2\nthree\n');
  home.write('overrun', 'one\n2\nthree\n');

  const command =
    "head -1 shown changed | sort; wc -l counted; sed -i 's/two/2 of 2/' mended overrun; cat > new <<< x";
  const noteFiles = await followFiles(config, command, home.project);
  for (const name of ['mended', 'overrun', 'new']) {
    writeFileSync(join(home.project, name), 'one\n2 of 2\n');
  }
  await noteFiles('one');
  const may = async (purpose: PriorReadPurpose, name: string) =>
    (await checkPriorRead(cache, join(home.project, name), purpose)).ok;
  const editable: string[] = [];
  for (const name of [...names, 'new']) if (await may('editing', name)) editable.push(name);
  expect(editable).toEqual(['shown', 'mended', 'new']);
  expect(await may('overwriting', 'shown')).toBe(false);
  expect(await may('overwriting', 'mended')).toBe(false);
});

test('who has seen the whole output of cat has seen the whole file', async () => {
  const config = new Config({ targetDir: home.project });
  home.write('a', 'one  \ntwo\n');
  home.write('b', 'one\ntwo\n');
  const mayOverwrite = async (name: string, command: string, output: string) => {
    await (await followFiles(config, command, home.project))(output);
    const file = join(home.project, name);
    return (await checkPriorRead(config.getFileReadCache(), file, 'overwriting')).ok;
  };
  expect(await mayOverwrite('a', 'cat a', 'one\r\ntwo')).toBe(true);
  expect(await mayOverwrite('b', 'tail -1 b', 'two')).toBe(false);
});
