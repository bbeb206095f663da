/** A user looks through a project from elsewhere, changes files and commits, while an agent does the same. */

import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { beforeAll, expect, test } from 'vitest';
import { readEvents, startDaemon, type TestDaemon } from './support/daemon.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Works on a project through a daemon's file and git routes, and lets an agent's tools change the
// same files. One home serves the whole run, so the order of the tests matters: several put back
// what they changed, commits pile up, and the last test expects the a.txt that the one about
// sending and fetching leaves behind. That last test also puts a daemon without trust in the place
// of the first, so tests that write can't follow it. Answers are judged by status or error code,
// and mostly compared with the disk or with git itself.
useModelAndHome({ shared: true });

/**
 * Besides opening the routes, it is what the hook test searches for in the hook's environment.
 */
const TOKEN = 'only-for-clients';
const AUTH = { Authorization: `Bearer ${TOKEN}` };
/**
 * The helpers look this up at the time of the call, so they follow when the last test assigns
 * another daemon.
 */
let daemon: TestDaemon;

beforeAll(async () => {
  home.write('a.txt', 'one\ntwo\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'First');
  daemon = await startDaemon([], { TARN_SERVER_TOKEN: TOKEN });
});

const ask = (method: string, path: string, body?: object) => daemon.call(method, path, body, AUTH);
/**
 * Hands out the body alone. Where reading is refused, content is undefined, which the test with
 * the swapped folder relies on.
 */
const read = async (path: string) =>
  (await ask('GET', `/file?path=${encodeURIComponent(path)}`)).body;
const edit = (path: string, oldText: string, newText: string) =>
  ask('POST', '/file/edit', { path, oldText, newText });
/**
 * Sends raw bytes with fetch, as ask is for JSON bodies. The result is a plain Response, whose
 * body still has to be read.
 */
const upload = (path: string, body: Uint8Array<ArrayBuffer>) =>
  fetch(`${daemon.url}/file/upload?path=${encodeURIComponent(path)}`, {
    method: 'POST',
    headers: { ...AUTH, 'Content-Type': 'application/octet-stream' },
    body,
  });
const inProject = (...names: string[]) => join(home.project, ...names);

/**
 * Opens a session of its own and returns a function that sends a prompt and resolves when the turn
 * is over. The session runs in yolo mode, since nobody here answers questions.
 */
async function openSession() {
  const { body } = await ask('POST', '/session', { approvalMode: 'yolo', sessionScope: 'thread' });
  const path = `/session/${body.sessionId}`;
  return async (words: string) => {
    const prompt = [{ type: 'text', text: words }];
    const { body: admitted } = await ask('POST', `${path}/prompt`, { prompt });
    // Events are read from the point where the prompt was admitted: a quick end of the turn isn't
    // missed, and the end of an earlier turn isn't taken for this one.
    const from = { ...AUTH, 'Last-Event-ID': `${admitted.lastEventId}` };
    // A failed turn ends the wait as well, so callers have to check the outcome on disk.
    await readEvents(daemon, body.sessionId, from, ({ type }) => /^turn_(?:comp|err)/.test(type));
  };
}

test('whoever replaces a file has to know its newest text', async () => {
  const { hash } = await read('a.txt');
  // The file changes behind the client's back, which makes the hash it has just read stale.
  home.write('a.txt', 'one\nthree\n');
  const replace = (expectedHash: string) =>
    ask('POST', '/file/write', { path: 'a.txt', content: 'x', mode: 'replace', expectedHash });
  expect(await replace(hash)).toMatchObject({ status: 409, body: { errorKind: 'hash_mismatch' } });
  expect(home.read('a.txt')).toBe('one\nthree\n');
  const { hash: newest } = await read('a.txt');
  expect((await replace(newest)).status).toBe(200);
  expect(home.read('a.txt')).toBe('x');
  const created = { path: 'a.txt', content: 'y', mode: 'create' };
  expect((await ask('POST', '/file/write', created)).body.errorKind).toBe('file_already_exists');
  home.git('checkout', '--', 'a.txt');
});

test('one word changes, and nothing else of the file: for a client and for the agent', async () => {
  // UTF-16 with a byte order mark, CRLF line ends and a letter outside ASCII: an edit that decoded
  // or wrote the file as UTF-8, or evened out its line ends, would change more than the word.
  const wide = (word: string) =>
    Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from(`a\r\n${word}\r\nü\r\n`, 'utf16le')]);
  writeFileSync(inProject('wide.txt'), wide('old'));
  home.write('run.sh', '#!/bin/sh\necho old\n');
  chmodSync(inProject('run.sh'), 0o755);
  home.write('names.txt', 'old\n');
  // Two names for one file. The edit goes through names.txt and is checked in other-name.txt, so
  // putting a new file in the place of the old one would fail here.
  linkSync(inProject('names.txt'), inProject('other-name.txt'));
  home.write('deep/target.txt', 'old\n');
  symlinkSync('deep/target.txt', inProject('link.txt'));
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'Forms');

  const files = ['wide.txt', 'run.sh', 'names.txt', 'link.txt'];
  const expectChanged = (word: string) => {
    expect(readFileSync(inProject('wide.txt'))).toEqual(wide(word));
    expect(home.read('run.sh')).toBe(`#!/bin/sh\necho ${word}\n`);
    expect(statSync(inProject('run.sh')).mode & 0o777).toBe(0o755);
    expect(home.read('other-name.txt')).toBe(`${word}\n`);
    expect(home.read('deep/target.txt')).toBe(`${word}\n`);
    // The summary lists files that were created or deleted and modes that changed. Empty, it shows
    // that link.txt is still a link and run.sh still executable.
    expect(home.git('diff', '--summary')).toBe('');
  };
  for (const path of files) expect((await edit(path, 'old', 'new')).status).toBe(200);
  expectChanged('new');

  const say = await openSession();
  for (const path of files) {
    const args = { file_path: inProject(path), old_string: 'new', new_string: 'newest' };
    // Two steps for a file, so four files take eight, and DONE ends the one turn that holds them
    // all.
    server.addSteps(call('read_file', { file_path: inProject(path) }), call('edit', args));
  }
  server.addSteps(DONE);
  await say('Change them again');
  expectChanged('newest');
  home.git('checkout', '--', '.');
});

test('an agent and a client change one file at the same time, and no change is lost', async () => {
  const rounds = Array.from({ length: 20 }, (_, index) => index);
  const file_path = inProject('busy.txt');
  // The semicolon belongs to the searched text: without it, "agent 1" would also be found in
  // "agent 10".
  home.write('busy.txt', rounds.map(index => `agent ${index};\nclient ${index};\n`).join(''));
  const say = await openSession();
  for (const index of rounds) {
    const change = { old_string: `agent ${index};`, new_string: `AGENT ${index};` };
    // A held step is a model reply that waits for its release. This lets the test choose the
    // moment at which the agent reads and the moment at which it edits.
    server.addSteps(
      { ...call('read_file', { file_path }), hold: `read ${index}` },
      { ...call('edit', { file_path, ...change }), hold: `edit ${index}` },
    );
  }
  server.addSteps(DONE);
  const first = server.requests.length;
  const turn = say('Change them');
  for (const index of rounds) {
    server.release(`read ${index}`);
    // Each round costs two requests. In round 0 the first carries the prompt and the second the
    // result of the reading, so first + 2 shows that the agent has read and now waits for its
    // edit.
    await expect.poll(() => server.requests.length, { interval: 5 }).toBe(first + 2 * index + 2);
    server.release(`edit ${index}`);
    // In every second round the agent is left alone, from its reading on: it gives up where nothing ever works.
    const isRace = index % 2 === 0;
    // The request that carries the result of the edit: first + 3 in round 0, first + 5 in round 1.
    // Once it is there, the agent's edit is over.
    const next = first + 2 * index + 3;
    // The pause grows with the round, from 0 ms in round 0 to 36 ms in round 18, so the client's
    // edit meets the agent's at different points.
    if (!isRace) await expect.poll(() => server.requests.length).toBeGreaterThanOrEqual(next);
    else await new Promise(resolve => setTimeout(resolve, index * 2));
    const { status } = await edit('busy.txt', `client ${index};`, `CLIENT ${index};`);
    expect(status).toBe(200);
  }
  await turn;
  const text = home.read('busy.txt');
  const answers = server.requests.slice(first).map(({ lastMessage }) => lastMessage);
  for (const index of rounds) {
    // Index 0 is the prompt, 1 the result of the first reading and 2 that of the first edit, hence
    // 2 * index + 2. An agent that was told of a change must have left its line alone; otherwise
    // its line must be in the file. The client's line has to be there either way.
    const wasTold = /has changed since/.test(answers[2 * index + 2] ?? '');
    expect(text).toContain(`CLIENT ${index};`);
    expect(text).toContain(wasTold ? `agent ${index};` : `AGENT ${index};`);
  }
});

test('the agent writes where and how it does in a terminal', async () => {
  const say = await openSession();
  const outside = join(home.project, '..', 'other', 'notes.md');
  const paths = [outside, inProject('aux.c'), inProject('new.sh')];
  for (const file_path of paths) server.addSteps(call('write_file', { file_path, content: 'x\n' }));
  server.addSteps(DONE);
  await say('Write them');
  // What an ordinary program gets for a new file: with a umask of 022 this is 0o644. The name
  // new.sh earns no executable bit.
  const mode = 0o666 & ~process.umask();
  expect(paths.map(path => statSync(path).mode & 0o777)).toEqual([mode, mode, mode]);
  // The agent's aux.c has to go, so that the refusal below is about the name and not about a file
  // that exists.
  for (const path of paths) rmSync(path);
  // Clients make files that only their user can read, and none that Windows couldn't have.
  const create = (path: string) =>
    ask('POST', '/file/write', { path, content: 'x', mode: 'create' });
  expect((await create('aux.c')).status).toBe(400);
  expect((await create('own.c')).status).toBe(200);
  expect(statSync(inProject('own.c')).mode & 0o777).toBe(0o600);
});

test('no path leads out of the workspace', async () => {
  home.write('../secret.txt', 'secret');
  // A link inside the project that points to the folder around it, so up/secret.txt looks like an
  // inner path and isn't one.
  symlinkSync('..', inProject('up'));
  // Paths that lead outside get 403. Those that are malformed or name a server or a Windows device
  // path get 400.
  const paths = [
    ['../secret.txt', 403],
    ['a/../../secret.txt', 403],
    [join(home.project, '..', 'secret.txt'), 403],
    ['up/secret.txt', 403],
    ['a.txt\0', 400],
    ['//server/x', 400],
    ['\\\\?\\C:\\x', 400],
  ] as const;
  for (const [path, status] of paths) {
    const query = `path=${encodeURIComponent(path)}`;
    const answers = [
      await ask('GET', `/file?${query}`),
      await ask('GET', `/file/bytes?${query}`),
      await ask('GET', `/list?${query}`),
      await ask('POST', '/file/write', { path, content: 'x', mode: 'create' }),
      await edit(path, 'secret', 'x'),
    ];
    // The path stands in both arrays so that a failed comparison names it.
    expect([path, ...answers.map(answer => answer.status)]).toEqual([
      path,
      ...Array(5).fill(status),
    ]);
  }
  expect(home.read('../secret.txt')).toBe('secret');

  // The folder is a link to elsewhere at every other moment.
  mkdirSync(inProject('swapped'));
  home.write('swapped/secret.txt', 'open');
  symlinkSync('..', inProject('swapped-link'));
  const swap = (from: string, to: string) => renameSync(inProject(from), inProject(to));
  // Four renames make one round: folder away, link in its place, link away, folder back. They run
  // without a pause in this process, but the daemon can meet the link, or nothing at all, between
  // its check of a path and its use.
  const timer = setInterval(() => {
    swap('swapped', 'kept');
    swap('swapped-link', 'swapped');
    swap('swapped', 'swapped-link');
    swap('kept', 'swapped');
  }, 0);
  for (let count = 0; count < 100; count++) {
    const { content } = await read('swapped/secret.txt');
    // Either the reading was refused or it gave the inner file. The text "secret" would mean that
    // the link was followed.
    expect([undefined, 'open']).toContain(content);
    // The inner file says "open", so an edit that finds "secret" could only have reached the file
    // outside.
    expect((await edit('swapped/secret.txt', 'secret', 'x')).status).not.toBe(200);
  }
  clearInterval(timer);
  expect(home.read('../secret.txt')).toBe('secret');
});

test('uploads come whole or not at all, three at a time', async () => {
  const bytes = randomBytes(12 * 1024 * 1024);
  const answers = await Promise.all(
    ['x', 'x', 'x', 'x'].map(name => upload(`up-${name}.bin`, bytes)),
  );
  // Four uploads at once for three places: one is turned away, and the others share a name without
  // overwriting each other.
  expect(answers.map(({ status }) => status).sort()).toEqual([201, 201, 201, 429]);
  const paths = await Promise.all(
    answers.flatMap(async answer => (answer.ok ? [((await answer.json()) as Frame)['path']] : [])),
  );
  // Sorted by character, the space before "(1)" comes ahead of the dot, so the plain name is last.
  expect(paths.flat().sort()).toEqual(['up-x (1).bin', 'up-x (2).bin', 'up-x.bin']);
  for (const path of paths.flat()) {
    expect(readFileSync(inProject(path)).equals(bytes)).toBe(true);
    rmSync(inProject(path));
  }
  // A client that goes away in the middle leaves nothing, and its place is free again.
  for (let count = 0; count < 4; count++) {
    // Announces a million bytes, sends a thousand and breaks off. Four rounds are one more than
    // there are places, so if broken uploads kept theirs, the next one would get 429.
    await new Promise<void>(resolve => {
      const gone = request(`${daemon.url}/file/upload?path=gone.bin`, {
        method: 'POST',
        headers: { ...AUTH, 'Content-Type': 'application/octet-stream', 'Content-Length': 1e6 },
      });
      gone.on('error', () => resolve());
      gone.write(bytes.subarray(0, 1_000), () => gone.destroy(new Error('gone')));
    });
  }
  // The daemon may notice the last break a little later, so the upload is tried until there is
  // room.
  await expect.poll(async () => (await upload('last.bin', Buffer.from('x'))).status).toBe(201);
  expect(readdirSync(home.project).filter(name => /gone|\.tmp$/.test(name))).toEqual([]);
  rmSync(inProject('last.bin'));
  expect((await ask('POST', '/file/upload?path=a.json', { a: 1 })).status).toBe(415);
});

test('a long log is read window by window', async () => {
  const lines = Array.from({ length: 400_000 }, (_, index) => `line ${index + 1} of a long log`);
  home.write('long.log', lines.join('\n'));
  const query = `/file?path=long.log&limit=200`;
  const { body: first } = await ask('GET', query);
  expect(first).toMatchObject({ startLine: 1, endLine: 200, truncated: true });
  home.write('long.log', `${lines.join('\n')}\nmore`);
  const { body: next } = await ask('GET', `${query}&cursor=${first.cursor}`);
  expect(next).toMatchObject({ startLine: 201, endLine: 400 });
  // A window's content has no line end after its last line, so the two are joined with one.
  expect(`${first.content}\n${next.content}`).toBe(lines.slice(0, 400).join('\n'));
  rmSync(inProject('long.log'));
});

test('a hook says why, and knows no secret; only one change is made at a time', async () => {
  const hook = inProject('.git', 'hooks', 'pre-commit');
  // Saves its environment for the check below, complains on stderr and fails. The commit's answer
  // has to carry that complaint.
  writeFileSync(hook, '#!/bin/sh\nenv > hook-env\necho "lint: a.js has 3 errors" >&2\nexit 1\n');
  chmodSync(hook, 0o755);
  home.write('a.js', 'x');
  const commit = () => ask('POST', '/workspace/git/commit', { message: 'A', all: true });
  expect(await commit()).toMatchObject({
    status: 500,
    body: { code: 'git_failed', message: expect.stringContaining('a.js has 3 errors') },
  });
  expect(home.read('hook-env')).not.toContain(TOKEN);

  // The pause keeps the first commit running while the second arrives. The file keeps its
  // executable bit, as writing to an existing file doesn't change the mode.
  writeFileSync(hook, '#!/bin/sh\nsleep 0.5\n');
  const before = Number(home.git('rev-list', '--count', 'HEAD'));
  const both = await Promise.all([commit(), commit()]);
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(both.find(({ status }) => status === 409)?.body).toMatchObject({
    code: 'git_busy',
    running: 'commit',
  });
  expect(Number(home.git('rev-list', '--count', 'HEAD'))).toBe(before + 1);
  rmSync(hook);

  // The repository around it must not get the commit.
  home.write('nested/a.txt', 'x');
  // The folder doesn't exist, though its name begins like the one just made. Git started in the
  // project instead would commit there.
  const lost = '/workspace/git/commit?cwd=nested-and-gone';
  expect((await ask('POST', lost, { message: 'B', all: true })).body.code).toBe('invalid_cwd');
});

test('sending and fetching, with what git says when others were faster', async () => {
  const git = (name: string, body: object) => ask('POST', `/workspace/git/${name}`, body);
  const folder = (name: string) => join(home.project, '..', name);
  home.git('add', '.');
  home.git('commit', '--quiet', '--allow-empty', '-m', 'All');
  home.git('init', '--quiet', '--bare', folder('remote'));
  home.git('remote', 'add', 'origin', folder('remote'));
  expect((await git('push', {})).body.code).toBe('no_upstream');
  expect((await git('push', { setUpstream: true })).status).toBe(200);

  home.git('clone', '--quiet', folder('remote'), folder('colleague'));
  writeFileSync(join(folder('colleague'), 'a.txt'), 'theirs\n');
  home.git('-C', folder('colleague'), 'commit', '--quiet', '-am', 'Theirs');
  home.git('-C', folder('colleague'), 'push', '--quiet');
  // Now both sides have a commit that the other lacks, so a plain push can't go through.
  home.git('commit', '--quiet', '--allow-empty', '-m', 'Ours');
  expect((await git('push', {})).body.message).toMatch(/rejected/);

  // An uncommitted change to the file that the colleague changed too. The rebase itself succeeds,
  // and the conflict comes when the stashed text is put back.
  home.write('a.txt', 'mine\n');
  const pulled = await git('pull', { stash: true, rebase: true });
  expect(pulled).toMatchObject({ status: 409, body: { code: 'pull_failed' } });
  // The s flag lets the dot cross line ends, as the two words may stand on different lines.
  expect(pulled.body.message).toMatch(/conflict.*stash/s);
  expect(home.read('a.txt')).toBe('theirs\n');
  // The push goes through because "Ours" now sits on top of "Theirs"; the equal logs below confirm
  // it.
  expect((await git('push', {})).status).toBe(200);
  expect(home.git('-C', folder('remote'), 'log', '--format=%H')).toBe(
    home.git('log', '--format=%H'),
  );

  const { body: branches } = await ask('GET', '/workspace/git/branches');
  const [main = ''] = branches.local;
  expect(branches).toMatchObject({ head: main, remote: [`origin/${main}`], detached: false });
  expect((await git('branch', { name: 'next' })).body).toMatchObject({ branch: 'next' });
  expect((await git('branch', { name: main })).body.code).toBe('branch_already_exists');
  // With its space trimmed, this would reach git as an option instead of a branch.
  expect((await git('checkout', { ref: ' -f' })).body.code).toBe('invalid_ref');
  expect((await git('checkout', { ref: main })).body).toMatchObject({ branch: main });
  expect((await ask('GET', '/workspace/git/branches')).body.recent[0]).toBe('next');
});

test('clients hear when the repository stands differently', async () => {
  const { body } = await ask('POST', '/session', { sessionScope: 'thread' });
  // Listening starts before the change and isn't awaited yet, or the event could pass unheard.
  // Statuses with another number of staged files are skipped.
  const hasChanged = readEvents(
    daemon,
    body.sessionId,
    AUTH,
    ({ type, data }) => type === 'git_status_changed' && data.status.staged === 1,
  );
  expect((await ask('GET', '/workspace/git?wait=1')).body).toMatchObject({ status: { staged: 0 } });
  home.write('staged.txt', 'x');
  home.git('add', 'staged.txt');
  expect((await hasChanged).at(-1)?.data).toMatchObject({ available: true });
  expect((await ask('GET', '/workspace/git')).body).toMatchObject({ status: { staged: 1 } });
});

test('without trust a project can be read, and nothing else', async () => {
  // The daemon is started anew on the same home, now without the record of trusted folders.
  rmSync(join(home.tarnHome, 'trusted-folders.json'));
  daemon = await startDaemon([], { TARN_SERVER_TOKEN: TOKEN });
  expect((await read('a.txt')).content).toBe('theirs\n');
  expect((await ask('GET', '/workspace/git/log')).body).toMatchObject({ available: true });
  // The diff is refused although it only shows text: git can run programs for it that a
  // repository's configuration names.
  const refused = [
    await edit('a.txt', 'theirs', 'x'),
    await ask('POST', '/workspace/git/commit', { message: 'x' }),
    await ask('GET', '/workspace/git/diff'),
    await ask('POST', '/workspace/github/setup', {}),
  ];
  expect(refused.map(({ status }) => status)).toEqual([403, 403, 403, 403]);
  expect((await upload('x.bin', Buffer.from('x'))).status).toBe(403);
  expect(existsSync(inProject('x.bin'))).toBe(false);
});
