/*
 * Checks how the project's settings file and the settings of extensions become server
 * configurations: what is kept, converted, dropped or refused. Most tests go through `load`, which
 * writes the file into a test project and reads it in both the tolerant and the strict way. The
 * port cases call their helper directly.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { LspConfigLoader, lspServerConfigHash, normalizePort } from './lspConfigLoader.ts';

const home = useTestHome();

/**
 * Writes over the file of an earlier call, so one test can load several times. The parameter is
 * unknown to let malformed settings through.
 */
function load(servers: unknown) {
  home.write('.lsp.json', JSON.stringify(servers));
  const loader = new LspConfigLoader(home.project);
  return { configs: loader.loadUserConfigs(), strict: loader.loadUserConfigsStrict(), loader };
}

test('reads what a server needs, and drops what nobody can use', () => {
  const { configs } = load({
    go: {
      command: 'gopls',
      args: ['-v', 1],
      env: { A: 'a', B: 1, C: true, D: {} },
      extensionToLanguage: { '.GO': 'go', mod: 'gomod', '': 'x', y: 1 },
      trustRequired: false,
    },
    lua: { host: 'h', port: '08080', restartOnCrash: false },
    nothing: {},
    wrong: 'text',
    odd: { command: 'x', transport: 'pigeon' },
  });
  // Three of the five entries are gone: `nothing` has neither command nor socket, `wrong` is no
  // object and `odd` names an unknown transport. The file's `trustRequired: false` is overruled,
  // and the port `'08080'` becomes 8080.
  expect(configs).toEqual([
    {
      name: 'gopls',
      languages: ['go'],
      transport: 'stdio',
      command: 'gopls',
      args: ['-v', '1'],
      env: { A: 'a', B: '1', C: 'true' },
      extensionToLanguage: { go: 'go', mod: 'gomod' },
      workspaceFolder: home.project,
      restartOnCrash: true,
      trustRequired: true,
    },
    {
      name: 'lua',
      languages: ['lua'],
      transport: 'tcp',
      socket: { host: 'h', port: 8080 },
      workspaceFolder: home.project,
      restartOnCrash: false,
      trustRequired: true,
    },
  ]);
});

test('one command for two languages is one server, with other arguments another', () => {
  const tsc = { command: 'tsc', args: ['--lsp'] };
  const { configs } = load({
    typescript: tsc,
    javascript: tsc,
    css: { command: 'node', args: ['css.js'] },
    html: { command: 'node', args: ['html.js'] },
  });
  // The second `node` has other arguments, so it stays apart. Its language is added to the name
  // because `mergeConfigs` keeps only one server for each name.
  expect(configs.map(({ name, languages }) => [name, languages])).toEqual([
    ['tsc', ['typescript', 'javascript']],
    ['node', ['css']],
    ['node (html)', ['html']],
  ]);
});

test.each([
  [7, /LSP config in .*\.lsp\.json must be an object/],
  [{ go: 7 }, /LSP config error in .*: go must be an object/],
  [{ go: { args: [] } }, /Invalid LSP server config in .*: go/],
])('the strict reading of %o says what is wrong', (servers, message) => {
  // The tolerant reading of the same input gives an empty list and no error.
  const { configs, strict } = load(servers);
  expect(configs).toEqual([]);
  expect(strict).toMatchObject({ ok: false, error: { message: expect.stringMatching(message) } });
});

test('a server works inside of the workspace only', () => {
  mkdirSync(join(home.project, 'sub'));
  // The link lies inside the project but leads out of it, so a look at the path's text alone would
  // let it pass.
  symlinkSync(home.home, join(home.project, 'out'));
  const folderOf = (workspaceFolder: unknown) =>
    load({ go: { command: 'gopls', workspaceFolder } }).configs[0]?.workspaceFolder;
  expect(folderOf('sub')).toBe(join(home.project, 'sub'));
  // `out/new` doesn't exist, so only its parent can show where it would end up. The blank and the
  // number name no folder at all.
  for (const folder of ['..', '/', 'out', 'out/new', ' ', 7]) {
    expect(folderOf(folder), String(folder)).toBe(home.project);
  }
});

test('extensions bring servers, and the user has the last word', () => {
  const { loader, configs } = load({ go: { command: 'gopls', args: ['mine'] } });
  home.write('ext/servers.json', { go: { command: 'gopls' }, ruby: { command: './bin/rb' } });
  const extension = (lspServers: unknown) => ({
    name: 'ext',
    path: join(home.project, 'ext'),
    config: { name: 'ext', lspServers },
  });
  // The second extension points at a file that `load` has just written, so it is refused for its
  // place and not for being missing. The third declares no servers.
  const found = loader.loadExtensionConfigs([
    extension('servers.json'),
    extension('../.lsp.json'),
    extension(undefined),
  ]);
  expect(found.map(({ command }) => command)).toEqual(['gopls', join(home.project, 'ext/bin/rb')]);
  const merged = loader.mergeConfigs(found, configs);
  // `gopls` keeps its place among the extension's servers but has the user's arguments. The other
  // server is named after the command as written, not after the resolved path.
  expect(merged.map(({ name, args }) => [name, args])).toEqual([
    ['gopls', ['mine']],
    ['./bin/rb', undefined],
  ]);
});

test('a fingerprint follows the meaning and not the order', () => {
  const hash = (settings: object) => {
    const [config] = load({ go: { command: 'gopls', settings } }).configs;
    return config && lspServerConfigHash(config);
  };
  // Member order is ignored at every depth here, even in objects within a list. The order of the
  // list itself counts, as the next check shows.
  expect(hash({ a: 1, b: [{ c: 1, d: 2 }] })).toBe(hash({ b: [{ d: 2, c: 1 }], a: 1 }));
  expect(hash({ a: [1, 2] })).not.toBe(hash({ a: [2, 1] }));
  expect(hash({})).toMatch(/^[0-9a-f]{64}$/);
});

// 0 and 65,536 lie just outside the range on either side.
test.each([
  [' 80 ', 80],
  ['80a', undefined],
  [0, undefined],
  [65_536, undefined],
  [3.5, undefined],
  [true, undefined],
])('port %o: %s', (value, port) => {
  expect(normalizePort(value)).toBe(port);
});
