/*
 * Builds small projects in temporary folders and runs the real type check and import check on them
 * as child processes. A check gives `fine` or all that it printed, which the tests search for the
 * expected fault. The paths are relative, so the tests have to start in the project's root folder.
 */
import { execFile } from 'node:child_process';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { listPackages } from '../packages.mjs';

/** A project with our settings and these files, and how the checks judge it. */
function createProject(files: Record<string, string>) {
  const root = mkdtempSync(join(tmpdir(), 'tarn-packages-'));
  // Registered before anything is copied, so the folder goes away even if a later step throws.
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  for (const name of ['package.json', 'tsconfig.json']) copyFileSync(name, join(root, name));
  // A relative target would be looked up from the link's own folder, hence `resolve`. The type
  // `junction` matters on Windows only, where it needs no special rights.
  symlinkSync(resolve('node_modules'), join(root, 'node_modules'), 'junction');
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(join(root, dirname(path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  const run = async (...command: string[]): Promise<string> => {
    const [program = '', ...options] = command;
    // The program is resolved against the real project, while `cwd` makes it work on the files of
    // the temporary one.
    const running = promisify(execFile)(process.execPath, [resolve(program), ...options], {
      cwd: root,
    });
    // A nonzero exit code rejects the promise. Both streams are joined because the compiler
    // reports on stdout and the import check on stderr.
    return await running.then(
      () => 'fine',
      (error: { stdout: string; stderr: string }) => error.stdout + error.stderr,
    );
  };
  return {
    root,
    checkTypes: () => run('node_modules/typescript/bin/tsc'),
    checkImports: () => run('scripts/runTs.mjs', resolve('scripts/checks/checkImports.ts')),
  };
}

test('a new package at any depth takes part in all checks', async () => {
  const { root, checkTypes, checkImports } = createProject({
    'packages/channels/base/package.json': '{ "name": "@tarn-code/channel-base" }',
  });
  const added = { name: '@tarn-code/channel-base', folder: 'packages/channels/base' };
  expect(listPackages(root)).toEqual([added]);
  expect(await checkImports()).toBe('fine');

  mkdirSync(join(root, 'packages/channels/base/src'));
  writeFileSync(
    join(root, 'packages/channels/base/src/size.ts'),
    "import '@tarn-code/channel-base/size';\nexport const size: number = 'wide';\n",
  );
  expect(await checkTypes()).toContain('packages/channels/base/src/size.ts(2,14)');
  expect(await checkImports()).toContain('is a circle');
});

test('a package that is not on the list of the workspace fails the check', async () => {
  const { checkImports } = createProject({
    'packages/core/package.json': '{ "name": "@tarn-code/core" }',
    'packages/channels/chats/deep/package.json': '{ "name": "@tarn-code/deep" }',
  });
  expect(await checkImports()).toContain(
    'packages/channels/chats/deep/package.json is no package of this workspace',
  );
});
