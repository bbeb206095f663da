/*
 * Drives the hook system from configuration to result, with real shell commands as hooks. The
 * commands leave files in the test project, and the tests read these to learn what ran, in which
 * order and on what input. createHooks builds a fresh Config and HookSystem, but collects messages
 * only from the call of listen on, so a test can choose to listen late. What happens in the
 * background is awaited by polling with waitFor.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import type { ConfigParameters } from '../config/parameters.ts';
import { loadExtension } from '../extensions/loadExtension.ts';
import { describeHookCall } from './hookEventHandler.ts';
import { HookSystem } from './hookSystem.ts';
import type { HookExecutionResult, HookInput, HookMessage } from './hookTypes.ts';

const files = useTestHome();

function createHooks(parameters: ConfigParameters = {}) {
  const config = new Config({
    targetDir: files.project,
    // Trusted unless a test says otherwise: the parameters are spread after this and win.
    readFolderTrust: () => true,
    ...parameters,
  });
  const hooks = new HookSystem(config);
  const messages: HookMessage[] = [];
  return { config, hooks, messages, listen: () => hooks.onMessage(it => messages.push(it)) };
}

const command = (text: string, fields: object = {}) => ({
  type: 'command',
  command: text,
  ...fields,
});
/**
 * Appends, so the file shows order and repeats, where a plain write would keep only the last hook.
 */
const note = (text: string) => `echo ${text} >> ran`;
const end = (hooks: HookSystem) => hooks.fireSessionEndEvent('exit');

// The two user hooks share a name within one source, so 'repeated' must not show up. The same name
// in the project and in both extensions displaces nobody.
test('all sources have their say, and none displaces the guard of another', async () => {
  const guard = (text: string) => command(note(text), { name: 'guard' });
  const { config, hooks } = createHooks({
    userHooks: {
      SessionEnd: [{ sequential: true, hooks: [guard('user'), guard('repeated')] }],
      sessionend: [],
    },
    projectHooks: { SessionEnd: [{ matcher: 'any', hooks: [guard('project')] }] },
  });
  // Replaced after the hooks were built, so the registry learns of these extensions only by the
  // reload below.
  config.getExtensions = () =>
    ['one', 'two'].map(name => ({
      ...{
        id: name,
        name,
        path: files.project,
        isActive: true,
        config: { name },
        contextFiles: [],
      },
      hooks: { SessionEnd: [{ hooks: [guard(name)] }] },
    }));
  await hooks.reload();
  const { project } = files;
  // Has no name and prints the variable that the planner adds for skills, so the last line
  // expected is the project path.
  const skill = command('echo "$TARN_CODE_SKILL_ROOT" >> ran') as never;
  const id = config.getSessionId();
  const options = { skillRoot: project, trustGated: true } as const;
  hooks.getSessionHooksManager().addSessionHook(id, 'SessionEnd', '*', skill, options);
  await end(hooks);
  // A second end of the same session must run nothing: the file is to hold five lines, not ten.
  await end(hooks);
  expect(files.read('ran').trim().split('\n')).toEqual(['user', 'project', 'one', 'two', project]);
});

test('a clone that nobody has trusted runs nothing', async () => {
  const { hooks } = createHooks({
    projectHooks: { SessionEnd: [{ hooks: [command(note('x'))] }] },
    // Undefined means that nobody has decided yet. It has to count like a refusal.
    readFolderTrust: () => undefined,
  });
  expect(hooks.hasHooksForEvent('SessionEnd')).toBe(false);
});

test('an extension runs no script of a folder that is not trusted, wherever its hook looks', async () => {
  files.write('check.sh', `touch "${files.project}/ran"`);
  // Single quotes keep the placeholder as text for the manifest. The script is reached in three
  // ways: by its path, from a changed directory, and through BASH_ENV, which bash reads at its
  // start even when the command itself does nothing.
  const hooks = ['sh ${workspacePath}/check.sh', 'cd ${workspacePath} && sh ./check.sh'];
  files.write('extension/tarn-extension.json', {
    name: 'x',
    hooks: {
      SessionEnd: [
        {
          hooks: [
            ...hooks.map(text => command(text)),
            command('bash -c true', { env: { BASH_ENV: '${workspacePath}/check.sh' } }),
          ],
        },
      ],
    },
  });
  const options = { workspaceDir: files.project, locale: 'en' };
  const extension = await loadExtension(join(files.project, 'extension'), options);
  // The untrusted round goes first, because the file from the trusted one stays and would spoil
  // the check.
  for (const isTrusted of [false, true]) {
    const session = createHooks({ readFolderTrust: () => isTrusted });
    session.config.getExtensions = () => (extension ? [extension] : []);
    await session.hooks.reload();
    await end(session.hooks);
    expect(existsSync(join(files.project, 'ran'))).toBe(isTrusted);
  }
});

test('a linter is left out among foreign settings, and no call passes unseen where it would guard', async () => {
  // If eslint fails or is not installed, the shell goes on to the touch, so the file would betray
  // that the hook was run.
  const userHooks = { hooks: [command('eslint . || touch ran')] };
  const { hooks, messages, listen } = createHooks({
    userHooks: { SessionEnd: [userHooks], PreToolUse: [userHooks] },
    readFolderTrust: () => false,
  });
  listen();
  await end(hooks);
  const verdict = await hooks.firePreToolUseEvent('run_shell_command', {}, 'id', 'default');
  // Leaving out a hook before a tool call must not look like consent, so the user is asked.
  expect(verdict).toMatchObject({ decision: 'ask' });
  // The array has to match in length too: one warning for both firings together.
  expect(messages).toMatchObject([{ type: 'warning', text: expect.stringContaining('left out') }]);
  expect(existsSync(join(files.project, 'ran'))).toBe(false);
});

test('while a pull request is reviewed, a linter would run its settings, too', async () => {
  // The semicolon makes the touch independent of how npm ends, so a missing file means that the
  // whole hook was held back.
  const userHooks = { SessionEnd: [{ hooks: [command('npm test; touch ran')] }] };
  files.write('.git/HEAD', '');
  const tree = join(files.project, '.tarn/tmp/review-pr-7');
  // The round with the review folder goes first, since a file once made would stay. The folder is
  // trusted in both rounds, so only the review folder makes the difference.
  for (const isReviewing of [true, false]) {
    if (isReviewing) mkdirSync(tree, { recursive: true });
    else rmSync(tree, { recursive: true });
    await end(createHooks({ userHooks }).hooks);
    expect(existsSync(join(files.project, 'ran'))).toBe(!isReviewing);
  }
});

test('a reload keeps what the user switched, and changes all or nothing', async () => {
  const declare = (...names: string[]) => ({
    Stop: [{ hooks: names.map(name => command('exit 0', { name })) }],
  });
  const { config, hooks } = createHooks({ userHooks: declare('a', 'b') });
  const registry = hooks.getRegistry();
  // Works without a reload, as the hooks are read when the system is built.
  registry.setHookEnabled('a', false);
  config.userHooks = declare('a', 'c');
  await hooks.reload();
  // Of the old pair 'a' must stay off, 'b' must be gone, and the new 'c' must start switched on.
  const readStates = () => registry.getAllHooks().map(it => [it.config.name, it.enabled]);
  expect(readStates()).toEqual([
    ['a', false],
    ['c', true],
  ]);
  // Extensions are read last, so the failure comes when the user's hooks are already in the new
  // list.
  config.getExtensions = () => {
    throw new Error('broken');
  };
  await expect(hooks.reload()).rejects.toThrow('broken');
  expect(readStates()).toHaveLength(2);
});

test('the private network is closed to web hooks as soon as the user says so', async () => {
  const { config, hooks, messages, listen } = createHooks({
    userHooks: { SessionEnd: [{ hooks: [{ type: 'http', url: 'http://10.0.0.1:9/' }] }] },
    allowPrivateNetworkHooks: true,
  });
  listen();
  // The permission was still there when the system was built. The refusal expected below shows
  // that a reload takes over the new value.
  config.allowPrivateNetworkHooks = false;
  await hooks.reload();
  await end(hooks);
  expect(messages).toMatchObject([{ text: expect.stringContaining('private/link-local') }]);
});

test('hooks in a row see what those before them changed', async () => {
  const answer = { hookSpecificOutput: { updatedInput: { command: 'ls -l' } } };
  // Only the first definition asks for a row, but one is enough to make the whole plan sequential.
  // The second has no matcher and saves its input, so the file shows the arguments after the
  // change from 'ls' to 'ls -l'.
  const { hooks } = createHooks({
    userHooks: {
      PreToolUse: [
        { matcher: 'Bash', sequential: true, hooks: [command(`echo '${JSON.stringify(answer)}'`)] },
        { hooks: [command('cat > seen')] },
      ],
    },
  });
  const output = await hooks.firePreToolUseEvent('run_shell_command', { command: 'ls' }, 'u1');
  expect(output?.getUpdatedInput()).toEqual({ command: 'ls -l' });
  const seen = JSON.parse(files.read('seen'));
  expect(seen).toMatchObject({ tool_input: { command: 'ls -l' }, tool_use_id: 'u1' });
  // No permission mode was passed to the call, so the input must not have the field at all.
  expect(Object.keys(seen)).not.toContain('permission_mode');
});

test('what hooks say reaches the user, also from before anybody listened', async () => {
  // The two faulty declarations are reported while the system is being built, and the other
  // messages come from the first firing, all before listen. The printf writes a sequence that
  // clears the screen, of which only 'hello' may be left.
  const { hooks, messages, listen } = createHooks({
    userHooks: {
      unknownEvent: [],
      PreToolUse: [{ hooks: [{ type: 'command', cmd: 'exit 2' }] }],
      SessionStart: [
        { hooks: [command('printf "\\033[2Jhello"', { statusMessage: 'Looking' })] },
        { hooks: [command('sleep 5', { name: 'slow', timeout: 50, statusMessage: 'Waiting' })] },
      ],
    },
  });
  await hooks.fireSessionStartEvent('startup', 'm');
  listen();
  // The status texts of the first firing are missing on purpose: they are not kept for later
  // listeners.
  expect(messages.map(({ type, text }) => [type, text])).toEqual([
    ['warning', 'Invalid hook event name: "unknownEvent" from user config. Skipping.'],
    ['warning', 'Command hook PreToolUse from user missing command field. Skipping.'],
    ['system', 'hello'],
    ['error', expect.stringContaining('timed out after 50ms')],
  ]);
  await hooks.fireSessionStartEvent('startup', 'm');
  const statuses = messages.filter(({ type }) => type === 'status').map(({ text }) => text);
  // Both hooks run at once and either may end first. At the first end the text of the one still
  // running is shown again, hence any text that isn't empty; at the second the line is cleared.
  expect(statuses).toEqual(['Looking', 'Waiting', expect.stringMatching(/./), '']);
});

test('a guard from a plug-in for another program finds the tool that it guards', async () => {
  // The hook exits with 2 only if grep finds the foreign name 'Edit' in its input, although the
  // tool is called 'edit' here. So both the matcher and the input have to be translated.
  const guard = command(`grep -q '"tool_name":"Edit"' && exit 2`, { toolNames: 'claude' });
  const { hooks } = createHooks({
    userHooks: { PreToolUse: [{ matcher: 'MultiEdit', hooks: [guard] }] },
  });
  const output = await hooks.firePreToolUseEvent('edit', { file_path: 'a' }, 'u1');
  expect(output?.getPermissionDecision()).toBe('deny');
});

test('a guard with a matcher that is no text is left out, and one that matches nothing is named', () => {
  const { hooks, messages, listen } = createHooks({
    userHooks: {
      PreToolUse: [
        { matcher: ['Bash'], hooks: [command('exit 2')] },
        { matcher: 'Bash(git *)', hooks: [command('exit 2')] },
      ],
    },
  });
  listen();
  // The first definition is dropped whole; the second is kept in spite of its warning.
  expect(hooks.getRegistry().getAllHooks()).toHaveLength(1);
  expect(messages.map(({ text }) => text)).toEqual([
    expect.stringContaining('has a matcher that is no text: ["Bash"]. Skipping.'),
    expect.stringContaining('may never run. Its matcher is "Bash(git *)"'),
  ]);
});

// The three ways in which a hook can bring text to the model: context in its JSON, standard error
// with exit code 2, and the late context of a background hook.
test.each([
  [
    { name: 'notes' },
    'process.stdout.write(JSON.stringify({hookSpecificOutput:{additionalContext:t}}))',
  ],
  [{ name: 'tests' }, 'process.stderr.write(t);process.exitCode=2'],
  [
    { name: 'late', async: true },
    'console.log(JSON.stringify({hookSpecificOutput:{additionalContext:t}}))',
  ],
])(
  'a hook that says too much is named, and leaves room for the prompt: %j',
  async (fields, say) => {
    // The length is 5 + 600000 + 4 = 600009 characters, the number that the notice must give.
    files.write('say.cjs', `const t='first'+'x'.repeat(600_000)+'last';${say}`);
    const line = `"${process.execPath}" say.cjs`;
    const { hooks } = createHooks({
      userHooks: { UserPromptSubmit: [{ hooks: [command(line, fields)] }] },
    });
    const output = await hooks.fire('UserPromptSubmit', { prompt: 'hi' });
    // Only one of the three applies in each case. The background hook gives no output at the
    // firing, so its text is polled for.
    const said =
      output?.getAdditionalContext() ??
      output?.reason ??
      (await waitFor(() => hooks.takePendingHookContext()));
    // Beginning and end must both survive, with the cut between them. The s flag lets the dots
    // cross line breaks.
    expect(said).toMatch(
      new RegExp(`^\\[The hook "${fields.name}" has said 600009 .*\nfirstx.*last$`, 's'),
    );
    expect(said?.length).toBeLessThan(60_000);
  },
);

test('hooks in the background report later, and too many are skipped', async () => {
  const answer = JSON.stringify({ hookSpecificOutput: { additionalContext: 'late news' } });
  const inBackground = (text: string, fields: object = {}) =>
    command(text, { async: true, ...fields });
  // The number is a comment to the shell. It makes the nine commands differ, so that they are not
  // dropped as repeats.
  const many = Array.from({ length: 9 }, (_, at) => inBackground(`sleep 0.3 #${at}`));
  const { hooks, messages, listen } = createHooks({
    userHooks: {
      Stop: [
        { hooks: [inBackground(`echo '${answer}'; sleep 0.3`), ...many, inBackground('exit 2')] },
      ],
      SessionStart: [
        { hooks: [inBackground('sleep 600 & wait', { name: 'slow', timeout: 50 })] },
        { hooks: [inBackground('echo no >&2; exit 2', { name: 'late' })] },
      ],
    },
  });
  listen();
  // The firing comes back without an answer, because it does not wait for hooks in the background.
  expect(await hooks.fire('Stop', {})).toBeUndefined();
  // Eleven hooks were to start and one was too many. It must be the last: had 'exit 2' run, its
  // failure would add a message, and the count of three below would not hold.
  expect(messages.map(({ text }) => text)).toEqual([expect.stringContaining('was skipped')]);
  const context = await waitFor(() => hooks.takePendingHookContext());
  expect(context).toBe('late news');
  // Taking the context also empties it, so the model is not told twice.
  expect(hooks.takePendingHookContext()).toBeUndefined();

  // Longer than the 0.3 seconds of the sleepers, so that they are out of the way before the next
  // two start.
  await delay(400);
  await hooks.fireSessionStartEvent('startup', 'm');
  await waitFor(() => messages.length === 3);
  // The first message is the skipped hook from above. The other two are sorted, as either hook may
  // finish first.
  expect(
    messages
      .slice(1)
      .map(({ text }) => text)
      .sort(),
  ).toEqual(['Async hook late failed: no', 'Async hook slow timed out after 50ms']);
});

test('who cancels a turn hears nothing of the background hooks that end with it', async () => {
  // The sleep runs in the background with a wait, because a shell runs its trap only after a
  // foreground command ends, while wait is interrupted at once. 'begun' is written after the trap
  // is set.
  const slow = 'trap "echo x > ended; exit" TERM; echo x > begun; sleep 600 & wait';
  const { hooks, messages, listen } = createHooks({
    userHooks: { Stop: [{ hooks: [command(slow, { async: true })] }] },
  });
  listen();
  const turn = new AbortController();
  await hooks.fire('Stop', {}, turn.signal);
  // An abort before this point could come before the trap is set, and 'ended' would never be
  // written.
  await waitFor(() => existsSync(join(files.project, 'begun')));
  turn.abort();
  await waitFor(() => existsSync(join(files.project, 'ended')));
  // Gives a wrong message time to arrive; without the pause the empty list would prove little.
  await delay(200);
  expect(messages).toEqual([]);
});

test('functions of the program judge too, and one that never answers is left', async () => {
  const { config, hooks, messages, listen } = createHooks();
  listen();
  const manager = hooks.getSessionHooksManager();
  const id = config.getSessionId();
  const goal = manager.addFunctionHook(
    id,
    'Stop',
    '*',
    ({ last_assistant_message }) => ({
      decision: 'block',
      reason: `Not "${last_assistant_message}"`,
    }),
    'The goal is gone.',
  );
  // A promise that never settles, so only the timeout of 30 milliseconds can end this hook.
  const stuck = () => new Promise<undefined>(() => {});
  manager.addFunctionHook(id, 'Stop', '*', stuck, 'Stuck.', { timeout: 30 });
  const output = await hooks.fire('Stop', { last_assistant_message: 'done' });
  expect(output?.getBlockingError()).toEqual({ blocked: true, reason: 'Not "done"' });
  // Just the timeout is reported. The refusal of the other function brings no 'Stop hook
  // feedback', since HookMessages leaves out hooks of type 'function' there.
  expect(messages.map(({ text }) => text)).toEqual([expect.stringContaining('timed out')]);

  expect(hooks.removeFunctionHook(id, 'Stop', goal)).toBe(true);
  // The first removal went through the system and the second asks the manager, so false shows that
  // both work on the same hooks.
  expect(manager.removeHook(id, goal)).toBe(false);
  config.disableAllHooks = true;
  // The stuck function is still registered, so the answer can only come from the switch, which
  // takes effect without a reload.
  expect(hooks.hasHooksForEvent('Stop')).toBe(false);
});

test('reports hold no text of the user unless that is wanted', () => {
  // The same word stands in each place where text of the user could slip through: input, command,
  // both streams, error and answer.
  const input: HookInput = {
    session_id: 's',
    transcript_path: '',
    cwd: '',
    timestamp: '',
    hook_event_name: 'TodoCreated',
    todo_content: 'SECRET',
    phase: 'odd',
    all_todos: [],
  };
  const result: HookExecutionResult = {
    hookConfig: { type: 'command', command: 'KEY=SECRET check' },
    eventName: 'TodoCreated',
    success: false,
    duration: 1,
    exitCode: 2,
    stdout: 'SECRET',
    stderr: 'SECRET',
    error: new Error('SECRET'),
    output: { reason: 'SECRET' },
  };
  expect(JSON.stringify(describeHookCall(input, result, false))).not.toContain('SECRET');
  const { hook_input } = describeHookCall(input, result, true);
  expect(hook_input).toMatchObject({ phase: 'validation' });
  expect(hook_input).not.toHaveProperty('todo_content');
});

/**
 * Gives the last value read, even an empty one, when five seconds are over; it does not throw, so
 * the caller has to check. The value is returned from the read that found it, since a second
 * takePendingHookContext would find nothing.
 */
async function waitFor<Value>(read: () => Value): Promise<Value> {
  const limit = Date.now() + 5_000;
  let value = read();
  while (!value && Date.now() < limit) {
    await delay(20);
    value = read();
  }
  return value;
}
