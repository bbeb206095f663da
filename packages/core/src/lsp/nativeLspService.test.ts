/*
 * Runs the service end to end, against a real TypeScript server in the first two tests and against
 * scripted ones elsewhere. A test writes files into a temporary project, calls `start` with the
 * servers for `.lsp.json`, and then asks through `service.questions`. The scripted servers write
 * what happens to them into one log, from which `received` and `pids` tell what was sent and which
 * processes were started. `service` and `isTrusted` are shared by all tests, so `afterEach` stops
 * the one and resets both.
 */
import { existsSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import {
  createServerEntry,
  readReceived,
  type ServerBehaviour,
  typescriptServer,
} from '@tarn-code/testkit/lsp/languageServer';
import { afterEach, expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { isGroupAlive } from '../shell/execution/runningProcesses.ts';
import type { LspLocation } from './lspTypes.ts';
import { NativeLspService } from './nativeLspService.ts';

const home = useTestHome();
let service: NativeLspService | undefined;
/**
 * Read through a function whenever the service asks, so a test can change it after the start and
 * see the effect at the next reload.
 */
let isTrusted = true;

afterEach(async () => {
  // Ends the server processes before the reference is dropped. There is no service when a test
  // failed before `start` had made one.
  await service?.stop();
  service = undefined;
  isTrusted = true;
});

/**
 * Replaces `service` without stopping the one before. A test that starts twice has to call `stop`
 * in between, or the first servers are left to nobody.
 */
async function start(servers: object): Promise<NativeLspService> {
  home.write('.lsp.json', servers);
  const config = new Config({
    sessionId: 'lsp',
    targetDir: home.project,
    readFolderTrust: () => isTrusted,
  });
  // Assigned before the start is awaited, so that `afterEach` can stop it even when the start
  // rejects.
  service = new NativeLspService(config);
  await service.start();
  return service;
}

/**
 * All scripted servers of a test share one log unless `behaviour` names another, so its lines are
 * in order across servers, too. `logFile` is declared further down, which works because this runs
 * only inside tests.
 */
const scripted = (behaviour: ServerBehaviour = {}) =>
  createServerEntry({ log: logFile(), ...behaviour });
const logFile = () => join(home.home, 'server.jsonl');
const received = (method: string) => readReceived(logFile()).filter(it => it.method === method);
const uriOf = (name: string) => pathToFileURL(join(home.project, name)).href;
/**
 * Counts from zero, as the protocol does: `at('a.ts', 1, 0)` is the start of the second line. The
 * range is empty.
 */
const at = (name: string, line: number, character: number): LspLocation => {
  const position = { line, character };
  return { uri: uriOf(name), range: { start: position, end: position } };
};
const messages = async (name: string) =>
  (await service?.questions.diagnostics(uriOf(name)))?.map(({ message }) => message);
/**
 * One for each process ever started, the latest last. Those that have ended stay in the list, so
 * its length counts starts, not living servers.
 */
const pids = () => readReceived(logFile()).flatMap(({ started }) => started ?? []);

test('a real server answers for the files as they are now', async () => {
  home.write('tsconfig.json', { compilerOptions: { strict: true } });
  home.write('a.ts', "import { f } from './b';\nf('x');\n");
  home.write('b.ts', 'export function f(x: string) {\n  return x;\n}\n');
  await start({ typescript: typescriptServer, javascript: typescriptServer });
  expect(await messages('a.ts')).toEqual([]);

  // Nobody has told the server of b.ts.
  home.write('b.ts', 'export function f(x: number) {\n  return x;\n}\n');
  // The text of `a.ts` is still the same. The error can only appear if the change of `b.ts` on the
  // disk reached the server before the question.
  expect(await messages('a.ts')).toEqual([expect.stringContaining("'string' is not assignable")]);
  // For the server this is one file deleted and another created.
  renameSync(join(home.project, 'b.ts'), join(home.project, 'c.ts'));
  expect(await messages('a.ts')).toEqual([expect.stringContaining("Cannot find module './b'")]);
  home.write('b.ts', 'export { f } from "./c";\n');
  home.write('c.ts', 'export function f(x: string) {}\n');
  expect(await messages('a.ts')).toEqual([]);
  // Replaces the whole file, so `strict` is gone, and the parameter that `c.ts` never uses becomes
  // an error.
  home.write('tsconfig.json', { compilerOptions: { noUnusedParameters: true } });
  expect(await messages('c.ts')).toEqual([expect.stringContaining('never read')]);

  // `b.ts` only passes `f` on, so the answer is in `c.ts`: `export function ` is 16 characters
  // long, and the name starts at character 16.
  expect(await service?.questions.definitions(at('a.ts', 1, 0))).toMatchObject([
    { uri: uriOf('c.ts'), range: { start: { line: 0, character: 16 } } },
  ]);
  // Kind 12 is a function in the protocol's list of symbol kinds. Both the readable and the raw
  // form are kept.
  const [item] = (await service?.questions.prepareCallHierarchy(at('c.ts', 0, 16))) ?? [];
  expect(item).toMatchObject({ name: 'f', kind: 'function', rawKind: 12 });
  home.write('c.js', '/** Old. */\nfunction old() {}\nold();\n');
  expect((await service?.questions.hover(at('c.js', 2, 0)))?.contents).toContain('Old.');
});

test('code that git leaves out counts too, as far as it is no library', async () => {
  home.write('.gitignore', 'made/\n*.gen.ts\nvenv/\n');
  home.write('a.ts', "import { f } from './made/b';\nimport { g } from './c.gen';\nf(g);\n");
  home.write('made/b.ts', 'export function f(x: string) {}\n');
  home.write('c.gen.ts', "export const g = 'x';\n");
  // A change that is only here to be looked at.
  home.write('.tarn/tmp/review-pr-7/e.ts', 'let x: string = 1;\n');
  // Each of these has a type error, as has the file under `.tarn/tmp`. They would show up in the
  // question about the whole workspace below if they were counted.
  for (let i = 0; i < 600; i++) home.write(`venv/${i}/d.ts`, 'let x: string = 1;\n');
  await start({ typescript: typescriptServer });
  expect(await messages('a.ts')).toEqual([]);
  home.write('made/b.ts', 'export function f(x: number) {}\n');
  expect(await messages('a.ts')).toEqual([expect.stringContaining("'string' is not assignable")]);
  home.write('c.gen.ts', 'export const g = 1;\n');
  // Now `f` takes a number and `g` is one, so both ignored files must have been read again.
  expect(await messages('a.ts')).toEqual([]);
  // Makes `f(g)` wrong once more, this time with a number for a string, so that `a.ts` is the one
  // file to be listed.
  home.write('made/b.ts', 'export function f(x: string) {}\n');
  const files = (await service?.questions.workspaceDiagnostics()) ?? [];
  expect(files.map(({ uri }) => uri)).toEqual([uriOf('a.ts')]);
});

test('servers get the answers they wait for, and may write nothing', async () => {
  // Requests from the server to the client. Their position becomes their id, from 0 to 4, and the
  // results below are expected in the same order.
  const says = [
    {
      method: 'workspace/configuration',
      params: { items: [{ section: 'a.b' }, { section: 'x' }] },
    },
    { method: 'client/registerCapability', params: { registrations: [] } },
    { method: 'window/workDoneProgress/create', params: { token: 1 } },
    { method: 'workspace/workspaceFolders', params: null },
    { method: 'workspace/applyEdit', params: { edit: {} } },
  ].map((ask, id) => ({ ...ask, id }));
  await start({ go: { ...scripted({ says }), settings: { a: { b: 7 } } } });
  // Looks for the key and not for a value, since `null` is a proper result here. An answer without
  // a result would be missing from the list.
  const results = () => readReceived(logFile()).flatMap(it => ('result' in it ? [it.result] : []));
  // The first answer has one entry for each item asked: `a.b` leads through the settings to 7, and
  // `x` is not there, which gives `null`. Polled, because the start does not wait for the log to
  // hold all the answers.
  await expect
    .poll(results)
    .toEqual([
      [7, null],
      null,
      null,
      [{ uri: uriOf('').replace(/\/$/, ''), name: 'project' }],
      expect.objectContaining({ applied: false }),
    ]);
  expect(received('workspace/didChangeConfiguration')).toMatchObject([
    { params: { settings: { a: { b: 7 } } } },
  ]);
});

test('waits for what a server publishes, and tells when it may not be all', async () => {
  home.write('a.go', 'good\n');
  await start({ go: scripted({ publishesAfterMs: 100 }) });
  expect(await messages('a.go')).toEqual([]);
  home.write('a.go', 'good\nbad\n');
  expect(await messages('a.go')).toEqual(['bad in line 2']);
  // Nothing has changed, so nothing is waited for.
  const before = Date.now();
  // A wait for news that never comes would last `PUBLISH_LIMIT_MS`, 3 seconds, so less than one
  // second shows that there was none.
  expect(await messages('a.go')).toEqual(['bad in line 2']);
  expect(Date.now() - before).toBeLessThan(1_000);
  expect(await service?.questions.workspaceDiagnostics()).toMatchObject([
    { uri: uriOf('a.go'), diagnostics: [{ severity: 'error' }] },
  ]);

  await service?.stop();
  await start({ go: scripted() });
  const notes: string[] = [];
  const options = { addNote: (note: string) => void notes.push(note) };
  // The empty list alone would look like a file without errors. The note is what tells the two
  // apart.
  expect(await service?.questions.diagnostics(uriOf('a.go'), undefined, options)).toEqual([]);
  expect(notes).toEqual([expect.stringContaining('still working')]);
});

test('what a server has published before anybody asked is known', async () => {
  home.write('a.go', '');
  // `b.go` is not on the disk and nobody opens it. Its list is known only because the server
  // published it unasked.
  const diagnostics = [{ range: at('b.go', 1, 0).range, message: 'early' }];
  const params = { uri: uriOf('b.go'), diagnostics };
  const says = [{ method: 'textDocument/publishDiagnostics', params }];
  await start({ go: scripted({ says, publishesAfterMs: 0, overtakenTimes: 2 }) });
  expect(await service?.questions.workspaceDiagnostics()).toMatchObject([
    { diagnostics: [{ message: 'early' }] },
  ]);
  expect(await service?.questions.hover(at('a.go', 0, 0))).toBeUndefined();
});

test('what a server answers before it has read the project does not count', async () => {
  home.write('a.go', 'f()');
  const answers = { 'textDocument/references': [at('a.go', 0, 0)] };
  // The server needs 500 ms to load, and the question comes right after the start. A hover makes
  // it crash, which is used below to get a second process.
  await start({ go: scripted({ answers, loadsMs: 500, crashesOn: 'textDocument/hover' }) });
  const ask = () => service?.questions.references(at('a.go', 0, 0));
  expect(await ask()).toHaveLength(1);
  // A server that comes back begins anew.
  await service?.questions.hover(at('a.go', 0, 0)).catch(() => {});
  // The new process has to load again. Had the service remembered that the first one was done, it
  // would take an answer that came too early.
  expect(await ask()).toHaveLength(1);
});

test('asks only servers for the kind of file, and tells which there are', async () => {
  home.write('a.go', '');
  // Extensions count in either case: `A.PY` still goes to the Python server.
  home.write('A.PY', '');
  const answers = { 'textDocument/hover': { contents: 'go' } };
  await start({
    go: scripted({ answers }),
    python: scripted({ answers: { 'textDocument/hover': { contents: 'py' } } }),
  });
  expect(await service?.questions.hover(at('a.go', 0, 0))).toMatchObject({ contents: 'go' });
  expect(await service?.questions.hover(at('A.PY', 0, 0))).toMatchObject({
    contents: 'py',
    serverName: `${process.execPath} (python)`,
  });
  // Two entries in the shared log mean that neither server was sent the other's file.
  expect(received('textDocument/didOpen')).toMatchObject([
    { params: { textDocument: { languageId: 'go' } } },
    { params: { textDocument: { languageId: 'python' } } },
  ]);
  // With servers for other kinds only, the question fails and names the extensions that would
  // work, instead of giving an empty answer.
  await expect(service?.questions.hover(at('a.txt', 0, 0))).rejects.toThrow(
    /files like a.txt.*\.go/,
  );
});

test('a server that is killed comes back, until it has come back too often', async () => {
  home.write('a.go', '');
  const answers = { 'textDocument/hover': { contents: 'there' } };
  await start({ go: { ...scripted({ answers }), maxRestarts: 2 } });
  for (const attempt of [1, 2]) {
    process.kill(pids().at(-1) ?? 0, 'SIGKILL');
    expect(await service?.questions.hover(at('a.go', 0, 0)), `restart ${attempt}`).toBeDefined();
  }
  // The first start and the two restarts that `maxRestarts` allows. The next kill finds none left.
  expect(pids()).toHaveLength(3);
  process.kill(pids().at(-1) ?? 0, 'SIGKILL');
  await expect(service?.questions.hover(at('a.go', 0, 0))).rejects.toThrow(
    /max restart attempts \(2\)/,
  );
  expect(service?.getStatusSnapshot()).toMatchObject({ failedServers: 1, readyServers: 0 });
  // Who reads the configuration again wants to try again.
  await service?.reinitialize();
  expect(await service?.questions.hover(at('a.go', 0, 0))).toBeDefined();
});

test('a server that crashes at its start says why', async () => {
  // The path `./out/server` looks as if it were inside the project, but the link leads to the
  // directory `home.home`.
  symlinkSync(home.home, join(home.project, 'out'));
  await start({
    go: scripted({ crashesOn: 'initialize' }),
    rust: { command: 'no-such-server' },
    zig: { command: './out/server' },
  });
  // The start itself does not reject: each failure is kept with its server. The `s` flag lets the
  // first pattern run over several lines.
  expect(service?.getStatusSnapshot().servers).toMatchObject([
    { status: 'FAILED', error: expect.stringMatching(/exited before.*can't do initialize/s) },
    { status: 'FAILED', error: expect.stringContaining('command not found: no-such-server') },
    { status: 'FAILED', error: 'the command ./out/server leads out of the workspace' },
  ]);
});

test('a changed configuration touches only the servers that it is about', async () => {
  home.write('a.go', 'bad');
  const go = scripted();
  const rust = scripted({ answersAfterMs: 1 });
  await start({ go, rust });
  expect(pids()).toHaveLength(2);
  await service?.questions.diagnostics(uriOf('a.go'));

  home.write('.lsp.json', '{ broken');
  // The strict reading throws before any server is touched, so both processes go on, and the
  // counts below still hold.
  await expect(service?.reinitialize()).rejects.toThrow('JSON');
  home.write('.lsp.json', { go, rust: { ...rust, settings: { x: 1 } } });
  const result = await service?.reinitialize();
  expect(result?.reconcile?.failed).toEqual([]);
  expect(pids()).toHaveLength(3);
  // The third process is the new `rust`, whose settings changed. Of the first two, one is alive:
  // `go`, whose entry is the same as before.
  expect(pids().slice(0, 2).filter(isGroupAlive)).toHaveLength(1);

  rmSync(join(home.project, '.lsp.json'));
  await service?.reinitialize();
  expect(pids().filter(isGroupAlive)).toEqual([]);
  // Without any server the answer is an empty list and no error, unlike for a file that none of
  // the configured servers covers.
  expect(await service?.questions.diagnostics(uriOf('a.go'))).toEqual([]);
});

test('a server that ignores its end is ended with the session', async () => {
  await start({ go: { ...scripted({ ignoresEnd: true }), shutdownTimeout: 100 } });
  const [pid = 0] = pids();
  expect(isGroupAlive(pid)).toBe(true);
  await service?.stop();
  // Polled, since the process group may be gone only a moment after `stop` has returned.
  await expect.poll(() => isGroupAlive(pid)).toBe(false);
});

test('a server may listen on a socket, also later than it is asked', async () => {
  home.write('a.go', '');
  const path = join(home.home, 'go.sock');
  const answers = { 'textDocument/hover': { contents: 'socket' } };
  const server = scripted({ path, listensAfterMs: 300, answers });
  await start({ go: { ...server, transport: 'socket', socket: path } });
  // Not polled: the server listens only after 300 ms, so `start` must have waited until the socket
  // was there.
  expect(existsSync(path)).toBe(true);
  expect(await service?.questions.hover(at('a.go', 0, 0))).toMatchObject({ contents: 'socket' });
});

test('nothing starts before the folder is trusted', async () => {
  isTrusted = false;
  await start({ go: scripted() });
  // An untrusted folder gives no answer rather than an error.
  expect(await service?.questions.hover(at('a.go', 0, 0))).toBeUndefined();
  expect(pids()).toEqual([]);
  isTrusted = true;
  // Discovery runs once and has found nothing, so a change of trust takes effect only through a
  // reload.
  await service?.reinitialize();
  expect(pids()).toHaveLength(1);
});

test('one that does not answer is given up with the call', async () => {
  home.write('a.go', '');
  await start({ go: scripted({ hangsOn: 'textDocument/hover' }) });
  const options = { signal: AbortSignal.timeout(500) };
  await expect(service?.questions.hover(at('a.go', 0, 0), undefined, options)).rejects.toThrow(
    'timeout',
  );
  // Giving up must also reach the server, so that it can stop its work. The message may arrive
  // after the call has already been rejected.
  await expect.poll(() => received('$/cancelRequest')).toHaveLength(1);
});
