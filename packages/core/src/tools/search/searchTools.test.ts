import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import type { DeclarativeTool } from '../base/toolBase.ts';
import { FallbackGrepTool } from './fallbackGrepTool.ts';
import { GlobTool } from './globTool.ts';
import { LSTool, LSToolInvocation } from './listDirectoryTool.ts';
import { RipGrepTool } from './ripGrepTool.ts';

const KEY = 'q8w7e6r5t4y3u2i1o0p9';
const LINES = ['MIICdwIBADANBgkqhkiG9w0BAQEF', 'xdgMuk3mNWJcQ0fbbpJS1rZF2wO8'];
const files: Record<string, string | Buffer> = {
  '.gitignore': 'ignored/\n*.log\n',
  '.tarnignore': 'private.txt\n',
  '.hidden/a.txt': 'hidden needle\n',
  'src/windows.ts': 'const needle = 1;\r\nconst other = 2;\r\n',
  'src/[id]/page.ts': 'a needle in a page\nfunc(x) {\n',
  'src/utf16.txt': Buffer.from('\ufeffneedle ärger\n', 'utf16le'),
  'src/minified.js': `${'x'.repeat(5_000)}needle${'y'.repeat(5_000)}`,
  'ignored/lib.ts': 'needle in a library\n',
  'build.log': 'needle in a log\n',
  'private.txt': 'private needle\n',
  'secret.key': 'needle KEY=1\n',
  'keys.env': `API_TOKEN=${KEY} # of ann\nLINES='${LINES.join('\n')}'\n`,
  'long.json': `{"a":"${'a '.repeat(400)}","key":"${KEY}","b":"${'b '.repeat(400)}"}\n`,
  'data.bin': Buffer.from('needle\0\x01\n'),
};
let home: string;
let folder: string;
let config: Config;

beforeAll(() => {
  home = mkdtempSync(path.join(tmpdir(), 'tarn-search-'));
  folder = path.join(home, 'project');
  // The folder is in no repository, so what stands above it is none of its business.
  writeFileSync(path.join(home, '.gitignore'), '*\n');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
  symlinkSync(home, path.join(folder, 'out'));
  writeFileSync(path.join(home, 'outside.txt'), 'needle outside\n');
});
afterAll(() => rmSync(home, { recursive: true, force: true }));

beforeEach(() => {
  const permissionsDeny = ['Read(*.key)'];
  config = new Config({ sessionId: 'search', targetDir: folder, permissionsDeny });
  config.permissionManager = new PermissionManager(config);
});

async function run(tool: DeclarativeTool, args: Record<string, unknown>) {
  const { llmContent, error } = await tool.build(args).execute(AbortSignal.timeout(10_000));
  return { text: String(llmContent), isError: error !== undefined };
}

test.each([
  [
    'needle',
    {},
    ['.hidden/a.txt', 'src/[id]/page.ts', 'src/minified.js', 'src/utf16.txt', 'src/windows.ts'],
  ],
  ['KEY=', {}, []],
  ['needle', { path: 'ignored' }, ['ignored/lib.ts']],
  ['needle', { path: 'private.txt' }, []],
  ['needle', { path: 'data.bin' }, ['data.bin']],
  ['needle', { glob: '*.log' }, []],
  ['needle', { glob: 'src/*.{ts,js}' }, ['src/minified.js', 'src/windows.ts']],
  ['needle', { glob: '!src', limit: 1 }, ['.hidden/a.txt']],
  ['1;$', {}, ['src/windows.ts']],
  ['(?i)NEEDLE(?! =)', { path: 'src', glob: '*.ts' }, ['src/[id]/page.ts']],
  ['\\bärger$', {}, ['src/utf16.txt']],
  ['func\\(\\w\\) {', {}, ['src/[id]/page.ts']],
  ['[[:alpha:]]+\\ in a pa[\\w-]e', {}, ['src/[id]/page.ts']],
  ['--pre=sh', {}, []],
])('%s %o is found in the same places with and without ripgrep', async (pattern, rest, names) => {
  const args = { pattern, ...rest };
  const found = await run(new RipGrepTool(config), args);
  expect(await run(new FallbackGrepTool(config), args)).toEqual(found);
  expect(found.isError).toBe(false);
  const blocks = found.text.startsWith('No matches') ? [] : found.text.split('\n\n');
  expect(blocks.map(block => block.split('\n')[0])).toEqual(names);
  expect(found.text.length).toBeLessThan(1_500);
});

test.each([
  ['Read(src/**)', {}, ['.hidden/a.txt']],
  ['Read(src/**)', { glob: 'src/windows.ts' }, []],
  // The user was asked about this call.
  ['Read(src/**)', { path: 'src', glob: 'win*' }, ['src/windows.ts']],
  ['Read', { glob: 'src/windows.ts' }, ['src/windows.ts']],
])('with the ask rule %s, a search with %o shows %j', async (rule, rest, names) => {
  config = new Config({ sessionId: 'search', targetDir: folder, permissionsAsk: [rule] });
  config.permissionManager = new PermissionManager(config);
  for (const tool of [new RipGrepTool(config), new FallbackGrepTool(config)]) {
    const { text } = await run(tool, { pattern: 'needle( =|$)', ...rest });
    expect(text.match(/^\S+\.\w+$/gm) ?? []).toEqual(names);
  }
});

test.each([
  ['API_TOKEN=', 'keys.env\n1: API_TOKEN=[redacted] # of ann'],
  ['^API_[A-Z]+|^MORE', 'keys.env\n1: API_TOKEN=[redacted] # of ann'],
  ['(?i)\\bApi_token\\b', 'keys.env\n1: API_TOKEN=[redacted] # of ann'],
  // Each tells something of the key, or would if it did not.
  ['=q8w7', undefined],
  ['=[^a-p]', undefined],
  ['TOKEN=(?=q)', undefined],
  ['=\\B|q8w7', undefined],
  ['[A&&x]|q8w7', undefined],
  ['(?m)^ #|q8w7', undefined],
  ['xdgM', undefined],
  // A cut through the line would leave a part of it.
  ['(?<=^.{920}).', undefined],
])('a search for %s finds nothing within a key of the user', async (pattern, expected) => {
  rememberUsedKeys(KEY, `-----BEGIN PRIVATE KEY-----\n${LINES.join('\n')}\n`);
  for (const tool of [new RipGrepTool(config), new FallbackGrepTool(config)]) {
    const { text } = await run(tool, { pattern, glob: '{keys.env,long.json}' });
    if (expected) expect(text).toBe(expected);
    else expect(text).toMatch(/^No matches/);
  }
});

test('a folder that the user has added is searched by its own ignore files', async () => {
  const added = mkdtempSync(path.join(home, 'added-'));
  const contents = { '.tarnignore': 'b.txt', 'a.txt': 'needle', 'b.txt': 'needle' };
  for (const [name, text] of Object.entries(contents)) writeFileSync(path.join(added, name), text);
  config.getWorkspaceContext().addDirectory(added);
  const found = path.join(realpathSync(added), 'a.txt');
  for (const tool of [new RipGrepTool(config), new FallbackGrepTool(config)]) {
    const { text } = await run(tool, { pattern: '^needle$' });
    expect(text).toBe(`${found}\n1: needle`);
  }
  const { text } = await run(new GlobTool(config), { pattern: '[ab].txt' });
  expect(text).toBe(found);
});

test('an ignored folder that is named is searched in other projects, too', async () => {
  const library = path.join(mkdtempSync(path.join(home, 'other-')), 'libraries', 'one');
  const repository = path.dirname(path.dirname(library));
  mkdirSync(path.join(repository, '.git'));
  writeFileSync(path.join(repository, '.gitignore'), 'libraries/\n');
  mkdirSync(library, { recursive: true });
  const file = path.join(library, 'a.ts');
  writeFileSync(file, 'needle');
  for (const tool of [new RipGrepTool(config), new FallbackGrepTool(config)]) {
    const { text } = await run(tool, { pattern: 'needle', path: library });
    expect(text).toBe(`${file}\n1: needle`);
    const all = await run(tool, { pattern: 'needle', path: repository });
    expect(all.text).toContain('No matches');
  }
  expect((await run(new GlobTool(config), { pattern: '*', path: library })).text).toBe(file);
});

test('no answer is longer than what the model may see of it', async () => {
  const file = path.join(home, 'many.txt');
  writeFileSync(file, `needle ${'x'.repeat(400)}\n`.repeat(300));
  const { text } = await run(new RipGrepTool(config), { pattern: 'needle', path: file });
  expect(text.length).toBeLessThan(config.getTruncateToolOutputThreshold() + 100);
  const shown = text.match(/^\d+: needle/gm)?.length ?? 0;
  expect(shown).toBeGreaterThan(30);
  expect(text).toMatch(new RegExp(`\\[${300 - shown} more matches were left out\\]$`));
});

test('who finds nothing hears where else it may lie, but not of hidden files', async () => {
  const ignored = ' Ignored files were not searched (build.log, ignored/); name them in `path`.';
  const grep = await run(new RipGrepTool(config), { pattern: 'in a library' });
  expect(grep.text).toBe(`No matches for pattern "in a library" in the workspace.${ignored}`);
  const glob = new GlobTool(config);
  expect((await run(glob, { pattern: '**/*.log' })).text).toContain(ignored);
  for (const [pattern, hint] of [
    ['*.ts', /"\*\*\/\*\.ts" matches src\S+, src\S+\.$/],
    ['src/page.ts', /"src\/\*\*\/page\.ts" matches src\/\[id\]\/page\.ts\.$/],
    ['lib/windows.ts', /"\*\*\/windows\.ts" matches src\/windows\.ts\.$/],
  ] as const) {
    expect((await run(glob, { pattern })).text).toMatch(hint);
  }
});

test('a text that is no pattern is searched for as it stands', async () => {
  const folder = mkdtempSync(path.join(home, 'text-'));
  writeFileSync(path.join(folder, 'a.js'), 'one\nformat(two)\n');
  for (const tool of [new RipGrepTool(config), new FallbackGrepTool(config)]) {
    const { text, isError } = await run(tool, { pattern: 'format(', path: folder });
    expect(isError).toBe(false);
    expect(text).toMatch(/\n2: format\(two\)\n\n\[.* was searched for as "format\\\(".\]$/);
  }
});

test('a search that fails is never taken for one without matches', async () => {
  for (const tool of [new RipGrepTool(config), new FallbackGrepTool(config)]) {
    const { text, isError } = await run(tool, { pattern: 'a(' });
    expect(text).toContain('do not treat this as no matches');
    expect(text).toMatch(/write "a\\\("\.$/);
    expect(isError).toBe(true);
    await expect(run(tool, { pattern: 'a', path: 'missing' })).rejects.toThrow('does not exist');
    await expect(run(tool, { pattern: 'a', path: 'src/*.ts' })).rejects.toThrow(
      /takes no wildcards\. .* holds: \[id\], minified\.js/,
    );
  }
});

// Root may read everything.
test.skipIf(process.getuid?.() === 0)('one unreadable folder spoils no search', async () => {
  const project = mkdtempSync(path.join(home, 'mixed-'));
  const closed = path.join(project, 'database');
  mkdirSync(closed, { mode: 0o000 });
  const search = new RipGrepTool(config);
  const around = await run(search, { pattern: 'nothing', path: project });
  expect(around).toEqual({ isError: false, text: expect.stringContaining('No matches') });
  expect(around.text).toContain(`[Could not be read: ${closed}]`);
  expect((await run(search, { pattern: 'nothing', path: closed })).isError).toBe(true);
});

test.skipIf(process.platform === 'win32').each(['', 'sub'])(
  'ignore rules without an end stop no search: in "%s"',
  async place => {
    const odd = mkdtempSync(path.join(home, 'odd-'));
    mkdirSync(path.join(odd, 'sub'), { recursive: true });
    writeFileSync(path.join(odd, 'sub', 'a.txt'), 'a needle');
    symlinkSync('/dev/zero', path.join(odd, place, '.gitignore'));
    symlinkSync('/dev/zero', path.join(odd, '.tarnignore'));
    const tool = new RipGrepTool(new Config({ targetDir: odd, sessionId: 'odd' }));
    expect((await run(tool, { pattern: 'needle' })).text).toContain('a needle');
  },
);

test('a pattern that would take for ever ends with the call', async () => {
  writeFileSync(path.join(home, 'long.txt'), `${'a'.repeat(60)}!`);
  const args = { pattern: '^(a+)+$', path: path.join(home, 'long.txt') };
  const signal = AbortSignal.timeout(1_500);
  const search = new FallbackGrepTool(config).build(args).execute(signal);
  await expect(search).rejects.toThrow();
});

test.each([
  [{ pattern: '**/*.ts' }, ['src/[id]/page.ts', 'src/windows.ts']],
  [{ pattern: 'src/[id]/*' }, ['src/[id]/page.ts']],
  [{ pattern: '*.{txt,key,log}' }, []],
  [{ pattern: '**/*.ts', path: 'ignored' }, ['ignored/lib.ts']],
  [{ pattern: 'build.log' }, ['build.log']],
  [{ pattern: 'out*/**' }, []],
  [{ pattern: '{src/*.js,.hidden/*}' }, ['.hidden/a.txt', 'src/minified.js']],
])('glob %o', async (args, names) => {
  const { text } = await run(new GlobTool(config), args);
  const lines = text.startsWith('No files') ? [] : text.split('\n');
  expect(lines.sort()).toEqual(names);
});

test('glob gives what was changed lately first, then the others by path', async () => {
  const place = path.join(folder, 'times');
  mkdirSync(place);
  const now = Date.now() / 1_000;
  const ages = { 'b.c': 90_000, 'a.c': 100_000, 'minute.c': 60, 'second.c': 1 };
  for (const [name, age] of Object.entries(ages)) {
    writeFileSync(path.join(place, name), '');
    utimesSync(path.join(place, name), now - age, now - age);
  }
  const { text } = await run(new GlobTool(config), { pattern: '*', path: 'times' });
  const names = ['second.c', 'minute.c', 'a.c', 'b.c'];
  expect(text.split('\n')).toEqual(names.map(name => path.join('times', name)));
});

test.each([
  [GlobTool, { pattern: '**/*.ts' }, 'allow'],
  [GlobTool, { pattern: '../**' }, 'ask'],
  [GlobTool, { pattern: '/etc/**' }, 'ask'],
  [GlobTool, { pattern: 'src/../../*' }, 'ask'],
  [GlobTool, { pattern: '*', path: '..' }, 'ask'],
  [GlobTool, { pattern: 'out/*' }, 'ask'],
  [RipGrepTool, { pattern: 'x' }, 'allow'],
  // Taken from the session's folder, not from that of the process.
  [RipGrepTool, { pattern: 'x', path: 'src' }, 'allow'],
  [FallbackGrepTool, { pattern: 'x', path: 'out' }, 'ask'],
  [LSTool, { path: 'src' }, 'allow'],
  // What the agent remembers is open to it, the folder with keys and transcripts above it is not.
  [RipGrepTool, { pattern: 'x', path: Storage.getMemoriesDir() }, 'allow'],
  [RipGrepTool, { pattern: 'x', path: Storage.getGlobalTarnDir() }, 'ask'],
  [LSTool, { path: process.cwd() }, 'ask'],
])('%o %o: %s', async (Tool, args, verdict) => {
  expect(await new Tool(config).build(args).getDefaultPermission()).toBe(verdict);
});

test('a folder is listed with its folders first, and at most 100 entries', async () => {
  const many = path.join(folder, 'many');
  for (let count = 0; count < 130; count++)
    mkdirSync(path.join(many, `d${count}`), { recursive: true });
  expect((await run(new LSTool(config), { path: 'src' })).text).toBe(
    '[id]/\nminified.js\nutf16.txt\nwindows.ts',
  );
  const lines = (await run(new LSTool(config), { path: 'many' })).text.split('\n');
  expect(lines).toHaveLength(101);
  expect(lines.at(-1)).toBe('[30 more entries were left out]');
});

test.each([
  ['*.log', 'app.log', true],
  ['*.log', 'app.log.1', false],
  ['file?', 'file1', true],
  ['file?', 'file10', false],
  ['[ab]', '[ab]', true],
  ['[ab]', 'a', false],
  ['*a*b*c', 'xaybacbzc', true],
  [`${'*a'.repeat(40)}*b`, 'a'.repeat(200), false],
])('the pattern %s leaves out %s: %s', (pattern, name, verdict) => {
  expect(new LSToolInvocation(config, { path: '.' }).shouldIgnore(name, [pattern])).toBe(verdict);
});
