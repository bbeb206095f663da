/*
 * Pins down how the text of a source is read, whether two spellings of a repository give one id,
 * and which places a list on the web may send an install to.
 */
import { expect, test } from 'vitest';
import { getExtensionId } from '../extensionId.ts';
import { resolveInstallSource } from './marketplace.ts';
import { parseExtensionSourceType, parseSourceAndPluginName } from './sourceForms.ts';

// The port in `example.com:8080/x.git` isn't taken for a plug-in, as what follows the colon begins
// with a digit and has a slash. The rows with `owner/repo` need a working folder without such a
// path, since one that exists counts as local.
test.each([
  ['owner/repo', 'github', undefined],
  ['owner/repo:tool', 'github', 'tool'],
  ['https://github.com/owner/repo.git', 'github', undefined],
  ['https://github.com/owner/repo:tool', 'github', 'tool'],
  ['https://example.com:8080/x.git', 'http', undefined],
  ['https://example.com:8080/x.git:tool', 'http', 'tool'],
  ['git@github.com:owner/repo.git', 'git', undefined],
  ['C:\\plugins\\x', 'local', undefined],
  ['@scope/name@1.2.0', 'npm', undefined],
  ['npm:name', 'npm', undefined],
  ['./owner/repo', 'local', undefined],
])('%s is %s', (source, type, plugin) => {
  const { repo, pluginName } = parseSourceAndPluginName(source);
  // The type is read from what is left after the plug-in has been cut off.
  expect([parseExtensionSourceType(repo), pluginName]).toEqual([type, plugin]);
});

test('a repository has one id, however it is written, and each of its plug-ins another', () => {
  const getId = (source: string, pluginName?: string) =>
    getExtensionId({ name: 'x' }, { type: 'git', source, ...(pluginName && { pluginName }) });
  const ids = [
    getId('owner/repo'),
    getId('https://github.com/owner/repo.git'),
    getId('owner/repo', 'tool'),
  ];
  expect(ids[0]).toBe(ids[1]);
  expect(new Set(ids).size).toBe(2);
});

test.each([
  ['./local', undefined],
  ['/etc', undefined],
  ['~/x', undefined],
  ['file:///etc', undefined],
  [{ source: 'url', url: '../x' }, undefined],
  [{ source: 'github', repo: '../../x' }, undefined],
  ['somewhere', undefined],
  [{ source: 'github', repo: 'owner/repo' }, 'https://github.com/owner/repo:tool'],
  ['owner/repo', 'https://github.com/owner/repo'],
  [{ source: 'url', url: 'https://example.com/x.git' }, 'https://example.com/x.git'],
])('a list on the web that offers %j', (source, expected) => {
  // The `.json` address makes `resolveInstallSource` look at the plug-in's own `source`; for a
  // repository it would just append `:tool`.
  const marketplace = { source: 'https://example.com/list.json', type: 'http' } as const;
  expect(resolveInstallSource(marketplace, { name: 'tool', source })).toBe(expected);
});
