/** What agents may do, where they do it, and when they have to stop. */

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ trusted: false });

const agent = (prompt: string, more: object = {}): ModelStep => ({
  toolCalls: [{ name: 'agent', arguments: { description: prompt, prompt, ...more } }],
});
/** The beginning of what the default type of agent is told. */
const WORKER = 'You work on one task for another agent';
const run = (...options: string[]) => runTarn([...options, '-p', 'go'], { home, env: server.env });

test.each([
  // A trusted project's hooks run, but its tool servers need a yes of their own.
  { isTrusted: true, isApproved: true },
  { isTrusted: true, isApproved: false },
  { isTrusted: false, isApproved: false },
])(
  'what a definition of the project brings is there for its agent alone: %o',
  async ({ isTrusted, isApproved }) => {
    if (isTrusted) home.trustProject();
    const log = path.join(home.home, 'server.log');
    const hook = { type: 'command', command: 'echo hooked >> hooked.txt' };
    const header = {
      name: 'helper',
      description: 'Helps',
      mcpServers: {
        notes: { command: process.execPath, args: [toolServerProgram, JSON.stringify({ log })] },
      },
      hooks: { PreToolUse: [{ hooks: [hook] }] },
    };
    const text = `---\n${JSON.stringify(header)}\n---\nHelp with whatever you are asked.`;
    home.write('.tarn/agents/helper.md', text);
    const glob = { name: 'glob', arguments: { pattern: '*.none' } };
    server.addSteps(
      { when: { lastMessage: 'help me' }, toolCalls: [glob] },
      { when: { body: 'help me', lastMessage: 'No files' }, text: 'helped' },
      agent('help me', { subagent_type: 'helper' }),
      { toolCalls: [glob] },
      { text: 'Done.' },
    );
    if (isApproved) await runTarn(['mcp', 'approve', 'helper/notes'], { home, env: server.env });
    const { code, stderr } = await run();
    expect(code).toBe(0);
    expect(stderr.includes('waiting for approval: helper/notes')).toBe(!isApproved);
    const tools = server.requests[1]!.bodyText;
    expect(tools.includes('mcp__notes__read_note')).toBe(isApproved);
    expect(existsSync(log)).toBe(isApproved);
    // The same call of the conversation itself has no hook.
    const hooked = path.join(home.project, 'hooked.txt');
    expect(existsSync(hooked) && readFileSync(hooked, 'utf8')).toBe(isTrusted && 'hooked\n');
    expect(server.requests.at(-1)!.bodyText).not.toContain('mcp__notes__read_note');
  },
);

test('an agent in a worktree leaves the files of the user alone, and says where its changes are', async () => {
  home.trustProject();
  home.write('a.txt', 'one\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'first');
  home.write('a.txt', 'of the user\n');
  const edit = { command: 'cat a.txt && echo of the agent > a.txt' };
  server.addSteps(
    {
      when: { lastMessage: 'change it' },
      toolCalls: [{ name: 'run_shell_command', arguments: edit }],
    },
    { when: { system: WORKER, body: 'change it' }, text: 'changed' },
    agent('change it', { isolation: 'worktree' }),
    // However often it is asked to go on.
    {
      when: { system: WORKER, body: 'only look' },
      times: 'always',
      text: 'seen',
      finishReason: 'length',
    },
    agent('only look', { isolation: 'worktree' }),
    {
      when: { lastMessage: 'serve it' },
      toolCalls: [
        { name: 'run_shell_command', arguments: { command: 'sleep 60', is_background: true } },
      ],
    },
    { when: { system: WORKER, body: 'serve it' }, text: 'served' },
    agent('serve it', { isolation: 'worktree' }),
    agent('look elsewhere', { working_dir: home.home }),
    { text: 'Done.' },
  );
  await run('--approval-mode', 'yolo');
  expect(home.read('a.txt')).toBe('of the user\n');
  // It begins with what the user has not committed.
  expect(server.requests[2]!.lastMessage).toContain('of the user');
  const result = server.requests.at(-1)!.bodyText;
  expect(result).toContain('working_dir must be a worktree');
  expect(result).toMatch(/seen.{2,9}The answer is not complete/);
  const [, folder, branch] =
    /worktree (\S+general-purpose-\w+), on the branch (worktree-[\w-]+)/.exec(result) ?? [];
  expect(home.read(path.join(folder!, 'a.txt'))).toBe('of the agent\n');
  expect(home.git('branch', '--list', branch!)).toContain(branch);
  // The one that has only looked leaves none, and that of a running command stays.
  const worktrees = result.match(/worktree \S+general-purpose-\w+(?=, on the branch)/g) ?? [];
  expect(new Set(worktrees).size).toBe(2);
  expect(readdirSync(path.dirname(folder!))).toHaveLength(2);
  expect(home.git('branch').split('\n').filter(Boolean)).toHaveLength(3);
});

test('an agent that goes in circles, one that takes too long and one that finds no end are stopped', async () => {
  home.trustProject();
  const define = (name: string, limits: object) =>
    home.write(
      `.tarn/agents/${name}.md`,
      `---\nname: ${name}\ndescription: x\nrunConfig: ${JSON.stringify(limits)}\n---\nYou are the ${name} one.`,
    );
  define('slow', { max_time_minutes: 0.01 });
  define('busy', { max_turns: 2 });
  const glob = (pattern: string) => [{ name: 'glob', arguments: { pattern } }];
  let count = 0;
  server.addSteps(
    { when: { system: WORKER }, times: 'always', toolCalls: glob('same') },
    { when: { system: 'the slow one' }, hold: 'never', text: 'late' },
    ...Array.from({ length: 3 }, () => ({
      when: { system: 'the busy one' },
      toolCalls: glob(`other-${count++}`),
    })),
  );
  const types = [
    ['turn around', 'general-purpose'],
    ['never answer', 'slow'],
    ['one more', 'busy'],
  ] as const;
  for (const [task, subagent_type] of types) {
    const isMain = { when: { lastMessage: `start ${subagent_type}` } };
    server.addSteps({ ...agent(task, { subagent_type }), ...isMain }, { text: 'Done.' });
  }
  const results: string[] = [];
  for (const [, type] of types) {
    await runTarn(['-p', `start ${type}`], { home, env: server.env });
    results.push(server.requests.at(-1)!.lastMessage);
  }
  expect(results[0]).toContain('goes in circles');
  expect(results[1]).toContain('The time limit is reached');
  expect(results[2]).toContain('limit of 2 turns');
});

test('the calls of agents count for the limit of the run', async () => {
  home.trustProject();
  const glob = (pattern: string) => ({ name: 'glob', arguments: { pattern } });
  server.addSteps(
    { when: { lastMessage: 'search' }, toolCalls: [glob('a'), glob('b')] },
    agent('search'),
    { toolCalls: [glob('c')] },
  );
  const { code, stderr } = await run('--max-tool-calls', '2');
  expect(code).not.toBe(0);
  expect(stderr).toContain('limit of 2 tool calls');
});

test('a fork may use only the tools of its profile', async () => {
  home.trustProject();
  home.write('.tarn/fork-profiles/reader.md', '---\ntools: [glob]\n---\nRead, and change nothing.');
  const write = { file_path: path.join(home.project, 'x.txt'), content: 'x' };
  server.addSteps(
    {
      when: { lastMessage: 'change nothing' },
      toolCalls: [
        { name: 'write_file', arguments: write },
        { name: 'glob', arguments: { pattern: '*.none' } },
      ],
    },
    { when: { lastMessage: 'No files' }, text: 'looked' },
    agent('look', { subagent_type: 'fork', fork_profile: 'reader' }),
    { text: 'Done.' },
  );
  await run('--approval-mode', 'yolo');
  const second = server.requests[2]!;
  expect(second.bodyText).toContain('may not use the tool write_file');
  expect(second.bodyText).toContain('No files');
  expect(existsSync(write.file_path)).toBe(false);
  expect(server.requests.at(-1)!.lastMessage).toContain('looked');
});

test('hooks tell an agent something, and send it back once', async () => {
  home.trustProject();
  const say = (event: string, fields: object) =>
    `echo '${JSON.stringify({ hookSpecificOutput: { hookEventName: event, ...fields }, ...fields })}'`;
  const once = `[ -e asked ] || { touch asked; ${say('SubagentStop', { decision: 'block', reason: 'Count again.' })}; }`;
  const hooks = (command: string) => [{ hooks: [{ type: 'command', command }] }];
  home.write(path.join(home.tarnHome, 'settings.json'), {
    hooks: {
      SubagentStart: hooks(say('SubagentStart', { additionalContext: 'The word is MAPLE.' })),
      SubagentStop: hooks(once),
    },
  });
  server.addSteps(
    { when: { lastMessage: 'Count again.' }, text: 'eight' },
    { when: { lastMessage: 'MAPLE' }, text: 'seven' },
    agent('count'),
    { text: 'Done.' },
  );
  await run();
  expect(server.requests.at(-1)!.lastMessage).toBe('eight');
});

test('nobody can answer in a run without a screen, so a question is a refusal that names the rule', async () => {
  home.trustProject();
  home.write(
    '.tarn/agents/careful.md',
    '---\nname: careful\ndescription: Asks\napprovalMode: bubble\n---\nYou are careful.',
  );
  const write = { file_path: path.join(home.project, 'x.txt'), content: 'x' };
  server.addSteps(
    {
      when: { system: 'You are careful.', lastMessage: 'write' },
      toolCalls: [{ name: 'write_file', arguments: write }],
    },
    { when: { system: 'You are careful.' }, text: 'refused' },
    agent('write it', { subagent_type: 'careful' }),
    { text: 'Done.' },
  );
  expect((await run()).code).toBe(0);
  expect(server.requests[2]!.lastMessage).toContain('`Edit(/x.txt)` in `permissions.allow`');
  expect(existsSync(write.file_path)).toBe(false);
});

test('a fork that was interrupted still knows the conversation from which it went out', async () => {
  home.trustProject();
  const id = '6f0e3a52-1111-4222-8333-444455556677';
  server.addSteps(
    { when: { lastMessage: 'side task' }, hold: 'never', text: 'lost' },
    agent('side task', { subagent_type: 'fork', run_in_background: true }),
    { text: 'Started.' },
  );
  const first = startPipedTarn(['--session-id', id, '-p', 'the number is 4711'], {
    home,
    env: server.env,
  });
  await expect.poll(() => server.requests.length).toBe(3);
  first.process.kill('SIGKILL');
  await first.ended;
  const to = /fork-[0-9a-f]{8}/.exec(server.requests.map(it => it.bodyText).join())?.[0];
  server.addSteps(
    { when: { lastMessage: 'go on please' }, text: 'side result' },
    { toolCalls: [{ name: 'send_message', arguments: { to, message: 'go on please' } }] },
    { text: 'Written.' },
    { text: 'Good.' },
  );
  await runTarn(['--resume', id, '-p', 'what now?'], { home, env: server.env });
  const fork = server.requests.find(({ lastMessage }) => lastMessage.includes('go on please'))!;
  expect(fork.bodyText).toContain('the number is 4711');
  expect(fork.bodyText).toContain('side task');
  expect(fork.bodyText).toContain('You are a fork of the agent above');
  expect(server.requests.at(-1)!.bodyText).toContain('side result');
});

test('what an agent watches is told to the agent, which waits for it', async () => {
  home.trustProject();
  server.addSteps(
    {
      when: { lastMessage: 'watch it' },
      toolCalls: [{ name: 'monitor', arguments: { command: 'sleep 1; echo ready' } }],
    },
    { when: { system: WORKER, lastMessage: 'has ended' }, text: 'It is ready now.' },
    { when: { system: WORKER }, times: 3, text: 'Waiting.' },
    agent('watch it'),
    { text: 'Done.' },
  );
  await run('--approval-mode', 'yolo');
  expect(server.requests.at(-1)!.lastMessage).toContain('It is ready now.');
});

test('an agent whose file is written meanwhile can be started, and a broken file is named', async () => {
  home.trustProject();
  home.write('.tarn/agents/broken.md', '---\nname: broken\n---\nNobody says what this one is for.');
  const content = '---\nname: fresh\ndescription: New\n---\nYou are the fresh one.';
  const file_path = path.join(home.project, '.tarn/agents/fresh.md');
  server.addSteps(
    { toolCalls: [{ name: 'write_file', arguments: { file_path, content } }] },
    { when: { system: 'You are the fresh one.' }, text: 'fresh result' },
    agent('try it', { subagent_type: 'fresh' }),
    { text: 'Done.' },
  );
  const { stderr } = await run('--approval-mode', 'yolo');
  expect(server.requests.at(-1)!.bodyText).toContain('fresh result');
  expect(stderr).toContain('broken.md is left out: Validation failed: Description is required');
});
