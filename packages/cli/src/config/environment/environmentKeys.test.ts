import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { rememberEnvironmentKeys } from './environmentKeys.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarn-keys-1'));

afterEach(() => vi.unstubAllEnvs());
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  ['STRIPE_KEY', 'sk-live-51Habcdefghijk', '[redacted]'],
  ['AWS_SECRET_ACCESS_KEY', '/Jalr7XUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKE', '[redacted]'],
  ['DATABASE_URL', 'postgres://app:0123456789abcdef@db/app', 'postgres://app:[redacted]@db/app'],
  ['STRIPE', 'sk_live_51Habcdefghijklmn', '[redacted]'],
  ['PGPASSWORD', 'Hk93!pqa', '[redacted]'],
  ['PGPASSWORD', 'postgres1', 'postgres1'],
  ['TLS_PRIVATE_KEY', folder, folder],
  ['KEYBOARD_LAYOUT', 'us-intl-0123456789', 'us-intl-0123456789'],
])('of %s, the output of commands keeps no secret', (name, value, shown) => {
  vi.stubEnv(name, value);
  rememberEnvironmentKeys();
  expect(hideUsedKeys(value)).toBe(shown);
});
