/*
 * Checks how rules are compared with calls, from single patterns for commands, paths, domains and
 * MCP tools up to `matchesRule`, which joins them with parsed rules. The path cases work on real
 * files and links that are built anew for each test, because their result depends on where a link
 * leads. Many rows come in pairs that differ in one detail, so that a pattern is shown to cover
 * what it should and to stop right beside it.
 */
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { getMcpToolName } from '../mcp/tools/mcpToolNames.ts';
import { matchesCommandPattern } from './commandPatterns.ts';
import { matchesPathPattern, mayExpandIntoPattern, type PathMatchMode } from './pathPatterns.ts';
import { matchesDomainPattern, matchesMcpPattern, matchesRule } from './ruleMatchers.ts';
import { parseRule } from './ruleParser.ts';

// A space before the final `*` ends the word: `git *` covers a bare `git` but not `gitk`, which
// `git*` does cover. A final `:*` ends the word too, yet `npm run d:*` also reaches `d:prod`.
// Assignments in front, quotes and a trailing comment don't hide a command.
test.each([
  ['make test', 'make test', true],
  ['make test', 'make test VERBOSE=1', true],
  ['make test', 'FOO=1 make test', true],
  ['make test', 'make tests', false],
  ['git *', 'git', true],
  ['git *', 'git log -1', true],
  ['git *', 'gitk', false],
  ['git*', 'gitk', true],
  ['git:*', 'git log', true],
  ['git:*', 'gitk', false],
  ['git push:*', 'git push -f', true],
  ['git push:*', 'git pushx', false],
  ['npm run d:*', 'npm run d:prod', true],
  ['npm run build:prod', 'npm run build:prod', true],
  ['pkg:tool *', 'pkg:tool x', true],
  ['git commit *', "git commit -m 'one\ntwo'", true],
  ['rm *', "'r'm x # comment", true],
  ['*', 'anything at all', true],
])('%s covers %s: %s', (pattern, command, isCovered) => {
  expect(matchesCommandPattern(pattern, command)).toBe(isCovered);
});

describe('paths', () => {
  let folder: string;
  let project: string;

  beforeEach(() => {
    // The system's temporary folder may itself lie behind a link. Without its real path, resolved
    // and written paths would differ even where the test has made no link.
    folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'rules-')));
    // The brackets would mean something in a pattern, so this name shows that the project's own
    // path is taken literally.
    project = join(folder, 'app (1)');
    for (const name of ['secrets', 'src', 'app/(auth)']) {
      mkdirSync(join(project, name), { recursive: true });
    }
    mkdirSync(join(folder, 'data/docs'), { recursive: true });
    writeFileSync(join(project, 'secrets/k'), 'k');
    // A hard link: two equal names for one file, with no target that could be resolved.
    linkSync(join(project, 'secrets/k'), join(project, 'src/secondName'));
    // The links lead in different directions: `docs` and `src/out` out of the project, `way-in`
    // from outside into `secrets`.
    symlinkSync(join(folder, 'data/docs'), join(project, 'docs'));
    symlinkSync('/etc', join(project, 'src/out'));
    symlinkSync(join(project, 'secrets'), join(folder, 'way-in'));
  });

  // Removes the links themselves and not what they lead to, so `/etc` stays as it is.
  afterEach(() => rmSync(folder, { recursive: true }));

  test.each<[string, string, PathMatchMode, boolean]>([
    ['./secrets/**', 'secrets/k', 'canonical', true],
    ['./secrets/**', 'secrets', 'canonical', true],
    ['./secrets/', 'secrets/k', 'canonical', true],
    ['secrets/', 'secrets', 'canonical', true],
    ['./secrets/**', 'secrets/../src/x', 'canonical', false],
    ['./secrets/**', '../way-in/k', 'lexical', false],
    ['./secrets/**', '../way-in/k', 'canonical', true],
    ['./secrets/**', '../way-in/new/file', 'canonical', true],
    ['secrets/k', 'src/secondName', 'canonical', true],
    ['secrets/k', 'src/secondName', 'canonical-only', false],
    ['/app/(auth)/**', 'app/(auth)/page.ts', 'canonical-only', true],
    ['/app/@(x|(auth))/*', 'app/(auth)/page.ts', 'lexical', true],
    ['/app/+(x|y)/*', 'app/xy/page.ts', 'lexical', true],
    ['/src/**', 'src/a/.hidden', 'canonical-only', true],
    // A link must not widen what was allowed…
    ['/src/**', 'src/out/x', 'canonical-only', false],
    ['/src/**', 'src/out/x', 'canonical', true],
    // …unless the rule itself names it.
    ['/docs/**', 'docs/a.md', 'canonical-only', true],
    ['/docs/**', '../data/docs/a.md', 'canonical', true],
    ['/docs/**', '../data/docs/a.md', 'lexical', false],
    ['//etc/**', '/etc/hosts', 'canonical', true],
    ['/etc/**', '/etc/hosts', 'canonical', false],
    ['/etc/**', 'etc/hosts', 'canonical', true],
    ['../data/**', '../data/x', 'canonical', true],
    // A worktree has copies of the same files.
    ['./secrets/**', '.tarn/worktrees/agent-1/secrets/k', 'canonical', true],
    ['/secrets/**', '.tarn/tmp/review-pr-7/secrets/k', 'canonical', true],
    ['./secrets/**', '.tarn/worktrees/agent-1/src/k', 'canonical', false],
    ['./secrets/**', '.tarn/worktrees/agent-1/secrets/k', 'canonical-only', false],
  ])('%s covers %s (%s): %s', (pattern, path, mode, isCovered) => {
    // Put together by hand, since `join` would already shorten `secrets/../src/x` to `src/x` and
    // the matcher would never see the detour.
    const file = path.startsWith('/') ? path : `${project}/${path}`;
    expect(matchesPathPattern(pattern, file, project, project, mode)).toBe(isCovered);
  });

  test.each([
    ['s*/k', './secrets/**', true],
    ['*/k', './secrets/k', true],
    ['secret?/*', './secrets/k', true],
    ['src/../s*/k', './secrets/**', true],
    ['src/*/../../secrets/k', './secrets/**', true],
    ['../way-in/*', './secrets/**', true],
    ['../way-in/*', './src/**', false],
    ['.tarn/worktrees/*/secrets/*', './secrets/k', true],
    ['.tarn/worktrees/*/src/*', './secrets/k', false],
    ['*', './.env', false],
    ['*.md', './secrets/**', false],
    ['src/*.ts', './secrets/**', false],
    ['*', './*.pem', true],
    ['a*', './b*', false],
  ])('the word %s may mean a file of %s: %s', (word, pattern, may) => {
    expect(mayExpandIntoPattern(`${project}/${word}`, pattern, project, project)).toBe(may);
  });

  test('a link that leads in circles allows nothing', () => {
    symlinkSync('b', join(project, 'src/a'));
    symlinkSync('a', join(project, 'src/b'));
    const check = (mode: PathMatchMode) =>
      matchesPathPattern('/src/**', `${project}/src/a`, project, project, mode);
    // Such a link has no real place, so the strict mode finds nothing to compare. `canonical`
    // still matches by the written path.
    expect([check('canonical-only'), check('canonical')]).toEqual([false, true]);
  });
});

test.each([
  ['evil.example', 'evil.example.', true],
  ['domain:Evil.Example.', 'www.evil.example', true],
  ['evil.example', 'notevil.example', false],
  ['localhost', '0.0.0.0', true],
  ['127.0.0.1', '[::ffff:7f00:1]', true],
  ['localhost', 'localhost.evil.example', false],
  ['', '', false],
])('domain %j covers %j: %s', (pattern, domain, isCovered) => {
  expect(matchesDomainPattern(pattern, domain)).toBe(isCovered);
});

// `mcp__files__*` asks for names that begin with `mcp__files__`, which `mcp__files2__x` does not;
// without the underscores, `mcp__files*` takes both servers. A dot can't stay in a tool's name, so
// `getMcpToolName` supplies the altered form that the pattern has to meet.
test.each([
  ['mcp__files', 'mcp__files__read_page', true],
  ['mcp__files', 'mcp__filer__read_page', false],
  ['mcp__files*', 'mcp__files2__x', true],
  ['mcp__files__*', 'mcp__files2__x', false],
  // Another server has that name.
  ['mcp__my.files__read', 'mcp__my_files__read', false],
  ['mcp__my.files__read', getMcpToolName('my.files', 'read'), true],
  ['mcp__my.files__*', getMcpToolName('my.files', 'read'), true],
  ['mcp__my.files', getMcpToolName('my.files', 'read.all'), true],
  ['mcp__my_files', getMcpToolName('my.files', 'read'), false],
  ['mcp__my', getMcpToolName('my__files', 'read'), false],
])('%s covers the tool %s: %s', (pattern, toolName, isCovered) => {
  expect(matchesMcpPattern(pattern, toolName)).toBe(isCovered);
});

// `Read` speaks for a group of tools, `Write` only for itself. Parameters are compared as text
// without regard to case, so the number 5 fits `5`, but a boolean fits nothing here. `constructor`
// is merely inherited by `{}` and doesn't count as given.
test.each([
  ['Read', 'grep_search', {}, true],
  ['Write', 'edit', {}, false],
  ['Bash', 'monitor', {}, true],
  ['mcp__db__query(table=user*, limit=5)', 'mcp__db__query', { table: 'Users', limit: 5 }, true],
  ['mcp__db__query(force=true)', 'mcp__db__query', { force: true }, false],
  ['mcp__db__query(constructor=*)', 'mcp__db__query', {}, false],
  ['Skill(review*)', 'skill', {}, true],
  ['Read(./a', 'read_file', {}, false],
  ['Read(a) (b)', 'read_file', {}, false],
])('%s covers %s with %j: %s', (rule, toolName, toolParams, isCovered) => {
  // The specifier is the same in each row, but only the `Skill` rule gets as far as reading it.
  const context = { toolName, toolParams, specifier: 'review-pr' };
  expect(matchesRule(parseRule(rule), context)).toBe(isCovered);
});
