/*
 * Checks how the image is picked and what the probe of a container command answers. The first part
 * feeds `loadSandboxConfig` fixed sources; the second runs small shell scripts from a temporary
 * folder in place of docker.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { loadSandboxConfig, runSandboxProbe } from './sandboxConfig.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'sandbox-'));
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(() => vi.unstubAllEnvs());

const sources = {
  chooseCommand: (option: boolean | string | undefined) => (option ? 'docker' : undefined),
  readPackageJson: async () => ({ config: { sandboxImageUri: 'manifest' } }),
};

// The option comes before the variable, the setting and the manifest. An empty variable still
// counts as set, so it hides the setting and leaves no image, hence no sandbox.
test.each([
  [{ sandbox: true, sandboxImage: 'option' }, 'env', 'setting', 'option'],
  [{ sandbox: true }, 'env', 'setting', 'env'],
  [{}, undefined, 'setting', 'setting'],
  [{}, undefined, undefined, 'manifest'],
  [{}, '', 'setting', undefined],
  [{ sandbox: false }, 'env', 'setting', undefined],
])('options %o, variable %o, setting %o: image %s', async (argv, variable, sandboxImage, image) => {
  // Stubbing with `undefined` removes the variable.
  vi.stubEnv('TARN_SANDBOX_IMAGE', variable);
  const settings = { tools: { sandbox: true, sandboxImage } };
  const config = await loadSandboxConfig(settings, argv, sources);
  expect(config).toEqual(image && { command: 'docker', image });
});

// Standard error is searched before standard output, and its first line with text is told without
// colours. Silence leaves the exit code.
test.skipIf(process.platform === 'win32').each([
  ['[ "$*" = version ]', undefined],
  ["echo out; printf '\\n \\033[31mno daemon\\033[0m\\n' >&2; exit 1", 'no daemon'],
  ['exit 125', "version' exited with 125"],
])('a container command that runs %o answers %s', (script, answer) => {
  // The scripts differ in length, so each gets its own file.
  const command = path.join(folder, `container-${script.length}`);
  writeFileSync(command, `#!/bin/sh\n${script}\n`);
  chmodSync(command, 0o755);
  const text = runSandboxProbe(command);
  if (answer) expect(text).toContain(answer);
  else expect(text).toBeUndefined();
});

test('a container command that is not there says so', () => {
  expect(runSandboxProbe(path.join(folder, 'missing'))).toContain('ENOENT');
});
