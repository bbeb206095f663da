/*
 * Checks the way from a settings file to the daemon's verdict: reading JSON, taking the switch and
 * the rules out of it, hashing their meaning and deciding by the snapshot. The parsers and the
 * verdict get plain values; only the test of the reader needs files on the disk.
 */
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { evaluateDaemonWorkspaceTrust } from './daemonTrust.ts';
import {
  folderTrustSetting,
  parseTrustedFolders,
  readJsonObject,
  semanticRevision,
  type TrustPolicyInputs,
} from './trustPolicySnapshot.ts';

const files = useTestHome();
const INPUTS: TrustPolicyInputs = {
  folderTrustEnabled: true,
  trustedFolders: { '/a': 'TRUST', '/b': 'DO_NOT_TRUST' },
};
const BROKEN = { code: 'trust_policy_invalid', path: '/x', message: 'm' } as const;

// A file that is silent gives an empty result, not `value: true`. Otherwise a later file without
// the setting would undo the false of an earlier one.
test.each([
  [undefined, {}],
  [{ security: {} }, {}],
  [{ security: { folderTrust: { enabled: false } } }, { value: false }],
  [{ security: [] }, { error: { ...BROKEN, message: '`security` must be an object.' } }],
  [
    { security: { folderTrust: { enabled: 'no' } } },
    { error: { ...BROKEN, message: '`security.folderTrust.enabled` must be a boolean.' } },
  ],
])('reads the switch from %j', (settings, expected) => {
  expect(folderTrustSetting(settings, '/x')).toEqual(expected);
});

test('rules are taken whole or not at all', () => {
  // The rule for "/a" is valid by itself, but is dropped together with the bad one.
  expect(parseTrustedFolders({ '/a': 'TRUST', '/b': 'MAYBE' }, '/x')).toEqual({
    config: {},
    error: { ...BROKEN, message: 'Invalid trust level for "/b".' },
  });
});

test('the revision follows the meaning, not the order', () => {
  const reordered = { ...INPUTS, trustedFolders: { '/b': 'DO_NOT_TRUST', '/a': 'TRUST' } } as const;
  const revision = semanticRevision(INPUTS);
  expect(revision).toMatch(/^[0-9a-f]{64}$/);
  expect(semanticRevision(reordered)).toBe(revision);
  // An absent verdict of the editor is hashed as null, so a false gives another revision. Of an
  // error only the code is hashed.
  expect(semanticRevision({ ...INPUTS, trustedFoldersError: BROKEN })).not.toBe(revision);
  expect(semanticRevision({ ...INPUTS, ideTrust: false })).not.toBe(revision);
});

test('waits for a file that is being replaced', async () => {
  const path = join(files.home, 'late.json');
  expect(await readJsonObject(path, 1000, true)).toEqual({ missing: true });
  // The tries come after about 0, 50 and 250 ms. The file appears at 100 ms, so the third one
  // finds it.
  const reading = readJsonObject(path, 1000, true, true);
  setTimeout(() => files.write(path, '{ "a": 1 } // done'), 100);
  expect(await reading).toEqual({ value: { a: 1 } });
  // The text is longer than 5 bytes. Errors are retried too, so this result comes only after the
  // last try.
  expect(await readJsonObject(path, 5, true)).toMatchObject({ error: { path } });
});

// "/a/b" is covered by the rule for "/a". With the switch off, even the no to "/b" is passed over;
// with an unreadable rules file, the yes to "/a" doesn't help.
test.each([
  [
    {},
    '/a/b',
    { state: 'trusted', source: 'file', explicitTrustLevel: 'TRUST', targetTrusted: true },
  ],
  [{}, '/c', { state: 'unknown', source: 'none', explicitTrustLevel: null, targetTrusted: false }],
  [
    { folderTrustEnabled: false },
    '/b',
    { state: 'trusted', source: 'disabled', targetTrusted: true },
  ],
  [
    { trustedFoldersError: BROKEN },
    '/a',
    { state: 'unknown', targetTrusted: false, error: BROKEN },
  ],
])('the daemon decides by the snapshot alone: %j, %s', (changes, folder, expected) => {
  const snapshot = { ...INPUTS, ...changes, revision: '' };
  expect(evaluateDaemonWorkspaceTrust(snapshot, folder)).toMatchObject(expected);
});
