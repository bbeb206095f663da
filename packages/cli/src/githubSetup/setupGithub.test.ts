import { lstatSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, onTestFinished, test } from 'vitest';
import { updateGitignore } from './gitignoreEntries.ts';
import {
  GITHUB_WORKFLOW_PATHS,
  getOpenUrlsCommands,
  MAX_WORKFLOW_DOWNLOAD_BYTES,
  parseGitHubRepoInfo,
  readResponseTextWithLimit,
  setupGithub,
} from './setupGithub.ts';

useTestHome();

test('workflows are put into the repository, and what stands there is kept', async () => {
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    if (path.endsWith('/releases/latest')) response.end('{"tag_name":"v1.2"}');
    else if (path.includes('pr-review')) response.writeHead(404).end();
    else response.end(`name: ${path.replace(/^.*\//, '')}\n`);
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  process.env['TARN_GITHUB_API_URL'] = `http://127.0.0.1:${port}`;

  const home = createTestHome();
  onTestFinished(home.remove);
  home.git('remote', 'add', 'origin', 'git@github.com:acme/tool.git');
  home.write('.github/workflows/tarn-dispatch.yml', 'mine');
  home.write('.gitignore', '.tarn/worktrees/ # ours');
  const result = await setupGithub({ directory: home.project });
  expect(result).toMatchObject({
    releaseTag: 'v1.2',
    secretsUrl: 'https://github.com/acme/tool/settings/secrets/actions',
    gitignore: { status: 'updated', added: ['gha-creds-*.json'] },
    warnings: [expect.stringContaining('tarn-dispatch.yml is there already')],
  });
  expect(result.workflows.map(({ error }) => error)).toEqual([
    undefined,
    'Invalid response code: 404 - Not Found',
    undefined,
  ]);
  expect(result.workflows).toHaveLength(GITHUB_WORKFLOW_PATHS.length);
  expect(home.read('.github/workflows/tarn-issue-triage.yml')).toBe(
    'name: tarn-issue-triage.yml?ref=v1.2\n',
  );
  expect(home.read('.github/workflows/tarn-dispatch.yml')).toBe('mine');

  home.write('../private', 'a key');
  rmSync(join(home.project, '.gitignore'));
  symlinkSync('../private', join(home.project, '.gitignore'));
  expect(await updateGitignore(home.project)).toMatchObject({ status: 'failed' });
  expect(lstatSync(join(home.project, '.gitignore')).isSymbolicLink()).toBe(true);
  expect(getOpenUrlsCommands(result, 'linux')[1]).toBe(`xdg-open '${result.secretsUrl}'`);
  await expect(setupGithub({ directory: home.home })).rejects.toMatchObject({ status: 400 });
});

test.each([
  'git@github.com:acme/tool.git',
  'https://github.com/acme/tool',
  'https://github.com/acme/tool.git',
  'ssh://git@github.com/acme/tool.git',
  'acme/tool',
])('the repository of %s', remote => {
  expect(parseGitHubRepoInfo(remote)).toEqual({ owner: 'acme', repo: 'tool' });
});

test.each(['git@host.example:a/b.git', 'https://u:SECRET@host.example/a/b', 'a/b/c', ''])(
  'no repository in %s, and no password in the message',
  remote => {
    expect(() => parseGitHubRepoInfo(remote)).toThrow(/^(?!.*SECRET).*could not be extracted/);
  },
);

test('a download that grows too long is broken off', async () => {
  let isCancelled = false;
  const body = new ReadableStream({
    pull: controller => controller.enqueue(new Uint8Array(MAX_WORKFLOW_DOWNLOAD_BYTES / 2 + 1)),
    cancel: () => {
      isCancelled = true;
    },
  });
  await expect(readResponseTextWithLimit(new Response(body), 'x.yml')).rejects.toThrow(
    'x.yml exceeds download limit',
  );
  expect(isCancelled).toBe(true);
});
