import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import {
  createFakePrograms,
  type FakeBehaviour,
} from '@tarn-code/testkit/programs/createFakePrograms';
import {
  fakeDovx,
  fakeGh,
  GH_LOGGED_OUT,
  GH_UNPROCESSABLE,
} from '@tarn-code/testkit/programs/fakeGh';
import { expect, onTestFinished, test, vi } from 'vitest';
import { dovaWhoamiAccount, parseDovaMrView, resolveDovaWorkspaceRepo } from './dova.ts';
import { assertDovxVersion, checkDovxAvailable, runDovxJson } from './dovxRunner.ts';
import {
  aggregateChecks,
  createGitHubPullRequest,
  fetchCurrentBranchPullRequest,
  fetchGitHubPullRequests,
  getGitRepoName,
  ghErrorMessage,
} from './github.ts';
import {
  canonicalSessionPrUrl,
  pullRequestKey,
  resolveSessionPrRefreshIntervalMs,
  type SessionPr,
} from './pullRequestKeys.ts';
import { normalizeRemoteToWebUrl, parseRemoteUrl, repoKeyFromWebUrl } from './remoteUrls.ts';
import { refreshSessionPullRequests } from './sessionPullRequestRefresh.ts';
import {
  capSessionPrListByAuthority,
  mergeSessionPrLists,
  moveSessionPrSidecar,
  readSessionPrs,
  updateSessionPrStates,
  upsertSessionPr,
} from './sessionPullRequests.ts';

useTestHome();
const REPOSITORY = 'https://github.com/team/app';

function createRepository(): TestHome {
  const home = createTestHome();
  onTestFinished(home.remove);
  return home;
}

function useProgram(name: string, behaviour: FakeBehaviour) {
  const programs = createFakePrograms();
  onTestFinished(programs.remove);
  programs.add(name, behaviour);
  vi.stubEnv('PATH', programs.path);
  onTestFinished(() => void vi.unstubAllEnvs());
  return programs;
}

test.each([
  ['git@host.example:team/app.git', 'https://host.example/team/app'],
  ['ssh://git@host.example:2222/team/app.git', 'https://host.example/team/app'],
  ['ssh://git@ssh.github.com:443/team/app.git', 'https://github.com/team/app'],
  ['https://user:secret@host.example:8443/team/app.git/', 'https://host.example:8443/team/app'],
  ['C:/code/repo', undefined],
  ['file:///srv/repo', undefined],
  ['/srv/repo', undefined],
  ['git://host/team/app', undefined],
])('the page of %s is %s', (remote, page) => {
  expect(normalizeRemoteToWebUrl(remote)).toBe(page);
});

test('repositories and pull requests are known by one form of their address', () => {
  expect(repoKeyFromWebUrl('https://www.host.example/Team/App/pulls')).toBe(
    'host.example/team/app',
  );
  expect(pullRequestKey('https://www.host.example/Team/App/pull/12.diff')).toEqual({
    repo: 'host.example/team/app',
    number: 12,
  });
  expect(pullRequestKey('https://host.example/a/b/pull/12x')).toBeUndefined();
  expect(canonicalSessionPrUrl('https://WWW.host.example/Team/App/pull/12/files?x#y')).toBe(
    canonicalSessionPrUrl('http://host.example/team/app/pull/12'),
  );
});

test.each([
  ['git@H.example:group/sub/Project.git', ['h.example', 'sub', 'group/sub/project']],
  ['https://u:p@H.EXAMPLE:8443/group/project', ['h.example', 'group', 'group/project']],
  ['C:\\work\\repo', undefined],
  ['project', undefined],
  ['host:project', undefined],
  ['host:/project', undefined],
])('the remote %s', (url, parts) => {
  const remote = parseRemoteUrl(url);
  expect(remote ? [remote.host, remote.owner, remote.groupPath] : undefined).toEqual(parts);
});

const run = (conclusion?: string) => ({ __typename: 'CheckRun', conclusion });
const status = (state?: string) => ({ __typename: 'StatusContext', state });
test.each([
  [[], 'none'],
  [[run('SUCCESS'), run()], 'pending'],
  [[run('SUCCESS'), run(), run('timed_out')], 'failing'],
  [[status('SUCCESS'), run('SKIPPED')], 'passing'],
  [[status('ERROR')], 'failing'],
])('the checks %j are %s', (rollup, state) => {
  expect(aggregateChecks(rollup)).toBe(state);
});

test('pull requests of the repository, and what goes wrong with the tool', async () => {
  const home = createRepository();
  const programs = useProgram(
    'gh',
    fakeGh(REPOSITORY, [
      { number: 1, url: `${REPOSITORY}/pull/1`, state: 'OPEN', isDraft: true, updatedAt: 'x' },
      { number: 2, url: `${REPOSITORY}/pull/2`, state: 'MERGED', isDraft: true },
    ]),
  );
  const list = await fetchGitHubPullRequests(home.project, undefined, { limit: 5_000 });
  expect(list).toMatchObject({
    pullRequests: [
      { number: 1, state: 'draft', updatedAt: 0, author: '', checks: 'none' },
      { number: 2, state: 'merged' },
    ],
  });
  expect(programs.calls('gh')[0]?.arguments.join(' ')).toContain('--state open --limit 1000');
  expect(await createGitHubPullRequest(home.project, { title: '-t' })).toEqual({
    kind: 'ok',
    url: `${REPOSITORY}/pull/3`,
    number: 3,
  });
  expect(await fetchCurrentBranchPullRequest(home.project)).toEqual({ status: 'none' });

  programs.add('gh', GH_LOGGED_OUT);
  expect(await fetchGitHubPullRequests(home.project)).toMatchObject({
    message: 'To get started with GitHub CLI, please run: gh auth login',
  });
  expect(await fetchCurrentBranchPullRequest(home.project)).toEqual({ status: 'error' });
  programs.add('gh', GH_UNPROCESSABLE);
  expect(await createGitHubPullRequest(home.project, { title: 't' })).toMatchObject({
    kind: 'failed',
    message: expect.stringContaining('422'),
  });
  expect(ghErrorMessage({ killed: true }, 'gh pr create', 60_000)).toBe(
    'gh pr create timed out after 60s',
  );
  vi.stubEnv('PATH', home.home);
  expect(await fetchGitHubPullRequests(home.project)).toEqual({ kind: 'cli_unavailable' });
  expect(await fetchGitHubPullRequests(home.home)).toEqual({ kind: 'not_a_repo' });
});

test('a repository is called by its remote, or else by its folder', async () => {
  const home = createRepository();
  expect(await getGitRepoName(home.project)).toBe('project');
  home.git('remote', 'add', 'origin', 'git@github.com:team/app.git');
  expect(await getGitRepoName(home.project)).toBe('app');
});

// The file of a session

const pr = (number: number, rest: Partial<SessionPr> = {}): SessionPr => ({
  number,
  url: `${REPOSITORY}/pull/${number}`,
  createdAt: `2026-01-${10 + number}`,
  ...rest,
});

test('many write at once, and nothing is lost', async () => {
  const home = createRepository();
  const file = join(home.home, 'chats/s.pr.json');
  const linked = join(home.home, 'linked');
  mkdirSync(join(home.home, 'chats'));
  symlinkSync(join(home.home, 'chats'), linked);
  await Promise.all(
    Array.from({ length: 12 }, (_, index) =>
      upsertSessionPr(index % 2 ? file : join(linked, 's.pr.json'), {
        number: (index % 6) + 1,
        url: `${REPOSITORY}/pull/${(index % 6) + 1}`,
        source: 'review',
      }),
    ),
  );
  const numbers = ((await readSessionPrs(file)) ?? []).map(({ number }) => number);
  expect(numbers.sort()).toEqual([1, 2, 3, 4, 5, 6]);

  await moveSessionPrSidecar(file, join(linked, 's.pr.json'));
  expect(await readSessionPrs(file)).toHaveLength(6);
  const other = join(home.home, 'other/s.pr.json');
  await upsertSessionPr(other, { number: 9, url: `${REPOSITORY}/pull/9` });
  await moveSessionPrSidecar(file, other);
  expect([await readSessionPrs(file), (await readSessionPrs(other))?.length]).toEqual([null, 7]);
});

test('an entry keeps its better reason and its issues, unless it is another repository', async () => {
  const file = join(createRepository().home, 's.pr.json');
  const issues = [{ number: 5, url: `${REPOSITORY}/issues/5`, state: 'open' as const }];
  await upsertSessionPr(file, { number: 1, url: `${REPOSITORY}/pull/1`, source: 'create' });
  const states = new Map([[1, { url: `${REPOSITORY}/pull/1/files`, issues }]]);
  expect(await updateSessionPrStates(file, states)).toBe(1);
  expect(await updateSessionPrStates(file, states)).toBe(0);
  const foreign = new Map([[1, { url: 'https://x.example/a/b/pull/1', state: 'closed' as const }]]);
  expect(await updateSessionPrStates(file, foreign)).toBe(0);
  const again = { number: 1, url: `${REPOSITORY}/pull/1`, source: 'review' as const };
  expect(await upsertSessionPr(file, again)).toMatchObject([{ source: 'create', issues }]);
  const elsewhere = { ...again, url: 'https://x.example/a/b/pull/1' };
  expect((await upsertSessionPr(file, elsewhere))[0]).not.toHaveProperty('issues');
  expect(await upsertSessionPr(file, { number: 2, url: 'javascript:x' })).toHaveLength(1);
});

test('the least important entries go first', () => {
  const full = Array.from({ length: 20 }, (_, index) => pr(index + 1, { source: 'create' }));
  const newcomer = pr(99, { source: 'review' });
  expect(capSessionPrListByAuthority([...full, newcomer])).toEqual(full);
  const mixed = [pr(50), pr(51), ...full.slice(1)];
  expect(capSessionPrListByAuthority(mixed)[0]?.number).toBe(51);
  const older = pr(1, { source: 'create', createdAt: '2026-01-01' });
  const newer = pr(1, { source: 'review', createdAt: '2026-01-02', state: 'merged' });
  expect(mergeSessionPrLists([newer], [older])).toEqual([{ ...newer, source: 'create' }]);
});

test('one pass brings the states of all sessions up to date', async () => {
  const home = createRepository();
  const url = `${REPOSITORY}/pull/1`;
  const closes = [{ number: 5, url: `${REPOSITORY}/issues/5`, state: 'CLOSED' }];
  const programs = useProgram(
    'gh',
    fakeGh(REPOSITORY, [{ number: 1, url, state: 'MERGED', closes }]),
  );
  const getPrSessionPath = (sessionId: string) => join(home.home, `${sessionId}.pr.json`);
  for (const id of ['a', 'b']) await upsertSessionPr(getPrSessionPath(id), { number: 1, url });
  const store = {
    listSessionIdsWithPrSidecar: () => ['a', 'b'],
    sessionPrSidecarBelongsToCurrentProject: async () => true,
    getPrSessionPath,
  };
  expect(await refreshSessionPullRequests(store, home.project)).toEqual(['a', 'b']);
  expect(await readSessionPrs(getPrSessionPath('b'))).toMatchObject([
    { state: 'merged', issues: [{ number: 5, state: 'completed' }] },
  ]);
  expect(programs.calls('gh').filter(call => call.arguments[0] === 'api')).toHaveLength(1);
});

test.each([
  [undefined, 600_000],
  ['x', 600_000],
  ['-1', 600_000],
  ['0.5', 600_000],
  ['40000', 600_000],
  ['0', undefined],
  ['3', 180_000],
])('TARN_SESSION_PR_REFRESH_MINUTES=%s', (value, interval) => {
  const env = value === undefined ? {} : { TARN_SESSION_PR_REFRESH_MINUTES: value };
  expect(resolveSessionPrRefreshIntervalMs(env)).toBe(interval);
});

// The other platform

test('the tool of Dova is tried again when its server was away', async () => {
  const programs = useProgram('dovx', fakeDovx({ account: 'someone' }));
  expect(dovaWhoamiAccount()).toBe('someone');
  expect(programs.calls('dovx')).toHaveLength(2);
  await checkDovxAvailable();
  await checkDovxAvailable();
  expect(programs.calls('dovx')).toHaveLength(3);
  programs.add('dovx', { stdout: '{"error":"x"}', exitCode: 1 });
  await expect(runDovxJson(['repo'])).rejects.toThrow('dovx command failed');
  programs.add('dovx', { stdout: 'no json' });
  await expect(runDovxJson(['repo'])).rejects.toThrow('dovx returned non-JSON output');
  expect(() => assertDovxVersion('dovx 0.9.9\n')).toThrow('1.0.0+ is required (found dovx 0.9.9)');
  assertDovxVersion('nightly');
});

test('merge requests', async () => {
  const view = (detailUrl: string) => ({ mergeRequest: { detailUrl, state: 'merged' } });
  expect(parseDovaMrView(view('https://d/1'), 1)).toMatchObject({ number: 1, state: 'merged' });
  for (const [url, message] of [
    ['/1', 'no detailUrl'],
    ['https://d/\u200b', 'malformed'],
    [`https://d/${'x'.repeat(3_000)}`, 'oversized'],
  ] as const) {
    expect(() => parseDovaMrView(view(url), 1)).toThrow(message);
  }
  const home = createRepository();
  home.git('remote', 'add', 'origin', 'git@dova.invalid:g/s/p.git');
  expect(await resolveDovaWorkspaceRepo(home.project)).toMatchObject({ repoPath: 'g/s/p' });
  const env = { ...process.env, TARN_DOVA_HOSTS: 'elsewhere.example' };
  expect(await resolveDovaWorkspaceRepo(home.project, env)).toBeUndefined();

  const url = 'https://dova.invalid/g/s/p/merge_requests/4';
  const programs = useProgram('dovx', { stdout: JSON.stringify(view(url)) });
  const getPrSessionPath = (sessionId: string) => join(home.home, `${sessionId}.pr.json`);
  await upsertSessionPr(getPrSessionPath('a'), { number: 4, url, state: 'open' });
  const store = {
    listSessionIdsWithPrSidecar: () => ['a'],
    sessionPrSidecarBelongsToCurrentProject: async () => true,
    getPrSessionPath,
  };
  expect(await refreshSessionPullRequests(store, home.project)).toEqual(['a']);
  expect(await readSessionPrs(getPrSessionPath('a'))).toMatchObject([{ state: 'merged' }]);
  // What was merged is not asked about again.
  const { length } = programs.calls('dovx');
  expect(await refreshSessionPullRequests(store, home.project)).toEqual([]);
  expect(programs.calls('dovx')).toHaveLength(length);
});
