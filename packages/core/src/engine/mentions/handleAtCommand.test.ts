/*
 * Runs handleAtCommand and some of its helpers against a real project folder, which is created
 * before each test and removed after it, so that links and renames take effect as they would for a
 * user. Most tests write files, send a prompt through `resolve` and look at the joined text, the
 * notices or the paths that were read. The last tests need no files: they check the text about a
 * tool server and the parsing of session references.
 */
import { renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import type { AtCommandPayload } from '../../sessions/records/recordKinds.ts';
import { type AtCommandResult, handleAtCommand } from './handleAtCommand.ts';
import { buildMcpServerContextText } from './mcpServerContext.ts';
import { parseSessionRef } from './sessionRef.ts';
import { readValidatedTextFileContent } from './validatedRead.ts';

let home: TestHome;
let config: Config;

// The home comes first, because both the environment variable and the config take their paths from
// it.
beforeEach(() => {
  home = createTestHome();
  vi.stubEnv('TARN_HOME', home.tarnHome);
  config = new Config({ sessionId: 's', targetDir: home.project });
  config.factories = {};
});

afterEach(() => {
  vi.unstubAllEnvs();
  home.remove();
});

/**
 * Unless a test hands in a signal of its own, the prompt gets one that nobody aborts.
 */
function resolve(query: string, signal = new AbortController().signal): Promise<AtCommandResult> {
  return handleAtCommand({ query, config, signal });
}

/**
 * A part without text shows up as its MIME type in angle brackets, so a picture leaves a trace in
 * the joined text.
 */
const textOf = ({ processedQuery }: AtCommandResult) =>
  processedQuery.map(part => part.text ?? `<${part.inlineData?.mimeType}>`).join('');

test('what a prompt mentions stands behind its text', async () => {
  home.write('src/my file.ts', 'const my = 1;');
  home.write('src/other.ts', 'const other = 2;');
  const query = 'Compare @src/my\\ file.ts, (@src/other.ts) with @src/ for me@example.com @nobody';
  const result = await resolve(query);
  expect(result.processedQuery[0]).toEqual({ text: query });
  expect(textOf(result)).toMatch(/my = 1;[\s\S]*other = 2;[\s\S]*Showing up to/);
  expect(result.filesRead).toEqual(['src/my file.ts', 'src/other.ts', 'src/']);
  expect(result.toolDisplays.map(({ status }) => status)).toEqual([
    'Success',
    'Success',
    'Success',
  ]);
  expect(textOf(result)).not.toContain('nobody:');
});

// A notice needs a slash and an ending such as `.ts`. The comma behind `src/mian.ts` is cut off
// first and the escaped blank is read back, while `types/node`, `ana`, `a/b/c` and `ui/x` have no
// ending and stay silent.
test('the user learns of a file that is not there, but not of people and packages', async () => {
  const { notices } = await resolve('@src/mian.ts, @my\\ docs/a.md @types/node @ana @a/b/c @ui/x.');
  expect(notices).toEqual([
    'There is no file "src/mian.ts", so the model got nothing of it.',
    'There is no file "my docs/a.md", so the model got nothing of it.',
  ]);
});

// The rule names just `secret.txt`, so the link is refused for what it points to and not for its
// own name.
test('a rule that forbids to read counts for mentions, too, and is named', async () => {
  home.write('secret.txt', 'SECRET');
  symlinkSync('secret.txt', path.join(home.project, 'link.txt'));
  config.permissionsDeny = ['Read(secret.txt)'];
  config.permissionManager = new PermissionManager(config);
  const text = textOf(await resolve('@secret.txt @link.txt'));
  expect(text).not.toContain('SECRET');
  expect(text).toContain('The rule "Read(secret.txt)" forbids to read it.');
});

// Four ways lead out of the folder: a relative path, an absolute one, a link to the file and a
// link to its folder. The fifth mention lies inside but is ignored. Each has to give one error,
// and none may count as read.
test('nothing from outside of the workspace is read, whichever way leads there', async () => {
  home.write('../secret.txt', 'SECRET');
  home.write('hidden.key', 'SECRET');
  home.write('.tarnignore', '*.key');
  const secret = path.resolve(home.project, '../secret.txt');
  symlinkSync(secret, path.join(home.project, 'link.txt'));
  symlinkSync(path.dirname(secret), path.join(home.project, 'folder'));
  const mentions = ['../secret.txt', secret, 'link.txt', 'folder/secret.txt', 'hidden.key'];
  const result = await resolve(mentions.map(mention => `@${mention}`).join(' '));
  expect(textOf(result)).not.toContain('SECRET');
  expect(textOf(result).match(/Error reading/g)).toHaveLength(mentions.length);
  expect(result.filesRead).toEqual([]);
});

test('a file that was replaced after the check is not read', async () => {
  home.write('a.txt', 'fine');
  home.write('b.txt', 'SECRET');
  const file = path.join(home.project, 'a.txt');
  const identity = await lstat(file, { bigint: true });
  // This read succeeds, which shows that the identity fits and that the `undefined` below comes
  // from the swap.
  expect((await readValidatedTextFileContent(config, file, identity))?.llmContent).toBe('fine');
  renameSync(path.join(home.project, 'b.txt'), file);
  expect(await readValidatedTextFileContent(config, file, identity)).toBeUndefined();
});

test('what does not fit is named instead', async () => {
  // Each file has 2,000 lines of 91 characters, thus 182,000, so the three can't go in together.
  for (const name of ['a', 'b', 'c']) home.write(name, `${name.repeat(90)}\n`.repeat(2_000));
  const result = await resolve('@a @b @c');
  expect(textOf(result).length).toBeLessThan(200_500);
  expect(textOf(result)).toMatch(/\[c \([\d.]+ KB\) is left out/);
});

test('the read is recorded for the transcript and for later edits', async () => {
  home.write('a.txt', 'text');
  const records: AtCommandPayload[] = [];
  const recorder = { recordAtCommand: (payload: AtCommandPayload) => records.push(payload) };
  vi.spyOn(config, 'getChatRecordingService').mockReturnValue(recorder as never);
  const { record } = await resolve('see @a.txt');
  // Resolving alone must write nothing to the transcript: the entry appears with the call of
  // `record`.
  expect(records).toEqual([]);
  record();
  expect(records).toEqual([{ filesRead: ['a.txt'], status: 'success', userText: 'see @a.txt' }]);
  const status = await lstat(path.join(home.project, 'a.txt'), { bigint: true });
  expect(config.getFileReadCache().check(status)).toMatchObject({
    state: 'fresh',
    entry: { wasReadWhole: true },
  });
});

test('an abort keeps the prompt from being sent', async () => {
  // The file exists, so the rejection can't come from a mention that finds nothing.
  writeFileSync(path.join(home.project, 'a.txt'), 'text');
  await expect(resolve('@a.txt', AbortSignal.abort())).rejects.toThrow('aborted');
});

test('a tool server is described by what it offers', () => {
  // Just the length of each list counts, so empty objects will do as entries.
  const registries = (resources: object[], prompts: object[]) => ({
    getResourceRegistry: () => ({ getResourcesByServer: () => resources }),
    getPromptRegistry: () => ({ getPromptsByServer: () => prompts }),
  });
  // Drops the first two lines, the heading and the advice, which are the same for every server.
  const build = (resources: object[], prompts: object[]) =>
    buildMcpServerContextText(registries(resources, prompts) as never, 'docs')
      .split('\n')
      .slice(2);
  expect(build([], [])).toEqual(['--- End MCP Server: docs ---']);
  expect(build([{}, {}], [{}])).toEqual([
    'Available capabilities from this MCP server:',
    '- Resources: 2',
    '- Prompts: 1',
    '--- End MCP Server: docs ---',
  ]);
});

// The prefix must stand at the very start and have something behind it. A UUID is read as an id,
// other text as a title with the blanks around it removed.
test.each([
  ['session:', undefined],
  ['session: my work', { title: 'my work' }],
  ['src/session:a', undefined],
  ['session:123e4567-e89b-42d3-a456-426614174000', { id: '123e4567-e89b-42d3-a456-426614174000' }],
])('the session reference %j', (text, ref) => {
  expect(parseSessionRef(text)).toEqual(ref);
});
