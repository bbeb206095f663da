/*
 * Lays single changes over one valid pin and checks that it is either read in full or treated as
 * absent.
 */
import { expect, test } from 'vitest';
import { getManagedNpmPin } from './managedInstallPin.ts';

const entry = '/usr/lib/tarn/index.js';
const pin = { bootstrap: entry, updateRoot: '/home/me/.tarn/updates', version: '1.2.3' };

test.each([
  [{}, { version: '1.2.3' }],
  [{ version: '1.2.3-rc.1+build.5' }, { version: '1.2.3-rc.1+build.5' }],
  [{ version: null }, { version: null }],
  [{ version: '1.2' }, undefined],
  [{ version: 'v1.2.3' }, undefined],
  [{ version: 123 }, undefined],
  [{ bootstrap: '/opt/tarn/index.js' }, undefined],
  [{ updateRoot: '/home/me/.tarn/updates/' }, undefined],
  [{ updateRoot: '/home/me/../you' }, undefined],
  [{ updateRoot: 'updates' }, undefined],
])('%j', (change, expected) => {
  const found = getManagedNpmPin(entry, JSON.stringify({ ...pin, ...change }));
  expect(found).toEqual(expected && { updateRoot: pin.updateRoot, ...expected });
});

// With undefined the default parameter reads the environment variable, so that case needs it to
// hold no pin for this entry.
test.each([undefined, '', 'null', '{'])('%j is no pin', text => {
  expect(getManagedNpmPin(entry, text)).toBeUndefined();
});
