/*
 * Checks which values of the environment come out as `[redacted]` in command output and which
 * variables commands still get. The table stubs one variable per row, has the environment's keys
 * remembered and then passes the value through `hideUsedKeys`. The last test loads two `.env`
 * files, the user's own and the project's, and looks at both outcomes before and after a deny rule
 * closes the project's file.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Config } from '@tarn-code/core/config/config';
import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { buildCommandEnvironment } from '@tarn-code/core/shell/execution/shellEnvironment';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { loadEnvironment, takeBackEnvironment } from './environmentFiles.ts';
import { closeProjectEnvironment, rememberEnvironmentKeys } from './environmentKeys.ts';

/**
 * This folder exists while the tests run: the `TLS_PRIVATE_KEY` row expects its path to stay
 * readable although the name sounds like a key.
 */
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

test("keys of the user's own file are hidden, and a closed file of the project tells commands nothing", async () => {
  const home = createTestHome({ git: false });
  vi.stubEnv('TARN_HOME', home.tarnHome);
  onTestFinished(() => {
    // What the files brought in would otherwise outlast this test.
    takeBackEnvironment();
    home.remove();
  });
  const [own, ofProject] = ['own7Qm2Zx9Wk4Lr8Tn', 'project5Vb1Nc6Hd3Jf'];
  home.write(join(home.tarnHome, '.env'), `OWN_TOKEN=${own}`);
  home.write('.env', `PROJECT_TOKEN=${ofProject}\nCUSTOMER=Miller`);
  loadEnvironment({}, home.project, true);
  // Has to follow the loading: by then it is known which names come from the project, and those
  // are passed over.
  rememberEnvironmentKeys();
  expect([own, ofProject].map(hideUsedKeys)).toEqual(['[redacted]', ofProject]);

  expect(buildCommandEnvironment()).toMatchObject({ CUSTOMER: 'Miller' });

  const permissions = { deny: ['Read(.env)'] };
  const config = new Config({ targetDir: home.project, permissionsDeny: permissions.deny });
  await closeProjectEnvironment(config, { permissions });
  expect(hideUsedKeys(ofProject)).toBe('[redacted]');
  // `CUSTOMER` holds nothing like a key, yet it goes too, because closing the file withholds each
  // of its variables.
  expect(buildCommandEnvironment()).not.toHaveProperty('CUSTOMER');
});
