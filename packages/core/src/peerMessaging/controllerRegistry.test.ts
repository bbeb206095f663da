/*
 * Runs the controller registry against real files in a test home. The tests follow a token from
 * its creation to its removal, then turn to a damaged file, a symbolic link in the file's place
 * and labels that can't be used. Matching reads the file anew each time, so it sees what the last
 * write left there.
 */
import { chmodSync, existsSync, readdirSync, statSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import {
  addPeerController,
  getPeerControllerRegistryPath,
  listPeerControllers,
  matchControllerToken,
  readPeerControllerRegistrySync,
  removePeerController,
} from './controllerRegistry.ts';

const files = useTestHome();

const match = (token: string) => matchControllerToken(readPeerControllerRegistrySync(), token);

test('a token counts until its controller is removed, and is written nowhere', async () => {
  const { record, token } = await addPeerController('  build\u001b[31m server ');
  await addPeerController('other');
  const path = getPeerControllerRegistryPath();
  expect(match(token)).toEqual({ id: record.id, label: 'build server' });
  expect(match(`${token}x`)).toBeUndefined();
  expect(files.read(path)).not.toContain(token);
  expect(statSync(path).mode & 0o777).toBe(0o600);

  // A copy with another id would keep the token alive.
  const registry = JSON.parse(files.read(path));
  // The first addition is the first entry, so this copies the hash of the token under test. The
  // second entry lacks all but an id and must not stop the removal.
  registry.controllers.push({ ...registry.controllers[0], id: '00000000' }, { id: 'damaged' });
  files.write(path, registry);
  // Opened up on purpose: the removal has to bring the file back to 0o600.
  chmodSync(path, 0o644);
  // Nine digits can't be the id of a record, which has eight.
  expect(await removePeerController('ffffffff0')).toBeNull();
  expect(await removePeerController(` ${record.id.toUpperCase()} `)).toMatchObject({
    id: record.id,
  });
  expect(match(token)).toBeUndefined();
  expect(listPeerControllers().map(({ label }) => label)).toEqual(['other']);
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test('a damaged registry trusts nobody, and is kept when somebody is added', async () => {
  const path = getPeerControllerRegistryPath();
  files.write(path, '{"schemaVersion": 1, "contr');
  expect(readPeerControllerRegistrySync().controllers).toEqual([]);
  expect(() => listPeerControllers()).toThrow(path);
  await expect(removePeerController('ffffffff')).rejects.toThrow(path);
  const { token } = await addPeerController('ci');
  expect(match(token)?.label).toBe('ci');
  // The addition has moved the damaged file aside instead of overwriting it.
  expect(readdirSync(dirname(path)).filter(name => name.includes('.corrupt-'))).toHaveLength(1);
});

test('nothing is written through a link, and every controller has a name', async () => {
  // The target doesn't exist, so a write that followed the link would create it.
  const target = join(files.home, 'precious');
  symlinkSync(target, getPeerControllerRegistryPath());
  await expect(addPeerController('ci')).rejects.toMatchObject({ kind: 'unsafe-path' });
  expect(existsSync(target)).toBe(false);
  // Nothing visible is left of the second label once it is flattened, and the third is one
  // character over the limit of 64.
  for (const label of ['', ' \u200b', 'x'.repeat(65)]) {
    await expect(addPeerController(label)).rejects.toMatchObject({ kind: 'invalid-label' });
  }
});
