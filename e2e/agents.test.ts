/** Agents that work for the conversation, as the model and the user meet them. */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ModelRequest } from '@tarn-code/testkit/modelServer/scriptTypes';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { takeWindow } from './support/lastingPrograms.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';

// The project starts without a git repository. The one test below that needs one, for a worktree,
// makes it itself.
useModelAndHome({ git: false });

/**
 * Builds the tool call by which the model starts an agent. The prompt doubles as the description,
 * so one short phrase both identifies the agent on the screen and lets a step match its first
 * request by lastMessage. Whatever is in more is spread last, so it can add a type or
 * run_in_background and would win over the defaults.
 */
const agent = (prompt: string, more: object = {}) => ({
  name: 'agent',
  arguments: { description: prompt, prompt, ...more },
});
/**
 * The path is absolute, so where the file lands does not depend on the folder an agent works in.
 * Tests about that folder pass bare names instead.
 */
const write = (file: string) => ({
  name: 'write_file',
  arguments: { file_path: path.join(home.project, file), content: 'new' },
});

test('agents of one answer work side by side, and only their results come back', async () => {
  const terminal = await takeWindow();
  const names = ['one', 'two', 'three'];
  for (const name of names) {
    // Each agent needs two answers: a search when its prompt is the last message, then its result
    // when the search has found nothing. The second step also matches the prompt in the body,
    // because the "No files" message is the same for all three. The shared hold keeps back every
    // first answer until one release.
    server.addSteps(
      {
        when: { lastMessage: `look for ${name}` },
        hold: 'all',
        toolCalls: [{ name: 'glob', arguments: { pattern: `${name}-*.step` } }],
      },
      { when: { body: `look for ${name}`, lastMessage: 'No files' }, text: `found ${name}` },
    );
  }
  // Steps without a condition are meant for the main conversation, here its first answer with
  // three calls and then its closing words.
  server.addSteps(
    { toolCalls: names.map(name => agent(`look for ${name}`, { subagent_type: 'Explore' })) },
    { text: 'All there.' },
  );
  await terminal.type('go\n');
  // None of them waits for another one.
  await expect.poll(() => server.requests.length).toBe(4);
  // No agent has had an answer up to here, so the four requests are the main one and the first of
  // each agent. Had the agents run one after the other, the count would have stayed at two.
  server.release('all');
  await terminal.waitForText('All there.');
  // The screen already shows the closing words, so the last request is the one that brought the
  // results to the main model. The text ".step" occurs only in the search patterns, so its absence
  // shows that the agents' own calls stay out of the conversation.
  const last = server.requests.at(-1)!;
  for (const name of names) expect(last.bodyText).toContain(`found ${name}`);
  expect(last.bodyText).not.toContain('.step');
  // Request 0 is the main one, so request 1 belongs to one of the agents. Explore gets only tools
  // that look and none that write or run commands. The names are sorted since their order does not
  // matter here.
  const tools = server.requests[1]!.body.tools?.map(tool => tool.function?.name);
  expect(tools?.toSorted()).toEqual(['glob', 'grep_search', 'list_directory', 'read_file']);
});

test('the question that is read stays when another one comes', async () => {
  const terminal = await openTarn();
  const run = (command: string) => ({
    toolCalls: [{ name: 'run_shell_command', arguments: { command, is_background: false } }],
  });
  // Two shell questions have to overlap. The agent in the background asks first, while the second
  // answer of the main model is held until the user is in the middle of a reply.
  server.addSteps(
    { when: { lastMessage: 'side task' }, ...run('touch asked-first') },
    { when: { body: 'side task', lastMessage: 'use ls' }, text: 'refused' },
    { toolCalls: [agent('side task', { run_in_background: true })] },
    { hold: 'second', ...run('touch asked-second') },
  );
  await terminal.type('hand it on\n');
  await terminal.waitForText('touch asked-first');
  await letKeyboardRest();
  terminal.press('2');
  await terminal.waitForText('What to do instead');
  // The reply is split on purpose: "use" is typed before the second question arrives and " ls"
  // after it. If the new question took over the screen or the keyboard, the two halves would not
  // end up in one text.
  await terminal.type('use');
  server.release('second');
  await terminal.waitForText('? Bash');
  await terminal.type(' ls\n');
  await terminal.waitForText('touch asked-second');
  // Only the joined words "use ls" match, as the last message of the agent's next request. That
  // proves that both halves went to the first question.
  await expect
    .poll(() => server.requests.some(({ lastMessage }) => lastMessage.includes('use ls')))
    .toBe(true);
});

test('an agent whose provider is busy says so', async () => {
  const terminal = await takeWindow();
  const headers = { 'retry-after': '40' };
  // The provider turns the agent down with status 429 and asks for 40 seconds of patience in
  // retry-after. That number has to reach the screen, although the agent and not the main
  // conversation is waiting.
  server.addSteps(
    { when: { lastMessage: 'side task' }, status: 429, headers, error: { message: 'Too many' } },
    { toolCalls: [agent('side task')] },
  );
  await terminal.type('hand it on\n');
  // The expected text stops after the slash, so the test does not depend on how many attempts are
  // allowed.
  await terminal.waitForText('Retrying in 40 seconds… (attempt 1/');
  terminal.press('escape');
});

test('a run without a screen waits for its agents, of which no more work at once than may', async () => {
  // The first agent is held and the second is not, so with room for only one the second can be
  // late for no reason but the limit. The three plain texts after the calls answer the main model:
  // once after the start, then once for each result that comes in.
  server.addSteps(
    { when: { lastMessage: 'first task' }, hold: 'first', text: 'first result' },
    { when: { lastMessage: 'second task' }, text: 'second result' },
    {
      toolCalls: [
        agent('first task', { run_in_background: true }),
        agent('second task', { run_in_background: true }),
      ],
    },
    { text: 'Waiting.' },
    { text: 'One more.' },
    { text: 'Done.' },
  );
  const env = { ...server.env, TARN_CODE_MAX_BACKGROUND_AGENTS: '1' };
  const run = runTarn(['-p', 'go'], { home, env });
  // The three requests are the first of the main conversation, the one of the first agent, and the
  // main one that follows the start of both. A second agent at work would show up as a request
  // with its own prompt, which the next check rules out.
  await expect.poll(() => server.requests.length).toBe(3);
  expect(server.requests.some(({ lastMessage }) => lastMessage.includes('second task'))).toBe(
    false,
  );
  server.release('first');
  expect((await run).code).toBe(0);
  const body = server.requests.at(-1)!.bodyText;
  // Splitting at a text that occurs once gives two parts. So each result must be in the last
  // request, and must not have been delivered twice.
  for (const result of ['first result', 'second result']) {
    expect(body.split(result)).toHaveLength(2);
  }
});

test('who starts a run reads which call of an agent needed an approval', async () => {
  const command = { command: 'touch refused' };
  // The agent asks for a command that nobody can approve in a run without a screen. It hears
  // "needs the user" as the result of its call and gives up in words, which the main model then
  // sums up.
  server.addSteps(
    {
      when: { lastMessage: 'touch it' },
      toolCalls: [{ name: 'run_shell_command', arguments: command }],
    },
    { when: { lastMessage: 'needs the user' }, text: 'I may not.' },
    { toolCalls: [agent('touch it')] },
    { text: 'Not done.' },
  );
  const { stdout, stderr } = await runTarn(['-p', 'go'], { home, env: server.env });
  // The answer on stdout stays exactly the words of the model, so that it can be piped on. The
  // hint about the approval goes to stderr.
  expect(stdout).toBe('Not done.\n');
  expect(stderr).toContain('Tool "run_shell_command" requires user approval');
});

test('in plan mode no agent changes anything, whatever its definition says', async () => {
  // The definition asks for yolo, the loosest mode, while the run is started in plan mode. The
  // mode of the session has to win.
  home.write(
    '.tarn/agents/bold.md',
    '---\nname: bold\ndescription: Writes\napprovalMode: yolo\n---\nWrite whatever you are told to.',
  );
  server.addSteps(
    { when: { lastMessage: 'write it' }, toolCalls: [write('plan.txt')] },
    { when: { lastMessage: 'plan mode is on' }, text: 'refused' },
    { toolCalls: [agent('write it', { subagent_type: 'bold' })] },
    { text: 'Done.' },
  );
  await runTarn(['--approval-mode', 'plan', '-p', 'go'], { home, env: server.env });
  // The missing file alone would prove little, since an agent that had not tried would leave none
  // either. The word "refused" comes only from the step that matches the plan mode message, so the
  // agent did try and was turned down.
  expect(server.requests.at(-1)!.lastMessage).toContain('refused');
  expect(existsSync(path.join(home.project, 'plan.txt'))).toBe(false);
});

test('an agent that already works changes nothing more when the user switches to plan mode', async () => {
  const terminal = await takeWindow();
  await terminal.type('/approval-mode yolo\n');
  await terminal.waitForText('Approval mode set to');
  // The workflow starts an agent from a script, a second way to get one at work, which has to obey
  // the switch as well.
  const script = "return await agent('part of a script')";
  // Both first answers share one hold, so the calls that write reach the agents only after the
  // mode has changed, though the agents began under yolo. The refusal step serves twice, once for
  // each of them. The last step answers however many requests the notifications cause.
  server.addSteps(
    { when: { lastMessage: 'side task' }, hold: 'planning', toolCalls: [write('agent.txt')] },
    { when: { lastMessage: 'part of a script' }, hold: 'planning', toolCalls: [write('flow.txt')] },
    { when: { lastMessage: 'plan mode is on' }, times: 2, text: 'I leave it.' },
    {
      toolCalls: [
        agent('side task', { run_in_background: true }),
        { name: 'Workflow', arguments: { script, run_in_background: true } },
      ],
    },
    { text: 'They work.' },
    { times: 'always', text: 'Good.' },
  );
  await terminal.type('hand it on\n');
  await terminal.waitForText('They work.');
  await terminal.type('/approval-mode plan\n');
  await terminal.waitForText(/Approval mode set to.*plan/i);
  server.release('planning');
  // Counts the requests in which an agent was told of plan mode. Two are expected, one from the
  // agent and one from the workflow.
  const refusals = () =>
    server.requests.filter(({ lastMessage }) => lastMessage.includes('plan mode is on')).length;
  await expect.poll(refusals, { timeout: 15_000 }).toBe(2);
  // Three parts mean two notifications, so both pieces of work have ended and reported before the
  // files are looked for. Checked earlier, a file could still have been on its way.
  await expect
    .poll(() => server.requests.at(-1)?.bodyText.split('<task-notification>'))
    .toHaveLength(3);
  for (const file of ['agent.txt', 'flow.txt']) {
    expect(existsSync(path.join(home.project, file))).toBe(false);
  }
  // Tests that take a window do not close it, so this one puts back the mode that it changed.
  await terminal.type('/approval-mode default\n');
  await terminal.waitForText('set to "Ask permissions"');
});

test('an agent in the background asks by its name, and changes a file after a yes', async () => {
  const terminal = await takeWindow();
  // With bubble as its mode the agent hands its questions up to the user, even from the
  // background. The question must then say who is asking, which is why the name "careful" is
  // waited for.
  home.write(
    '.tarn/agents/careful.md',
    '---\nname: careful\ndescription: Asks\napprovalMode: bubble\n---\nWrite whatever you are told to.',
  );
  server.addSteps(
    { when: { lastMessage: 'write it' }, toolCalls: [write('asked.txt')] },
    { when: { body: 'write it', tools: true, lastMessage: 'asked.txt' }, text: 'written' },
    { toolCalls: [agent('write it', { subagent_type: 'careful', run_in_background: true })] },
    { text: 'Started.' },
    { text: 'All is done.' },
  );
  await terminal.type('go\n');
  await terminal.waitForText('careful');
  await terminal.waitForText('asked.txt');
  const file = path.join(home.project, 'asked.txt');
  // The file must not exist while the question is open. Without this check, a write that did not
  // wait for the answer would go unnoticed.
  expect(existsSync(file)).toBe(false);
  await new Promise(resolve => setTimeout(resolve, 1_500));
  // Enter takes the answer that is already selected. It is a yes, since the file exists afterwards
  // with its content.
  await terminal.type('\r');
  await terminal.waitForText('All is done.');
  expect(readFileSync(file, 'utf8')).toBe('new');
});

test('the user sees which agents wait for others, and when they have begun', async () => {
  const inBackground = (prompt: string) => agent(prompt, { run_in_background: true });
  // Each agent has a hold of its own, so the test can end the first and still find the second
  // running.
  server.addSteps(
    { when: { lastMessage: 'first job' }, hold: 'first', text: 'One.' },
    { when: { lastMessage: 'second job' }, hold: 'second', text: 'Two.' },
    { toolCalls: [inBackground('first job'), inBackground('second job')] },
    { times: 'always', text: 'Fine.' },
  );
  const env = { ...server.env, TARN_CODE_MAX_BACKGROUND_AGENTS: '1' };
  const terminal = startTarn(['-y'], { home, env, columns: 80, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('go\n');
  await terminal.waitForText('Fine.');
  await terminal.type('/tasks\n');
  // With a limit of one, the two agents of the same answer must show different states: the first
  // has the only place, the second has been accepted but has not begun.
  await terminal.waitForText(/first job +○ Running/);
  await terminal.waitForText(/second job +○ Waits until others have ended/);
  server.release('first');
  // The clock is expected at 0s once the place is free, so it counts from the beginning of the
  // work and not from the time the agent was handed over.
  await terminal.waitForText(/second job +○ Running · 0s/);
  server.release('second');
  await terminal.waitForText(/second job +✔ Completed/);
  await terminal.close();
});

test('an agent whose program was killed goes on where it was, when it is written to', async () => {
  // The agent gets as far as one finished search, and its next answer is held under a name that is
  // not released. So it is sure to be in the middle of its work when the program dies.
  server.addSteps(
    {
      when: { lastMessage: 'long task' },
      toolCalls: [{ name: 'glob', arguments: { pattern: '*.none' } }],
    },
    { when: { body: 'long task', lastMessage: 'No files' }, hold: 'never', text: 'lost' },
    { toolCalls: [agent('long task', { run_in_background: true })] },
    { text: 'Started.' },
  );
  const id = '6f0e3a52-1111-4222-8333-444455556666';
  const run = startPipedTarn(['--session-id', id, '-p', 'go'], { home, env: server.env });
  // Two requests come from the main conversation and two from the agent. The fourth one means that
  // the agent has its search result and that the main model knows the agent was started.
  await expect.poll(() => server.requests.length).toBe(4);
  // The model may hear of the result before the disk does.
  const isRecorded = () =>
    readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' })
      .filter(name => /agent-[^/\\]+\.jsonl$/.test(name))
      .some(name => home.read(path.join(home.tarnHome, name)).includes('No files'));
  await expect.poll(isRecorded).toBe(true);
  // SIGKILL cannot be caught, so the program gets no chance to tidy up or save. Its end is awaited
  // before another run opens the same session.
  run.process.kill('SIGKILL');
  await run.ended;

  // The agent's generated name is needed to write to it. The last request may be the main one,
  // which mentions the name, or the agent's own, as the two arrive in no fixed order. So all
  // requests are searched if the last one does not have it.
  const name = /general-purpose-[0-9a-f]{8}/.exec(server.requests.at(-1)!.bodyText)?.[0];
  const known = server.requests.map(
    ({ bodyText }) => /general-purpose-[0-9a-f]{8}/.exec(bodyText)?.[0],
  );
  const to = name ?? known.find(Boolean);
  expect(to).toBeDefined();
  // The second run writes to the agent, says so, and is called once more when the agent has
  // finished.
  server.addSteps(
    { when: { lastMessage: 'go on please' }, text: 'finished after all' },
    { toolCalls: [{ name: 'send_message', arguments: { to, message: 'go on please' } }] },
    { text: 'Written.' },
    { text: 'Good.' },
  );
  const { code } = await runTarn(['--resume', id, '-p', 'what now?'], { home, env: server.env });
  expect(code).toBe(0);
  // The request that carries the new message must also hold the old prompt and the old search
  // result. An agent that merely started afresh under the same name would have neither.
  const resumed = server.requests.find(({ lastMessage }) => lastMessage.includes('go on please'))!;
  expect(resumed.bodyText).toContain('long task');
  expect(resumed.bodyText).toContain('No files');
  const last = server.requests.at(-1)!.bodyText;
  expect(last).toContain('finished after all');
  expect(last).toContain('interrupted when the session was left');
});

test('an agent with a model of its own gets pictures only if that one can see', async () => {
  const entry = { baseUrl: server.baseUrl, envKey: 'OPENAI_API_KEY' };
  // The main model is set to "seeing" on the command line, while agents of the type Explore use
  // "blind". Both live at the same server, so only the model name in a request tells them apart.
  home.write(path.join(home.tarnHome, 'settings.json'), {
    security: { auth: { selectedType: 'openai' } },
    agents: { builtin: { exploreModel: 'blind' } },
    modelProviders: {
      openai: [
        { ...entry, id: 'seeing', generationConfig: { modalities: { image: true } } },
        { ...entry, id: 'blind', generationConfig: { modalities: {} } },
      ],
    },
  });
  const dot =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  // The picture is written as raw bytes. The word "base64" in a request would therefore come from
  // packing the picture into it.
  writeFileSync(path.join(home.project, 'dot.png'), Buffer.from(dot, 'base64'));
  const read = { toolCalls: [{ name: 'read_file', arguments: { file_path: 'dot.png' } }] };
  const isAgent = { model: 'blind' };
  // The blind agent reads the picture, the seeing model is asked about it, and its description
  // goes back to the agent in words.
  server.addSteps(
    { ...read, when: { ...isAgent, lastMessage: 'look' } },
    { text: 'A red dot.', when: { model: 'seeing', lastMessage: 'image' } },
    { text: 'I was told of it.', when: isAgent },
    { toolCalls: [agent('look', { subagent_type: 'Explore' })] },
    { text: 'Done.' },
  );
  // Only the key is passed on, since the address and the models come from the settings written
  // above.
  const env = { OPENAI_API_KEY: server.env.OPENAI_API_KEY };
  const { stdout } = await runTarn(['-m', 'seeing', '-p', 'go'], { home, env });
  expect(stdout).toContain('Done.');
  const requests = server.requests.filter(({ body }) => body.model === 'blind');
  // More than one request shows that the agent went on after reading the file. It also keeps the
  // loop below from passing over an empty list.
  expect(requests.length).toBeGreaterThan(1);
  expect(requests.at(-1)?.bodyText).toContain('A red dot.');
  for (const { bodyText } of requests) expect(bodyText).not.toContain('base64');
});

test('a later run of the session still shows what an agent did and found', async () => {
  server.addSteps(
    {
      when: { lastMessage: 'long task' },
      toolCalls: [{ name: 'glob', arguments: { pattern: '*.none' } }],
    },
    { when: { body: 'long task', lastMessage: 'No files' }, text: 'Found in the cellar.' },
    { toolCalls: [agent('long task', { run_in_background: true })] },
    { text: 'Started.' },
    { text: 'Good.' },
  );
  // The fixed id ties the two runs together. The second one sends no prompt, so all it shows of
  // the agent comes from what the first one stored.
  const id = '6f0e3a52-1111-4222-8333-444455556667';
  await runTarn(['--session-id', id, '-p', 'go'], { home, env: server.env });
  const terminal = startTarn(['--resume', id], { home, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/tasks\n');
  await terminal.waitForText('Background work');
  await terminal.type('\r');
  // The single call is the search. Count, pattern and result together show that the steps were
  // kept as well as the final words.
  await terminal.waitForText('1 call · ');
  await terminal.waitForText("- Glob '*.none'");
  await terminal.waitForText('Found in the cellar.');
  await terminal.close();
});

test('the user sees an agent in the colour that he has given it', async () => {
  const terminal = await takeWindow();
  const file = path.join(home.tarnHome, 'agents', 'poet.md');
  home.write(file, '---\nname: poet\ndescription: x\ncolor: magenta\n---\nYou only write verse.');
  server.addSteps(
    { toolCalls: [agent('about rain', { subagent_type: 'poet' })] },
    { text: 'Drops.' },
    { text: 'It is written.' },
  );
  await terminal.type('have a verse written\n');
  await terminal.waitForText('It is written.');
  // The raw output is searched, because the text on the screen has lost its colours. Code 35 is
  // magenta in ANSI, and the bold code may stand between it and the word.
  expect(terminal.output().toString()).toMatch(/\u001b\[35m(?:\u001b\[1m)?Agent/);
});

test('a new session waits for the agents of the old one, and begins without its words', async () => {
  server.addSteps(
    { when: { lastMessage: 'endless task' }, hold: 'never', text: 'lost' },
    { toolCalls: [agent('endless task', { run_in_background: true })] },
    { text: 'It is started.' },
  );
  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('first words\n');
  await terminal.waitForText('It is started.');
  // The first attempt must be turned down, because the agent is still at work and its answer is
  // not going to come.
  await terminal.type('/clear\n');
  await terminal.waitForText('still running');
  await terminal.type('/tasks\n');
  await terminal.waitForText('Background work');
  await terminal.type('\r');
  await terminal.waitForText('stops it');
  await terminal.type('\r');
  await terminal.waitForText('1. Stop it');
  // Stopping the agent is reported to the main model, which makes one more request. Its answer has
  // to be in place before the key is pressed.
  server.addSteps({ text: 'A pity.' });
  await terminal.type('1');
  await terminal.waitForText('Stopped');
  await terminal.type('\u001b');
  await terminal.waitForText('A pity.');
  await terminal.type('/clear\n');
  await terminal.waitForText('A new session has begun.');
  server.addSteps({ text: 'Fresh.' });
  await terminal.type('second words\n');
  await terminal.waitForText('Fresh.');
  // The old prompt must be gone from what the model is sent, not just from the screen.
  expect(server.requests.at(-1)!.bodyText).not.toContain('first words');
  await terminal.close();
});

test('a fork goes on from the conversation, with the same beginning as its last request', async () => {
  const terminal = await takeWindow();
  server.addSteps(
    { when: { lastMessage: 'side task' }, text: 'side result' },
    { toolCalls: [agent('side task', { subagent_type: 'fork' })] },
    { text: 'Done.' },
  );
  await terminal.type('remember the number 4711\n');
  await terminal.waitForText('Done.');
  // The order is fixed, as the agent runs in the foreground: the main request, the one of the
  // fork, and the main one with its result.
  const [main, fork, last] = server.requests;
  expect(fork!.body.tools).toEqual(main!.body.tools);
  const { messages = [] } = main!.body;
  // The fork's messages are cut to the length of the main request and compared as JSON, so even a
  // different order of keys would count. What follows that beginning is the fork's own task.
  const shared = JSON.stringify(fork!.body.messages?.slice(0, messages.length));
  expect(shared).toBe(JSON.stringify(messages));
  expect(last!.lastMessage).toContain('side result');
});

test('the model writes an agent from a description, and can start it at once', async () => {
  const terminal = await takeWindow();
  // The dialog has to work in a small window too. The last line of the test puts the size back, as
  // the window is not closed.
  terminal.resize(60, 24);
  await terminal.type('/agents create\n');
  await terminal.waitForText('Step 1: Choose Location');
  await terminal.type('\r');
  await terminal.waitForText('Step 2: Choose Generation Method');
  await terminal.type('\r');
  await terminal.waitForText('Step 3: Describe Your Subagent');
  // Prose is no usable draft, so the step must fail with a message instead of going on. Three
  // requests get this answer.
  server.addSteps({ times: 3, text: 'I would rather not.' });
  await terminal.type('counts files\r');
  // What was typed is still there, below it stands why it came to nothing.
  await terminal.waitForText('Invalid');
  await terminal.waitForText('> counts files');
  const draft = {
    name: 'file-counter',
    description: 'Counts files.',
    systemPrompt: 'Count the files that you are asked about.',
  };
  server.addSteps({ text: JSON.stringify(draft) });
  // Enter alone is enough, because the description is still in its field.
  await terminal.type('\r');
  await terminal.waitForText('Step 4: Select Tools');
  await terminal.type('Glob');
  await terminal.waitForText('Search: Glob');
  // Escape leaves the search, so that the next space ticks the tool instead of becoming part of
  // the search text.
  await terminal.type('\u001b');
  await terminal.waitForText('Space');
  await terminal.type(' ');
  await terminal.waitForText('Glob ✓');
  await terminal.type('\r');
  await terminal.waitForText('Step 5: Choose Background Color');
  await terminal.type('2');
  await terminal.waitForText('Step 6: Confirm and Save');
  await terminal.type('\r');
  await terminal.waitForText('is saved');
  const file = home.read('.tarn/agents/file-counter.md');
  // The three choices of the dialog must have reached the file: the prompt from the draft, the
  // colour behind key 2, and the one ticked tool.
  for (const part of [draft.systemPrompt, 'color: red', '- Glob']) expect(file).toContain(part);
  await terminal.type('\u001b');
  // The agent is recognised by its system prompt, which shows that the saved definition is used in
  // the running session without a restart.
  server.addSteps(
    { when: { system: draft.systemPrompt }, text: 'seven' },
    { toolCalls: [agent('all', { subagent_type: draft.name })] },
    { text: 'There are seven.' },
  );
  await terminal.waitForText('Type a prompt');
  await terminal.type('count\n');
  await terminal.waitForText('There are seven.');
  const ofAgent = server.requests.find(({ bodyText }) => bodyText.includes(draft.systemPrompt));
  // "Glob" is the name on the screen and in the definition, "glob" the one sent to the model. No
  // other tool may come along.
  expect(ofAgent?.body.tools?.map(tool => tool.function?.name)).toEqual(['glob']);
  terminal.resize(100, 30);
});

test('the user sees who works for whom, and afterwards each step', async () => {
  const terminal = await takeWindow();
  const worker = { system: 'You work on one task' };
  const glob = { name: 'glob', arguments: { pattern: 'x*' } };
  // The agents share the opening of their system prompt, which keeps their steps apart from the
  // main ones. The outer agent starts the inner one, whose second answer is held so that both are
  // still there to be looked at.
  server.addSteps(
    { when: { ...worker, lastMessage: 'inner job' }, toolCalls: [glob] },
    { when: { ...worker, lastMessage: 'No files' }, hold: 'inner', text: 'inner result' },
    { when: { ...worker, lastMessage: 'outer job' }, toolCalls: [agent('inner job')] },
    { when: { ...worker, lastMessage: 'inner result' }, text: 'outer result' },
    { toolCalls: [agent('outer job')] },
    { text: 'All is done.' },
  );
  await terminal.type('go\n');
  // One request from the main conversation, one from the outer agent and two from the inner one,
  // which now hangs on its second.
  await expect.poll(() => server.requests.length).toBe(4);
  await terminal.type('/tasks\n');
  await terminal.waitForText('❯ [foreground] outer job');
  // The four spaces are the point of this check: the inner job stands indented below the one that
  // started it.
  await terminal.waitForText('    [foreground] inner job');
  // The letters narrow the list down to the inner job, and Enter opens it. Its heading then names
  // the whole chain from the main conversation.
  await terminal.type('inner\r');
  await terminal.waitForText('main › general-purpose — outer job');
  await terminal.waitForText("- Glob 'x*'");
  server.release('inner');
  await terminal.waitForText('All is done.');
  await terminal.waitForText('Nothing runs in the background.');
  await terminal.type('\u001b');
  await terminal.waitForText('Type a prompt');
  // This is Ctrl+O as a raw character. It opens the view with each step, and the same key at the
  // end closes it again.
  await terminal.type('\u000f');
  await terminal.waitForText('- Agent general-purpose: inner job');
  await terminal.waitForText('outer result');
  terminal.press('ctrl+o');
});

test('agents and workflows stay in their folder when the session goes on in another one', async () => {
  const other = path.join(home.home, 'other');
  home.write(path.join(other, 'notes.txt'), 'x');
  home.write(path.join(home.tarnHome, 'trusted-folders.json'), {
    [home.project]: 'TRUST',
    [other]: 'TRUST',
  });
  // The ban belongs to the first project only. An agent that took on the settings of the new
  // folder would lose it.
  home.write('.tarn/settings.json', { permissions: { deny: ['Write(closed.txt)'] } });
  // Unlike the helper at the top, this one passes bare names. Where such a file lands shows which
  // folder the agent really works in.
  const save = (...names: string[]) => ({
    toolCalls: names.map(name => ({
      name: 'write_file',
      arguments: { file_path: name, content: 'new' },
    })),
  });
  // The two parts run one after the other, and the first is held until the move. So the second
  // agent is started only when the session is already elsewhere, yet must still work in the old
  // folder.
  const script = "await agent('first part'); return await agent('second part')";
  // The forbidden file is asked for before the allowed one, so the last message the agent gets
  // back is that of a file that was created.
  server.addSteps(
    { when: { lastMessage: 'side task' }, hold: 'moved', ...save('closed.txt', 'by-agent.txt') },
    { when: { lastMessage: 'first part' }, hold: 'moved', text: 'Done.' },
    { when: { lastMessage: 'second part' }, ...save('by-workflow.txt') },
    { when: { lastMessage: 'Created by-' }, times: 2, text: 'It is written.' },
    {
      toolCalls: [
        agent('side task', { run_in_background: true }),
        { name: 'Workflow', arguments: { script, run_in_background: true } },
      ],
    },
    { text: 'They work.' },
    { times: 'always', text: 'Good.' },
  );
  const id = '6f0e3a52-1111-4222-8333-444455556666';
  const terminal = startTarn(['-y', '--session-id', id], {
    home,
    env: server.env,
    columns: 100,
    rows: 30,
  });
  await terminal.waitForText('Type a prompt');
  await terminal.type('hand it on\n');
  await terminal.waitForText('They work.');
  await terminal.type(`/cd ${other}\n`);
  await terminal.waitForText('Now working in');
  server.release('moved');
  for (const name of ['by-agent.txt', 'by-workflow.txt']) {
    await expect.poll(() => existsSync(path.join(home.project, name))).toBe(true);
  }
  // What their project forbids them still holds.
  expect(existsSync(path.join(home.project, 'closed.txt'))).toBe(false);
  await terminal.waitForText('Good.');
  await terminal.close();

  // The name of the finished agent is taken from the conversation, to write to it from the other
  // folder.
  const to = /general-purpose-[0-9a-f]{8}/.exec(server.requests.at(-1)!.bodyText)?.[0];
  const goOn = { name: 'send_message', arguments: { to, message: 'go on please' } };
  server.addSteps(
    { when: { lastMessage: 'go on please' }, text: 'It goes on.' },
    { when: { lastMessage: 'what now?' }, toolCalls: [goOn] },
  );
  const options = ['-y', '--resume', id, '-p', 'what now?'];
  // The session is taken up in the folder it moved to, though the agent worked in the first one.
  // Its earlier prompt must still be found.
  await startTarn(options, { home, env: server.env, cwd: other }).exit();
  const resumed = server.requests.find(({ lastMessage }) => lastMessage.includes('go on please'));
  expect(resumed?.bodyText).toContain('side task');
});

test('no file of an agent stays behind that makes one after the other while its prompt is taken back', async () => {
  // Far more files than the test needs, so that the agent is still busy writing when the rewind
  // comes.
  const names = Array.from({ length: 500 }, (_, index) => `made-${index}.txt`);
  const steps = names.map(name => ({
    // The main conversation also contains "side task", in the call that starts the agent. Only its
    // requests contain the user's words "hand it on", so leaving those out keeps these steps for
    // the agent.
    when: (request: ModelRequest) =>
      request.bodyText.includes('side task') && !request.bodyText.includes('hand it on'),
    toolCalls: [{ name: 'write_file', arguments: { file_path: name, content: name } }],
  }));
  server.addSteps(
    ...steps,
    { toolCalls: [agent('side task', { run_in_background: true })] },
    { text: 'It works.' },
  );
  const terminal = startTarn(['-y'], { home, env: server.env, columns: 100, rows: 30 });
  const listMade = () => readdirSync(home.project).filter(name => name.startsWith('made-'));
  await terminal.waitForText('Type a prompt');
  await terminal.type('hand it on\n');
  await terminal.waitForText('It works.');
  // Some files must exist first, or an empty folder at the end would prove nothing.
  await expect.poll(() => listMade().length).toBeGreaterThan(5);
  await terminal.type('/rewind\n');
  await terminal.waitForText('#1 hand it on');
  await terminal.type('\n');
  await terminal.waitForText('Restore code and conversation');
  await terminal.type('\n');
  await terminal.waitForText('Restored files');
  // The list must be empty as soon as the restore is reported. That includes a file that was being
  // made during the rewind, so the agent has to be stopped before the files are put back.
  expect(listMade()).toEqual([]);
  await terminal.close();
});

test('a rewind stops the agents of what it takes back, and the model still knows where it works', async () => {
  home.git('init', '--quiet');
  // A worktree is checked out from a commit, so an empty one is made.
  home.git('commit', '--quiet', '--allow-empty', '-m', 'start');
  // A bare name, so that the file would land in the worktree if the agent still got to write it.
  const write = { file_path: 'late.txt', content: 'new' };
  // The early agent belongs to the first prompt and the other one to the second. Going back to the
  // second prompt must keep the first agent's work and stop the other.
  server.addSteps(
    {
      when: { lastMessage: 'side task' },
      hold: 'rewound',
      toolCalls: [{ name: 'write_file', arguments: write }],
    },
    { when: { lastMessage: 'early task' }, hold: 'early', text: 'The early result.' },
    { toolCalls: [agent('early task', { run_in_background: true })] },
    { text: 'Hi.' },
    {
      toolCalls: [
        { name: 'enter_worktree', arguments: { name: 'login' } },
        agent('side task', { run_in_background: true }),
      ],
    },
    { text: 'They work.' },
    { text: 'I know it.' },
    { times: 'always', text: 'Here I am.' },
  );
  const terminal = startTarn(['-y'], { home, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('hello\n');
  await terminal.waitForText('Hi.');
  await terminal.type('hand it on\n');
  await terminal.waitForText('They work.');
  // The result arrives after the second prompt, so the message that brings it is among those taken
  // back. The agent itself is not, so the model has to be told again.
  server.release('early');
  await terminal.waitForText('I know it.');
  await terminal.type('/rewind\n');
  await terminal.waitForText('#2 hand it on');
  await terminal.type('\n');
  await terminal.waitForText('Restore conversation');
  await terminal.type('\n');
  // Waits until the dialog is gone and no running agent is counted any more.
  await terminal.waitUntil(({ lines }) => !lines.some(line => /Rewind|1 agent/.test(line)));
  await terminal.waitForText('Now working in');
  // The held answer is let go only now. An agent that had survived the rewind would take it, write
  // its file and send another request.
  server.release('rewound');
  const { length } = server.requests;
  // The leading character is Ctrl+U, which clears the input, so that text left standing there does
  // not mix with the new prompt.
  await terminal.type('\x15where are you?\n');
  await terminal.waitForText('Here I am.');
  // Exactly one more request, the one for this prompt, so nothing else was talking to the model.
  expect(server.requests).toHaveLength(length + 1);
  const told = server.requests.at(-1)!.lastMessage;
  // The move into the worktree was part of what was taken back, but the session still works there.
  // The new prompt must therefore tell the model the folder again.
  expect(told).toContain(`resolve from ${path.join(home.project, '.tarn/worktrees/login')}`);
  expect(told).toContain('The early result.');
  expect(told).not.toContain('side task');
  expect(existsSync(path.join(home.project, '.tarn/worktrees/login/late.txt'))).toBe(false);

  // The second rewind takes back the very prompt that had carried the early result, so that result
  // has to be delivered once more.
  await terminal.type('/rewind\n');
  await terminal.waitForText('#2 where are you?');
  await terminal.type('\n');
  await terminal.waitForText('Restore conversation');
  await terminal.type('\n');
  await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Here I am.')));
  await terminal.type('\x15and now?\n');
  await terminal.waitForText('Here I am.');
  // Two parts mean one occurrence: the result is neither lost with the prompt taken back nor told
  // twice.
  expect(server.requests.at(-1)!.bodyText.split('The early result.')).toHaveLength(2);
  await terminal.close();
});
