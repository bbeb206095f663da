/*
 * Starts a helper script in a separate process, with a home and a project made for the test, and
 * checks the configuration that it prints as JSON. A test writes its files with write and then
 * calls run, which reads them anew each time, so one test can change a file and compare. The last
 * test runs nothing and instead follows the imports of the configuration through the metafile of a
 * bundle.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { bundleOptions } from '../scripts/build/bundle.mjs';
import { buildScript } from './support/runScript.ts';

let root: string;
beforeEach(() => {
  // The temporary directory may be a link, as on macOS. The resolved path is what the process
  // reports for its directory and what the trust file must name.
  root = realpathSync(mkdtempSync(path.join(tmpdir(), 'tarn-config-')));
  mkdirSync(path.join(root, 'home'));
  mkdirSync(path.join(root, 'project/.git'), { recursive: true });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function write(file: string, content: object | string): void {
  mkdirSync(path.dirname(path.join(root, file)), { recursive: true });
  // Text is written as it stands, which allows a file with comments in it that JSON.stringify
  // couldn't produce.
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  writeFileSync(path.join(root, file), text);
}

async function run(...args: string[]): Promise<Record<string, unknown>> {
  const home = path.join(root, 'home');
  const { PATH } = process.env;
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [buildScript('e2e/support/config.ts'), ...args],
    { cwd: path.join(root, 'project'), env: { PATH, HOME: home, USERPROFILE: home } },
  );
  return JSON.parse(stdout);
}

test('slow tool servers hold up no start', async () => {
  write('project/servers.json', '{ /* mine */ "mcpServers": { "files": { "command": "x" } } }');
  const options = ['--max-wall-time=90s', '--mcp-config=servers.json'];
  // Discovery of the tools is missing from the first list and there in the second, so the start
  // didn't wait for it.
  expect(await run('slow-servers', ...options)).toMatchObject({
    maxWallTimeSeconds: 90,
    mcpServers: ['files'],
    third: 'Config was already initialized',
    before: ['client'],
    after: ['client', 'discovered', 'tools'],
  });
});

test('a service that fails to start leaves nothing running', async () => {
  expect(await run('failing-service')).toMatchObject({
    failures: ['hooks are broken', 'hooks are broken'],
    isInitialized: false,
    running: [],
  });
});

test('a project has a say only once its folder is trusted', async () => {
  const hooks = { Stop: [{ hooks: [{ type: 'command', command: 'x' }] }] };
  write('project/.tarn/settings.json', {
    hooks,
    context: { includeDirectories: ['more', 'gone'] },
  });
  write('home/.tarn/settings.json', { tools: { approvalMode: 'yolo' } });
  mkdirSync(path.join(root, 'project/more'));
  const project = path.join(root, 'project');

  // Without a trust file the folder is undecided, not refused. The user's own approval mode still
  // holds, while hooks and directories of the project are left out.
  expect(await run('state')).toMatchObject({
    trusted: null,
    approvalMode: 'yolo',
    projectHooks: null,
    directories: [project],
  });
  write('home/.tarn/trusted-folders.json', { [project]: 'TRUST' });
  const trusted = await run('state');
  expect(trusted).toMatchObject({
    trusted: true,
    projectHooks: hooks,
    directories: [project, path.join(project, 'more')],
  });
  // The directory that doesn't exist is dropped from the list above and named in a warning.
  expect(String(trusted['warnings'])).toContain(`does not exist: ${path.join(project, 'gone')}`);
  write('home/.tarn/trusted-folders.json', { [project]: 'DO_NOT_TRUST' });
  // A refusal goes further than no decision: the user's 'yolo' falls back to 'default'.
  expect(await run('state')).toMatchObject({ trusted: false, approvalMode: 'default' });
});

test('building the configuration loads no engine and no service', async () => {
  const entry = 'packages/cli/src/config/cliConfig.ts';
  const { metafile } = await build({ ...bundleOptions(), entryPoints: [entry], outdir: root });
  const importsOf = (file: string) => metafile.inputs[file]?.imports ?? [];
  const loaded = new Set([entry]);
  // A Set that grows while it is iterated also yields the new entries, each of them once. The loop
  // thus reaches everything imported statically and ends even when files import each other.
  for (const file of loaded) {
    for (const { path: imported, kind } of importsOf(file)) {
      if (kind !== 'dynamic-import') loaded.add(imported);
    }
  }
  // What the makers of the services load is loaded by nobody before them.
  const services = importsOf('packages/core/src/config/sessionServices.ts')
    .filter(({ kind }) => kind === 'dynamic-import')
    .map(({ path: imported }) => imported);
  const engine =
    /core\/src\/(hooks|engine\/(client|chat|scheduler|sideRequests|retry|\w+ContentGenerator))\/|node_modules\/(openai|undici|@opentelemetry)/;
  // The two counts make sure that the empty result below doesn't come from an empty graph or an
  // empty list of services.
  expect(loaded.size).toBeGreaterThan(20);
  expect(services.length).toBeGreaterThan(10);
  expect([...loaded].filter(file => engine.test(file) || services.includes(file))).toEqual([]);
});
