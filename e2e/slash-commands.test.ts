/*
 * Checks slash commands as the user meets them, in runs for one prompt and in a real terminal
 * against a scripted model server. The one-shot tests go through ask and compare exit code and
 * output, while the terminal tests type, wait for text on the screen and only then press the next
 * key. Model answers are queued with addSteps before the prompt that uses them, and
 * server.requests afterwards shows what the model was told. The tests that change folder also look
 * at child processes and files, since a permission or a tool server leaves its traces there.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false, trusted: false });

/**
 * Each call is a new process with the same home, so whatever one call saves, the next one finds.
 * Without env the program learns nothing of the model server.
 */
const ask = (prompt: string, env: Record<string, string> = {}) =>
  runTarn(['-p', prompt], { home, env });

test('a command answers without a key and asks no model', async () => {
  home.write(`${home.tarnHome}/settings.json`, {
    model: { name: 'own-model' },
    modelProviders: { openai: [{ id: 'own-model' }, { id: 'quick' }] },
    fastModel: 'quick',
  });
  // Only the address is passed on. A request sent by mistake would thus still arrive at the server
  // and fail the check for no requests.
  const result = await ask('/about', { OPENAI_BASE_URL: server.env.OPENAI_BASE_URL });
  expect(result).toMatchObject({ code: 0, stderr: '' });
  expect(result.stdout).toMatch(/^Tarn Code v\d+\.\d+\.\d+.*\n/);
  expect(result.stdout).toContain('\nModel: own-model\nFast Model: quick\n');
  expect(result.stdout).toContain(`\nPlatform: ${process.platform} ${process.arch} (`);
  // Exactly one newline ends the output: the character before the last one must be something else.
  expect(result.stdout).toMatch(/[^\n]\n$/);
  expect(server.requests).toEqual([]);
});

test('an unknown command is refused in the language of the user', async () => {
  const german = {
    code: 1,
    stdout: '',
    stderr: 'Unbekannter Befehl: /nosuch. /help zeigt alle.\n',
  };
  // The variable alone is enough to choose German. Below, the settings say German and the variable
  // French, and German still comes out, so the settings win.
  expect(await ask('/nosuch', { TARN_CODE_LANG: 'de' })).toEqual({ ...german, signal: null });
  home.write(`${home.tarnHome}/settings.json`, { general: { language: 'de' } });
  expect(await ask('/nosuch', { TARN_CODE_LANG: 'fr' })).toMatchObject(german);
});

// The slash alone does not make a command: "/tmp" followed by more words has to arrive in the
// request unchanged.
test('a text that begins with a folder reaches the model as typed', async () => {
  server.addSteps({ text: 'Clean it up.' });
  const result = await ask('/tmp is full, why?', server.env);
  expect(result).toMatchObject({ code: 0, stdout: 'Clean it up.\n' });
  expect(server.requests[0]?.bodyText).toContain('/tmp is full, why?');
});

// The number is the exit code. It also selects the stream: the failing /recap must explain itself
// on stderr, the other two answer on stdout.
test.each([
  ['/recap', 1, 'No model is set up'],
  ['/context', 0, 'tokens used'],
  ['/model', 0, 'Model: not set'],
])('%s without a model', async (command, code, text) => {
  const result = await ask(command);
  expect(result).toMatchObject({
    code,
    [code === 0 ? 'stdout' : 'stderr']: expect.stringContaining(text),
  });
});

test('a theme can be chosen without a screen, if there is one of that name', async () => {
  // The refusal has to name a theme that does exist, here the one chosen next.
  expect(await ask('/theme Nope')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('Dracula'),
  });
  expect(await ask('/theme Dracula')).toMatchObject({ code: 0, stdout: 'Theme: Dracula\n' });
  // This is another process, so the name can only come from what the call before has saved.
  expect(await ask('/theme')).toMatchObject({ code: 0, stdout: 'Theme: Dracula\n' });
});

test('Return takes the marked command of the list that a slash opens', async () => {
  home.trustProject();
  const terminal = startTarn([], { home, env: server.env });
  await terminal.waitForText('Type a');
  await terminal.type('/');
  // Return takes whichever entry is marked, so the mark has to be on the screen before the key is
  // pressed.
  await terminal.waitForText('❯ about');
  terminal.press('enter');
  await terminal.waitForText('> /about');
  // The first Return only put the command into the prompt; this second one sends it.
  terminal.press('enter');
  await terminal.waitForText(/Runtime +Node\.js/);
  await terminal.close();
});

test('a session that has moved says where it can be continued', async () => {
  home.trustProject();
  // The blank in the folder's name matters at the end, where the printed cd line must put the path
  // in quotes. Writing a file creates the folder.
  home.write('sub folder/file', '');
  server.addSteps({ text: 'One.' });
  // With 200 columns the long path and the resume command are less likely to be broken over two
  // lines, which the comparison at the end could not match.
  const terminal = startTarn([], { home, env: server.env, columns: 200 });
  await terminal.waitForText('Type a');
  await terminal.type('hi\n');
  await terminal.waitForText('One.');
  await terminal.type('/cd su');
  await terminal.waitForText('❯ sub folder/');
  // Tab completes "su" to the whole folder name without sending it; the newline after the wait
  // sends it.
  await terminal.type('\t');
  await terminal.waitForText('> /cd sub folder/');
  await terminal.type('\n');
  await terminal.waitForText('Now working in');
  await terminal.type('/quit\n');
  await terminal.exit();
  expect(terminal.screen().lines.join('\n')).toContain(
    `\ncd '${home.project}/sub folder'\nnode ${tarnProgram} --resume `,
  );
  await terminal.close();
});

test('a session that goes on in another project leaves behind what the last one has brought', async () => {
  const other = path.join(home.home, 'other');
  // Both name the same command, which may well be another program there.
  const notes = { command: process.execPath, args: [toolServerProgram] };
  // Both projects get the same kinds of things under different names, so that whatever shows up
  // later can be traced to the project it came from.
  for (const [folder, name] of [
    [home.project, 'first'],
    [other, 'second'],
  ] as const) {
    const hook = { type: 'command', command: `echo hook of the ${name}` };
    home.write(path.join(folder, '.tarn/settings.json'), {
      hooks: { UserPromptSubmit: [{ hooks: [hook] }] },
      permissions: { allow: [`Bash(mkdir ${name})`] },
    });
    const agent = `---\nname: ${name}-agent\ndescription: Helps the ${name}\n---\nHelp with what you are asked.`;
    home.write(path.join(folder, `.tarn/agents/${name}.md`), agent);
    // The skill is the agent's text with the first "-agent" cut out, so "first-agent" becomes
    // "first".
    home.write(path.join(folder, `.tarn/skills/${name}/SKILL.md`), agent.replace('-agent', ''));
    home.write(path.join(folder, '.mcp.json'), { mcpServers: { notes } });
  }
  home.write(path.join(home.tarnHome, 'trusted-folders.json'), {
    [home.project]: 'TRUST',
    [other]: 'TRUST',
  });
  // Approves the server before the terminal starts. The same name in the other project still
  // raises a question there.
  await runTarn(['mcp', 'approve', 'notes'], { home, env: server.env });
  const mkdir = (name: string) => ({
    toolCalls: [{ name: 'run_shell_command', arguments: { command: `mkdir ${name}` } }],
  });
  // Both calls are made in the second project. Its own rule allows "mkdir second", which runs
  // unasked, while "mkdir first" was allowed only in the first project and must raise the
  // question.
  server.addSteps(mkdir('second'), mkdir('first'), { text: 'Done.' });
  const terminal = startTarn([], { home, env: server.env, columns: 120, rows: 40 });
  await terminal.waitForText('Type a');
  // Recognizes tool servers by the program in their command line, among the children of this
  // terminal only.
  const findServers = () =>
    terminal.childProcesses().filter(({ command }) => command.includes(toolServerProgram));
  await expect.poll(findServers, { timeout: 10_000 }).toHaveLength(1);
  await terminal.type(`/cd ${other}\n`);
  await terminal.waitForText('May it start?');
  // The server of the first project has to be gone while the question for the second is still
  // open.
  await expect.poll(findServers, { timeout: 10_000 }).toEqual([]);
  // The question takes no keys that may be meant for the prompt.
  await new Promise(resolve => setTimeout(resolve, 500));
  terminal.press('up');
  terminal.press('up');
  await terminal.waitForText('❯ 1. Allow it');
  terminal.press('enter');
  await expect.poll(findServers, { timeout: 10_000 }).toHaveLength(1);
  await terminal.waitForText('Type a');
  // The user has agreed to both by now.
  for (const folder of [home.project, other]) {
    // Remembers the process numbers from before the move. The list [false] then means one server
    // that was not among them; an empty list, or the old process still running, keeps the poll
    // waiting.
    const last = findServers().map(({ pid }) => pid);
    await terminal.type(`/cd ${folder}\n`);
    await expect
      .poll(() => findServers().map(({ pid }) => last.includes(pid)), { timeout: 10_000 })
      .toEqual([false]);
  }

  await terminal.type('make folders\n');
  await terminal.waitForText('Run this command?');
  // The question on the screen is for the second call, so by now the allowed first one has run.
  expect(existsSync(path.join(other, 'second'))).toBe(true);
  const screen = terminal.screen().lines.join('\n');
  for (const text of [' mkdir first', 'hook of the second']) expect(screen).toContain(text);
  expect(screen).not.toContain('hook of the first');
  // Changing folders asks no model, so the first request is the one for "make folders". It must
  // tell the model what it can no longer use.
  const { lastMessage, body } = server.requests[0]!;
  expect(lastMessage).toContain('no longer available. Do not invoke');
  const tools = JSON.stringify(body.tools);
  // Compares both at once, so that a failure shows which of the two descriptions is wrong.
  expect([tools.includes('Helps the second'), tools.includes('Helps the first')]).toEqual([
    true,
    false,
  ]);
  await terminal.close();
});

test('a project that nobody has trusted brings nothing into a session that comes to it', async () => {
  home.trustProject();
  const other = path.join(home.home, 'other');
  const notes = { command: process.execPath, args: [toolServerProgram] };
  home.write(path.join(home.tarnHome, 'settings.json'), { mcpServers: { own: notes } });
  // The hook would leave a file outside both projects, which makes even a hidden run visible.
  const hook = { type: 'command', command: `touch ${home.home}/hooked` };
  home.write(path.join(other, '.tarn/settings.json'), {
    hooks: { UserPromptSubmit: [{ hooks: [hook] }] },
    permissions: { allow: ['Bash(mkdir *)'] },
    mcpServers: { foreign: { ...notes, args: [toolServerProgram, '{"toolCount":1}'] } },
  });
  const run = { command: 'mkdir new' };
  server.addSteps({ toolCalls: [{ name: 'run_shell_command', arguments: run }] });
  // Even with -y the question must appear after the move, and neither that flag nor the folder's
  // own "mkdir *" rule may answer it.
  const terminal = startTarn(['-y'], { home, env: server.env, columns: 120, rows: 40 });
  await terminal.waitForText('Type a');
  const countServers = () =>
    terminal.childProcesses().filter(({ command }) => command.includes(toolServerProgram)).length;
  await expect.poll(countServers, { timeout: 10_000 }).toBe(1);
  await terminal.type(`/cd ${other}\n`);
  await terminal.waitForText('This folder is not trusted');
  await terminal.type('make a folder\n');
  await terminal.waitForText('Run this command?');
  // The prompt has been sent and answered with a tool call by now, so a hook on it would already
  // have run.
  expect(existsSync(path.join(home.home, 'hooked'))).toBe(false);
  // The one server left is the user's own from the home settings; a second would be the one the
  // folder names.
  expect(countServers()).toBe(1);
  expect(server.requests[0]!.bodyText).toContain('mcp__own__');
  expect(server.requests[0]!.bodyText).not.toContain('mcp__foreign__');
  await terminal.close();
});

test('a recap waits for the answer, and for a conversation that needs one', async () => {
  home.trustProject();
  // The held step stops after "Two" until release is called. The last step is reserved for a
  // request whose system text asks for a recap, so the normal turns do not use it up.
  server.addSteps(
    { text: 'One.' },
    { pieces: [{ text: 'Two' }, { hold: 'answer' }, { text: ' done.' }] },
    { when: { system: 'Write a recap' }, text: 'You said hello twice.' },
  );
  const terminal = startTarn([], { home, env: server.env });
  await terminal.waitForText('Type a');
  await terminal.type('hello\n');
  await terminal.waitForText('One.');
  // The turn ends a moment after its last word.
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('esc to cancel'));
  // One exchange is too little for a recap. After the second, the same command succeeds.
  await terminal.type('/recap\n');
  await terminal.waitForText('Not enough conversation');
  await terminal.type('hello again\n');
  await terminal.waitForText('Two');
  await terminal.type('/recap\n');
  await terminal.waitForText('while another operation is in progress');
  server.release('answer');
  await terminal.waitForText('Two done.');
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('esc to cancel'));
  await terminal.type('/recap\n');
  await terminal.waitForText('※ You said hello twice.');
  await terminal.close();
});

// One case is a plain prompt, the other a shell command marked with "!". Both must wait behind the
// open question.
test.each(['and a file', '!touch file'])(
  '%s, sent while a question stands there, says that it waits',
  async prompt => {
    home.trustProject();
    server.addSteps({
      toolCalls: [{ name: 'run_shell_command', arguments: { command: 'mkdir new' } }],
    });
    const terminal = startTarn([], { home, env: server.env });
    await terminal.waitForText('Type a');
    await terminal.type('make a folder\n');
    await terminal.waitForText('Run this command?');
    await terminal.type(prompt);
    // The text must stand in the prompt before the newline follows, so that the newline sends it.
    await terminal.waitForText(`> ${prompt}`);
    await terminal.type('\n');
    await terminal.waitForText(`Waits for your answer: ${prompt}`);
    // The newline must not have been taken as consent to the command in question.
    expect(existsSync(path.join(home.project, 'new'))).toBe(false);
    await terminal.close();
  },
);
