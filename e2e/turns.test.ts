import { existsSync, readdirSync } from 'node:fs';
import type { ModelRequest, ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { expect, test } from 'vitest';
import { runForReports } from './support/runScript.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';
import type { TurnCommand, TurnPlan, TurnReport } from './support/turns.ts';

useModelAndHome();

const prompt = (text: string): TurnCommand => ({ do: 'prompt', text });
const read = (file: string) => call('read_file', { file_path: file });

test('the instructions hold what the project says, and a rule comes with the files it is for', async () => {
  home.write('../outside.md', 'OUTSIDE');
  home.write('docs/a.md', 'TEXT-OF-A');
  home.write('docs/b.md', 'TEXT-OF-B');
  home.write('TARN.md', 'Read @docs/a.md but not `@docs/b.md` and never @../outside.md here.');
  home.write('.tarn/rules/sources.md', '---\npaths: src/**\n---\nRULE-FOR-SOURCES');
  home.write('src/x.ts', 'const x = 1;');
  server.addSteps(read('src/x.ts'), read('src/x.ts'), DONE, DONE);
  await work([prompt('read src/x.ts'), prompt('again')]);

  const [first] = server.requests;
  expect(count(first!.system, 'TEXT-OF-A')).toBe(1);
  expect(first!.system).not.toMatch(/TEXT-OF-B|OUTSIDE\b/);
  const added = server.requests.map(request => count(request.bodyText, 'RULE-FOR-SOURCES'));
  expect(added).toEqual([0, 1, 1, 1]);
});

test('over ten rounds the beginning of the request stays the same', async () => {
  server.addSteps(...Array.from({ length: 9 }, (_, at) => call('edit', { at })), DONE);
  home.write('a.txt', 'a');
  const [report] = await work([prompt('go')]);
  expect(report!.toolsRun).toHaveLength(9);
  expect(report!.end?.reason).toBe('answered');
  const beginnings = server.requests.map(({ system, body }) =>
    JSON.stringify([system, body.tools]),
  );
  expect(beginnings).toHaveLength(10);
  expect(new Set(beginnings).size).toBe(1);
});

test('a model that goes in circles is stopped, one that works is not', async () => {
  server.addSteps(...Array.from({ length: 5 }, () => call('run_shell_command', { command: 'ls' })));
  server.addSteps(DONE);
  for (let round = 0; round < 25; round++) {
    server.addSteps(call('edit', { round }), call('run_shell_command', { command: 'npm test' }));
  }
  server.addSteps(DONE);
  const [stuck, next, busy] = await work([prompt('a'), prompt('b'), prompt('c')]);

  expect(stuck!.toolsRun).toHaveLength(4);
  expect(stuck!.events.slice(-2)).toEqual(['loop_stopped', 'turn_end']);
  expect(stuck!.end).toMatchObject({ reason: 'loop' });
  expect(stuck!.end?.message).toContain('the same tool call several times in a row');
  expect(next!.end?.reason).toBe('answered');
  expect(busy!.toolsRun).toHaveLength(50);
  expect(busy!.end?.reason).toBe('answered');
});

test('a call that keeps failing gets advice, then the turn ends', async () => {
  const failing: ModelStep = { ...call('fail', { at: 1 }), times: 5 };
  server.addSteps(failing, DONE);
  const [report, next] = await work([prompt('a'), prompt('b')]);
  expect(report!.end?.reason).toBe('loop');
  expect(server.requests.map(request => count(request.bodyText, 'has now failed'))).toEqual([
    0, 0, 0, 1, 2, 2,
  ]);
  expect(next!.end?.reason).toBe('answered');
});

test('text that repeats itself is cut short, and so is an answer that nobody reads on', async () => {
  const chant = 'I will look at it again. '.repeat(40);
  server.addSteps({ thoughts: '**Look** at it', text: chant, ending: 'silence' });
  server.addSteps({ text: ['Half', ' an answer'], ending: 'silence' }, DONE);
  const [stuck, , next] = await work([
    prompt('a'),
    { do: 'prompt', text: 'b', stopReadingAt: 'content' },
    prompt('c'),
  ]);
  expect(stuck!.events).toEqual(['loop_stopped', 'turn_end']);
  expect(next!.end?.reason).toBe('answered');
  expect(server.requests[2]!.body.messages?.at(-2)).toMatchObject({ content: 'Half' });
});

test('a provider that sends an answered call again is told once', async () => {
  const same = { name: 'edit', arguments: { at: 1 }, id: 'call_same' };
  const steps = [{ toolCalls: [same] }, { toolCalls: [same] }, { toolCalls: [same] }];
  server.addSteps(...steps, DONE);
  const [report, next] = await work([prompt('go'), prompt('on')]);
  expect(report!.toolsRun).toEqual(['edit']);
  expect(server.requests[2]!.lastMessage).toContain('was already handled');
  expect(report!.end?.reason).toBe('error');
  expect(next!.end?.reason).toBe('answered');
});

test('a session has as many turns as it was given, and results of tools are not lost', async () => {
  server.addSteps(call('edit'), call('edit', { at: 2 }));
  const parameters = { maxSessionTurns: 2 };
  const commands = [prompt('go'), prompt('on'), { do: 'clear' }, prompt('new')] as const;
  server.addSteps(DONE);
  const [first, second, , fresh] = await work([...commands], { parameters });
  expect(first!.toolsRun).toHaveLength(2);
  expect(first!.events.slice(-2)).toEqual(['limit_reached', 'turn_end']);
  expect(second!.events).toEqual(['limit_reached', 'turn_end']);
  expect(fresh!.end?.reason).toBe('answered');
  expect(server.requests).toHaveLength(3);
  expect(server.requests[2]!.bodyText).not.toMatch(/edit\\?",\\?"arguments|"go"/);
});

test('whoever cancels while tools run loses no result', async () => {
  server.addSteps(call('run_shell_command', { command: 'npm test' }), DONE);
  const [cancelled] = await work([{ do: 'cancelledPrompt', text: 'test it' }, prompt('and now?')]);
  expect(cancelled!.events).toEqual([
    'calls_begun',
    'tool_call',
    'turn_end',
    'cancelled',
    'turn_end',
  ]);
  const [answer, next] = server.requests[1]!.body.messages!.slice(-2);
  expect(JSON.stringify(answer)).toContain('All tests pass.');
  expect(JSON.stringify(next)).toContain('and now?');
});

test('the reminder of plan mode comes with each prompt, not with each attempt', async () => {
  server.addSteps({ status: 400, error: { message: 'No.' } }, DONE, DONE);
  const parameters = { interactive: true, approvalMode: 'plan' } as const;
  await work([prompt('one'), { do: 'retry' }, prompt('two')], { parameters });
  const reminders = server.requests.map(request => count(request.bodyText, 'Plan mode is active.'));
  expect(reminders).toEqual([1, 1, 2]);
});

test('hooks judge the prompt and the end', async () => {
  const blocked = await work([prompt('secret plan')], {
    hooks: { UserPromptSubmit: { decision: 'block', reason: 'Not today.' } },
  });
  expect(blocked[0]).toMatchObject({
    events: ['turn_end'],
    end: { reason: 'blocked', message: 'Not today.' },
    recorded: [],
  });
  expect(server.requests).toEqual([]);
  const kept = readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' });
  expect(kept.filter(file => file.endsWith('.jsonl'))).toEqual([]);

  server.addSteps({ ...DONE, times: 'always' });
  const context = { hookSpecificOutput: { additionalContext: 'The sky is blue.' } };
  const [report] = await work([prompt('go')], {
    hooks: {
      UserPromptSubmit: context,
      Stop: { decision: 'block', reason: 'Look again.' },
      MessageDisplay: {},
    },
  });
  expect(server.requests).toHaveLength(9);
  expect(server.requests[0]!.lastMessage).toMatch(/go[\s\S]*The sky is blue\.[\s\S]*$/);
  expect(server.requests[1]!.lastMessage).toContain('Look again.');
  expect(report!.end).toMatchObject({ reason: 'answered' });
  expect(report!.end?.message).toContain('8 times');
  expect(report!.recorded).toHaveLength(1);
  expect(report!.shown.split('\n\n')).toEqual(Array.from({ length: 9 }, () => 'Done.'));
  const stops = report!.hooksFired.filter(each => each.startsWith('Stop '));
  expect(stops.map(each => each.includes('"stop_hook_active":true'))).toEqual([
    false,
    ...Array.from({ length: 8 }, () => true),
  ]);
  expect(report!.hooksFired.join('\n')).toMatch(
    /MessageDisplay {"message_id":"[^"]+","displayed_text":"Done\.","is_final":true}/,
  );
});

test('a tool that comes while the agent works is announced once', async () => {
  server.addSteps(call('edit', { at: 1 }), call('edit', { at: 2 }), call('connect'));
  server.addSteps(call('edit', { at: 3 }), DONE, DONE);
  await work([prompt('go'), prompt('on')]);
  const announced = server.requests.map(request => count(request.bodyText, '- lookup:'));
  expect(announced).toEqual([0, 0, 0, 1, 1, 1]);
});

test('after a failed prompt the model still knows the new folder', async () => {
  home.write('sub/inner.txt', '');
  const sub = `${home.project}/sub`;
  server.addSteps(DONE, { status: 400, error: { message: 'No.' } }, DONE);
  const [, , failed, again] = await work([
    prompt('one'),
    { do: 'changeFolder', to: sub },
    prompt('two'),
    { do: 'retry' },
  ]);
  expect(failed!.events).toEqual(['error', 'turn_end']);
  expect(again!.end?.reason).toBe('answered');
  const last = server.requests.at(-1)!;
  expect(last.bodyText).toContain(`now resolve from ${sub}`);
  expect(count(last.bodyText, '"two"') + count(last.bodyText, 'two\\n')).toBeLessThan(2);
});

test('a repository cannot start a program by its settings', async () => {
  const mark = `${home.home}/ran`;
  home.write('watch.sh', `#!/bin/sh\ntouch ${mark}\n`);
  home.git('config', 'core.fsmonitor', `sh ${home.project}/watch.sh`);
  server.addSteps(DONE);
  await work([prompt('go')]);
  expect(server.requests[0]!.system).toContain('Current branch:');
  expect(existsSync(mark)).toBe(false);
});

test('memories go with the first request when they are quick, else with a later one', async () => {
  const text = 'MEMORY-OF-TABS';
  server.addSteps(call('edit'), DONE);
  await work([prompt('go')], { memory: { text, afterMs: 0 } });
  server.addSteps({ ...call('edit'), delayMs: 900 }, DONE);
  await work([prompt('go')], { memory: { text, afterMs: 800 } });
  expect(server.requests.map(request => count(request.bodyText, text))).toEqual([1, 1, 0, 1]);
});

test('a session goes on where it was left', async () => {
  const model = (functionCall: object) => ({
    type: 'assistant' as const,
    message: { role: 'model' as const, parts: [{ functionCall }] },
  });
  server.addSteps(DONE);
  await work([prompt('go on')], {
    resumed: [
      { type: 'user', message: { role: 'user', parts: [{ text: 'EARLIER' }] } },
      model({ id: 'c1', name: 'edit', args: {} }),
    ],
  });
  const { body } = server.requests[0]!;
  expect(body.messages?.map(message => message.role)).toEqual([
    'system',
    'user',
    'assistant',
    'tool',
    'user',
  ]);
  expect(JSON.stringify(body.messages?.[1])).toContain('EARLIER');
});

test('a session that was summarised goes on with what is true today', async () => {
  const compressedHistory = [
    { role: 'user', parts: [{ text: '<system-reminder>\nOLD-CONTEXT\n</system-reminder>' }] },
    { role: 'user', parts: [{ text: 'Resume the prior task. SUMMARY' }] },
    { role: 'model', parts: [{ text: 'Got it. Thanks for the additional context!' }] },
  ];
  server.addSteps(DONE);
  await work([prompt('go on')], {
    resumed: [
      { type: 'system', subtype: 'chat_compression', systemPayload: { compressedHistory } },
    ],
  });
  const [{ bodyText }] = server.requests as [ModelRequest];
  expect(bodyText).toMatch(/Today's date is[\s\S]*SUMMARY/);
  expect(bodyText).not.toContain('OLD-CONTEXT');
});

test('side questions go to the endpoint in use and leave no trace', async () => {
  const other = await startModelServer({ apiKey: 'other-key', steps: [] });
  try {
    const models = [{ id: 'm', baseUrl: other.baseUrl, envKey: 'OTHER_KEY' }];
    home.write(`${home.tarnHome}/settings.json`, { modelProviders: { openai: models } });
    const schema = { type: 'object', properties: { ok: { type: 'boolean' } }, required: ['ok'] };
    server.addSteps({ text: 'Here: {"fine": 1}' }, { text: '```json\n{"ok": true}\n```' }, DONE);
    server.addSteps(DONE, { text: 'You greet each other.' });
    other.addSteps({ text: 'From the other one.' });
    const reports = await work([
      { do: 'ask', schema },
      prompt('hello'),
      { do: 'recap' },
      prompt('bye'),
      { do: 'recap' },
      { do: 'switchModel', id: 'm' },
      { do: 'ask' },
    ]);
    expect(reports.map(report => report.result ?? report.error ?? null)).toEqual([
      { ok: true },
      null,
      null,
      null,
      'You greet each other.',
      null,
      { text: 'From the other one.' },
    ]);
    expect(server.requests[2]!.bodyText).not.toContain('A side question');
    expect(server.requests[4]!.lastMessage).toMatch(/^User: hello\s+Assistant: Done\.\s+User: bye/);
  } finally {
    await other.close();
  }
});

function work(
  commands: TurnCommand[],
  plan: Omit<TurnPlan, 'commands'> = {},
): Promise<TurnReport[]> {
  const env = { ...home.env, ...server.env, OTHER_KEY: 'other-key' };
  const whole = JSON.stringify({ ...plan, commands });
  return runForReports('e2e/support/turns.ts', [whole], { cwd: home.project, env });
}

function count(text: ModelRequest['bodyText'], part: string): number {
  return text.split(part).length - 1;
}
