import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { FileTokenStorage, FORCE_ENCRYPTED_FILE_ENV_VAR } from './fileTokenStorage.ts';

const home = useTestHome();
const record = (serverName: string, expiresAt?: number) => ({
  serverName,
  token: { accessToken: 'top', tokenType: 'Bearer', ...(expiresAt ? { expiresAt } : {}) },
});

test.each([undefined, 'true'])('a file for its user alone (encrypted: %s)', async forced => {
  const path = join(home.home, 'secrets.json');
  const env = { [FORCE_ENCRYPTED_FILE_ENV_VAR]: forced };
  const create = () => new FileTokenStorage('test', { path, env });
  await Promise.all([
    create().setCredentials(record('my server/1')),
    create().setCredentials(record('soon', Date.now() + 240_000)),
    create().setCredentials(record('later', Date.now() + 360_000)),
    create().setSecret('a b:c', 'hidden'),
  ]);
  const storage = create();
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(readFileSync(path, 'utf8').includes('top')).toBe(!forced);
  expect((await storage.listServers()).toSorted()).toEqual(['later', 'my_server_1', 'soon']);
  expect(await storage.listSecrets()).toEqual(['a b:c']);
  expect(await storage.getSecret('a b:c')).toBe('hidden');
  expect(await storage.getCredentials('my server/1')).toMatchObject({ serverName: 'my server/1' });
  expect(await storage.getCredentials('soon')).toBeNull();
  expect(await storage.getRecord('soon')).toMatchObject({ serverName: 'soon' });
  expect([...(await storage.getAllCredentials()).keys()]).not.toContain('soon');
  await storage.clearAll();
  expect([...(await storage.listServers()), ...(await storage.listSecrets())]).toEqual([]);
  await expect(storage.deleteSecret('a b:c')).rejects.toThrow('No secret found for key: a b:c');
  await expect(storage.deleteCredentials('x')).rejects.toThrow('No credentials found for x');
});

test('an incomplete token is refused, and a broken file is kept for its owner', async () => {
  const path = join(home.home, 'secrets.json');
  writeFileSync(path, '{"entries":');
  const storage = new FileTokenStorage('test', { path });
  const broken = { serverName: 's', token: { accessToken: '', tokenType: 'Bearer' } };
  await expect(storage.setCredentials(broken)).rejects.toThrow('Access token is required');
  await expect(storage.getSecret('a')).rejects.toThrow('can not be read');
  await storage.setSecret('a', '1');
  expect(await storage.getSecret('a')).toBe('1');
});
