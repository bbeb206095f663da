// A host that drives an agent puts its own guard in front of each tool call. The test plays the host.
import { fork } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import type { GuardedCall } from '@tarn-code/cli/acpAgent/session/daemon/externalToolGuard';
import { createDaemonToolGuard } from '@tarn-code/cli/serve/toolGuards/daemonToolGuard';
import { createExternalToolGuard } from '@tarn-code/cli/serve/toolGuards/externalToolGuard';
import { beforeEach, expect, test } from 'vitest';
import type { GuardedCallReport } from './support/guardedAgent.ts';
import { buildScript } from './support/runScript.ts';
import { home, useModelAndHome } from './support/scenario.ts';

let other: string;

useModelAndHome();

// Sets up a second repository beside the project, with a commit of its own. It is the one that
// must come out unchanged.
beforeEach(() => {
  other = join(dirname(home.project), 'other');
  home.write(join(other, 'file.txt'), 'theirs');
  home.git('init', '-q', other);
  home.git('-C', other, 'add', '.');
  home.git('-C', other, 'commit', '-qm', 'first');
  home.git('commit', '-qm', 'first', '--allow-empty');
});

type Decide = (call: GuardedCall) => Promise<object>;

/** Runs the commands in an agent of its own and answers its questions. */
async function run(commands: string[], decide: Decide, env = {}): Promise<GuardedCallReport[]> {
  // Forking adds a message channel to the piped streams. Questions and decisions travel over that
  // channel, which leaves stdout to the reports, one JSON document per line.
  const agent = fork(buildScript('e2e/support/guardedAgent.ts'), commands, {
    cwd: home.project,
    env: { ...home.env, ...env },
    stdio: 'pipe',
  });
  agent.on('message', async (call: GuardedCall) => {
    // A guard that rejects must still lead to a message, or the agent would be left without a
    // reply to its question.
    agent.send(await decide(call).catch(error => ({ error: String(error) })));
  });
  const output = agent.stdout?.setEncoding('utf8').toArray() ?? Promise.resolve([]);
  const text = (await output).join('');
  return text
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line));
}

/**
 * Hashes a folder in sorted order, so the digest does not depend on how the system lists it. A
 * file adds its bytes, a folder its name. The .git folder is included, so a new commit or a
 * changed index shows as well.
 */
function fingerprint(folder: string): string {
  const hash = createHash('sha256');
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
    const path = join(folder, name);
    hash.update(statSync(path).isFile() ? readFileSync(path) : name);
  }
  return hash.digest('hex');
}

test('git stays in the repository of the workspace', async () => {
  symlinkSync(other, join(home.project, 'link'));
  // Each command takes another route to the other repository. The alias needs lines of its own,
  // because bash expands an alias only on lines read after its definition. The here-string must
  // not be mistaken for a heredoc, which would swallow the git line as its body. With xargs the
  // folder arrives through stdin and is not written among the arguments of git.
  const refused = [
    `cd ${other} && git commit -qam x --allow-empty`,
    `git -C ${other} reset -q --soft HEAD`,
    `GIT_DIR=${other}/.git git commit -qm x --allow-empty`,
    'cd link && git rm -q file.txt',
    `alias g='git -C ${other}'\nshopt -s expand_aliases\ng commit -qm x --allow-empty`,
    `f() { git commit -qm x --allow-empty; }; cd ${other}; f`,
    `cat <<<x\ngit -C ${other} commit -qm x --allow-empty`,
    `echo ${other} | xargs -I{} git -C {} commit -qm x --allow-empty`,
  ];
  // A command substitution alone is no reason to refuse, and neither is the link: only cat follows
  // it, while git status runs in the project.
  const allowed = ['git commit -m "$(date)" --allow-empty', 'cat link/file.txt && git status'];
  const before = fingerprint(other);
  const guard = createDaemonToolGuard();
  const reports = await run([...refused, ...allowed], call =>
    guard({ ...call, effectiveCwd: home.project, signal: AbortSignal.timeout(60_000) }),
  );
  expect(reports.map(({ status }) => status)).toEqual([
    ...refused.map(() => 'error'),
    ...allowed.map(() => 'success'),
  ]);
  expect(reports[0]?.text).toContain(`outside of the workspace: ${other}`);
  // An error status could also come from a command that ran and then failed. The equal digest
  // shows that nothing was changed.
  expect(fingerprint(other)).toBe(before);
});

test('a service of the user has the last word, and its key stays with the host', async () => {
  const TOKEN = { TARN_SERVE_TOOL_GUARD_TOKEN: 'guard-key' };
  const service = createServer(async (request, response) => {
    const message = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const { protocolVersion, nonce, requestId, args } = message;
    // The decision is spread last, so for 'touch no' it turns allowed from true to false and adds
    // the reason, while an empty decision leaves true standing. A message may come without args,
    // hence the optional access.
    const decision = args?.command === 'touch no' ? { allowed: false, reason: 'Not today' } : {};
    const answer =
      request.url === '/handshake'
        ? { nonce, capabilities: { prepare: true } }
        : { requestId, allowed: true, ...decision };
    // One answer never comes.
    if (args?.command !== 'touch silence') {
      response.end(JSON.stringify({ protocolVersion, ...answer }));
    }
  });
  await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve));
  const { port } = service.address() as AddressInfo;
  const guard = createDaemonToolGuard(
    createExternalToolGuard({
      endpoint: `http://127.0.0.1:${port}`,
      token: 'guard-key',
      timeoutMs: 3_000,
    }),
  );
  const commands = ['touch yes', 'touch no', 'touch silence', 'env'];
  const reports = await run(
    commands,
    call => guard({ ...call, effectiveCwd: home.project, signal: AbortSignal.timeout(60_000) }),
    TOKEN,
  );
  service.closeAllConnections();
  service.close();
  // The third command gets no answer within the 3 seconds of the guard, and silence counts as a
  // refusal.
  expect(reports.map(({ status }) => status)).toEqual(['success', 'error', 'error', 'success']);
  expect(reports[1]?.text).toContain('Not today');
  expect(readdirSync(home.project).sort()).toEqual(['.git', 'yes']);
  // Finding PATH proves that env ran and printed its variables. Without it, the missing key could
  // simply mean there was no output.
  expect(reports[3]?.text).toContain('PATH=');
  expect(reports[3]?.text).not.toContain('guard-key');
});
