/*
 * Checks where the toolkit's files are looked for and which native package a machine needs. The
 * folder tests build a throwaway program of empty files on disk, then pass their own environment
 * object, so that process.env stays as it is.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  configureNativeTuiAssetRoot,
  nativeTuiNativeAssetPackageName,
  requiredNativeTuiAssetKeys,
} from './rendererAssets.ts';

/**
 * Empty files are enough, as the search only asks whether each key is a file. `dist` may not exist
 * on disk: the search merely derives paths from it, going up from package/dist to the root.
 * `leftOut` is the one key not written.
 */
function makeProgram(assetFolder: string, leftOut?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-assets-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const key of requiredNativeTuiAssetKeys('linux', 'x64', {}) ?? []) {
    if (key === leftOut) continue;
    const file = join(folder, assetFolder, key);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  return { folder, dist: join(folder, 'package', 'dist') };
}

/**
 * Platform and processor are fixed to those makeProgram writes for, so the result doesn't depend
 * on the machine that runs the tests.
 */
const configure = (dist: string, env: NodeJS.ProcessEnv) =>
  configureNativeTuiAssetRoot(dist, env, 'linux', 'x64');

test.each(['package/dist/vendor/nativeTui', 'package/node_modules', 'node_modules'])(
  'the files of the toolkit are found in %s',
  assetFolder => {
    const { folder, dist } = makeProgram(assetFolder);
    const env: NodeJS.ProcessEnv = {};
    expect(configure(dist, env)).toBe(join(folder, assetFolder));
    expect(env['OTUI_ASSET_ROOT']).toBe(join(folder, assetFolder));
  },
);

test('a folder that lacks one of them is none', () => {
  const keys = requiredNativeTuiAssetKeys('linux', 'x64', {});
  // One library, the worker, the wasm file, two files for each of five grammars, and the
  // injections: 1 + 1 + 1 + 10 + 1.
  expect(keys).toHaveLength(14);
  const { dist } = makeProgram('node_modules', keys?.at(-1));
  const env: NodeJS.ProcessEnv = {};
  expect(configure(dist, env)).toBeUndefined();
  // A failed search must leave the variable unset, or the next call would take it as chosen.
  expect(env).toEqual({});
  // Who names a folder knows what he does.
  expect(configure(dist, { OTUI_ASSET_ROOT: '/nowhere' })).toBe('/nowhere');
});

// The musl suffix counts on Linux only, so darwin ignores the variable.
test.each([
  ['linux', 'arm64', {}, '@opentui/core-linux-arm64'],
  ['linux', 'x64', { OPENTUI_LIBC: 'musl' }, '@opentui/core-linux-x64-musl'],
  ['darwin', 'arm64', { OPENTUI_LIBC: 'musl' }, '@opentui/core-darwin-arm64'],
  ['android', 'arm64', {}, undefined],
  ['linux', 'ia32', {}, undefined],
] as const)('the library for %s %s', (platform, arch, env, name) => {
  expect(nativeTuiNativeAssetPackageName(platform, arch, env)).toBe(name);
});
