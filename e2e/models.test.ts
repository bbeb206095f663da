/*
 * Checks which endpoint, key and thinking effort a session uses while models are switched,
 * reloaded or refused. A test hands a list of commands to a child process as JSON and gets back
 * one report for each command, in the same order. Three local servers answer with their own names,
 * so the text of an answer tells where the question went. Two of the models listed share the id
 * 'm' and differ in their address alone, and the key for the third is missing on purpose.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { ReasoningEffort } from '@tarn-code/core/models/reasoning/reasoningEffort';
import type { ModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { beforeEach, expect, test } from 'vitest';
import type { ModelCommand, ModelReport } from './support/models.ts';
import { buildScript } from './support/runScript.ts';
import { home, startModel, useModelAndHome } from './support/scenario.ts';

// Each server accepts its own key only, and answers with its name.
let servers: Record<'A' | 'B' | 'C', ModelServer>;

useModelAndHome({ git: false });

beforeEach(async () => {
  // Promise.all keeps the order of the names, whichever server is up first.
  const [A, B, C] = await Promise.all(['A', 'B', 'C'].map(startNamedServer));
  servers = { A: A!, B: B!, C: C! };
  const models = [
    { id: 'm', baseUrl: servers.A.baseUrl, envKey: 'KA' },
    { id: 'm', baseUrl: servers.B.baseUrl, envKey: 'KB' },
    { id: 'n', baseUrl: servers.C.baseUrl, envKey: 'KC' },
  ];
  home.write(`${home.tarnHome}/settings.json`, { modelProviders: { openai: models } });
});

const SIGN_IN: ModelCommand = { do: 'signIn', authType: 'openai' };
const ASK: ModelCommand = { do: 'ask' };

// A bare id that fits the model in use keeps it, so 'm' stays with B. With the provider in
// brackets the first entry of that id is taken, which brings the session back to A.
test('each question goes to the chosen endpoint with its own key', async () => {
  const reports = await runSession([
    SIGN_IN,
    ASK,
    { do: 'switch', id: 'm', baseUrl: servers.B.baseUrl },
    ASK,
    { do: 'set', id: 'm' },
    ASK,
    { do: 'set', id: 'm(openai)' },
    ASK,
  ]);
  expect(answers(reports)).toEqual(['A', 'B', 'B', 'A']);
  const { A, B, C } = servers;
  expect(reports[0]?.listed).toEqual([`m ${A.baseUrl}`, `m ${B.baseUrl}`, `n ${C.baseUrl}`]);
});

test('a switch that fails changes nothing', async () => {
  // KC is not in the environment, so both ways of using 'n' fail before anything is sent. Server C
  // must not see a single request, not even one with the general key.
  const reports = await runSession([
    SIGN_IN,
    { do: 'effort', tier: 'high' },
    { do: 'switch', id: 'n' },
    ASK,
    { do: 'askBeside', id: 'n' },
    { do: 'signIn', authType: 'anthropic' },
  ]);
  const [, before, failed, asked, beside, elsewhere] = reports;
  expect(failed?.error).toContain("'KC'");
  expect(beside?.error).toContain("'KC'");
  expect(elsewhere?.error).toContain('ANTHROPIC_API_KEY');
  expect(asked?.result).toBe('A');
  // The failed switches leave model, effort and list as they were, and the question between them
  // is still answered by A.
  for (const after of [failed, asked, elsewhere]) {
    expect(after).toMatchObject({ model: 'm', effort: 'high', listed: before?.listed });
  }
  expect([...servers.C.requests, ...servers.C.otherRequests]).toEqual([]);
});

// The switches to 'n' fail for want of KC and leave the session where it was: at B the first time,
// at A the second. In the list, x has the first place while it is in use and loses it to the
// entries of the settings after the switch to 'm', but its runtime id still leads back to it.
test('a model of the environment stays within reach', async () => {
  const runtimeModel = { OPENAI_MODEL: 'x', OPENAI_BASE_URL: servers.A.baseUrl };
  const reports = await runSession(
    [
      SIGN_IN,
      ASK,
      { do: 'switch', id: 'm', baseUrl: servers.B.baseUrl },
      { do: 'switch', id: 'n' },
      ASK,
      { do: 'switch', id: '$runtime|openai|x' },
      { do: 'switch', id: 'n' },
      ASK,
    ],
    { ...runtimeModel, OPENAI_API_KEY: 'key-A' },
  );
  expect(answers(reports)).toEqual(['A', 'B', 'A']);
  expect(reports.map(report => report.model)).toEqual(['x', 'x', 'm', 'm', 'm', 'x', 'x', 'x']);
  expect(reports.map(report => report.listed[0] === `x ${servers.A.baseUrl}`)).toEqual([
    true,
    true,
    false,
    false,
    false,
    true,
    true,
    true,
  ]);
});

// The first reload moves 'm' to C, and the next question goes there without a switch. The second
// drops 'm' from the settings; the session goes on with it all the same, and it stays listed ahead
// of the new entry.
test('a changed list of models reaches the model in use', async () => {
  const { A, C } = servers;
  const reports = await runSession(
    [
      SIGN_IN,
      { do: 'reload', models: [{ id: 'm', baseUrl: C.baseUrl, envKey: 'KX' }] },
      ASK,
      { do: 'reload', models: [{ id: 'other', baseUrl: A.baseUrl, envKey: 'KA' }] },
      ASK,
    ],
    { KX: 'key-C' },
  );
  expect(answers(reports)).toEqual(['C', 'C']);
  expect(reports.at(-1)?.listed).toEqual([`m ${C.baseUrl}`, `other ${A.baseUrl}`]);
});

test('an edited entry that can’t be used is taken when it has been mended', async () => {
  const moved = (envKey: string): ModelCommand => ({
    do: 'reload',
    models: [{ id: 'm', baseUrl: servers.C.baseUrl, envKey }],
  });
  // The entry with KC is refused, and the question goes to A by the old one. The same entry with
  // KX, which is set, then takes effect.
  const commands = [SIGN_IN, moved('KC'), ASK, moved('KX'), ASK];
  const reports = await runSession(commands, { KX: 'key-C' });
  expect(reports[1]?.error).toContain("'KC'");
  expect(answers(reports)).toEqual(['A', 'C']);
});

test('thinking that the list sets for a model follows the list', async () => {
  const listed = (effort: ReasoningEffort): ModelCommand => ({
    do: 'reload',
    models: [
      {
        id: 'm',
        baseUrl: servers.A.baseUrl,
        envKey: 'KA',
        generationConfig: { reasoning: { effort } },
      },
    ],
  });
  const reports = await runSession([
    SIGN_IN,
    listed('low'),
    listed('high'),
    { do: 'effort', tier: 'medium' },
    listed('low'),
  ]);
  // Low and high come from the list. Once medium has been chosen by hand, a later low in the list
  // no longer changes it.
  expect(reports.map(report => report.effort)).toEqual([
    undefined,
    'low',
    'high',
    'medium',
    'medium',
  ]);
});

test('an effort counts from the next request on, unless thinking is off', async () => {
  const reports = await runSession([
    SIGN_IN,
    { do: 'effort', tier: 'high' },
    ASK,
    { do: 'stopThinking' },
    { do: 'effort', tier: 'high' },
    ASK,
  ]);
  // The effort command reports true when it took effect and false when thinking had been stopped,
  // in which case the second request must not mention the effort either.
  expect(reports.map(report => report.result)).toEqual([
    undefined,
    true,
    'A',
    undefined,
    false,
    'A',
  ]);
  const sent = servers.A.requests.map(request => request.bodyText.includes('high'));
  expect(sent).toEqual([true, false]);
});

test('of two switches started together the second one counts', async () => {
  const { A, B } = servers;
  const reports = await runSession([
    SIGN_IN,
    {
      do: 'together',
      commands: [
        { do: 'switch', id: 'm', baseUrl: A.baseUrl },
        ASK,
        { do: 'switch', id: 'm', baseUrl: B.baseUrl },
        ASK,
      ],
    },
    ASK,
  ]);
  // The questions asked in between may go to either server. What counts is that the later switch
  // wins and that no request had the address of one server with the key of the other, which would
  // be recorded as a refusal.
  expect(reports.at(-1)?.result).toBe('B');
  expect([...A.requests, ...B.requests].filter(request => request.refusal)).toEqual([]);
});

function startNamedServer(name: string): Promise<ModelServer> {
  return startModel({ apiKey: `key-${name}`, steps: [{ text: name, times: 'always' }] });
}

/** The session is a process of its own, with the settings of the temporary home and nothing else. */
async function runSession(
  commands: ModelCommand[],
  env: Record<string, string> = {},
): Promise<ModelReport[]> {
  const script = buildScript('e2e/support/models.ts');
  // No server accepts the general key, so falling back to it by mistake would show. The caller's
  // variables are spread last and can replace it, as the test with the environment's model does
  // with key-A.
  const keys = { OPENAI_API_KEY: 'key-of-nobody', KA: 'key-A', KB: 'key-B' };
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [script, JSON.stringify(commands)],
    { cwd: home.project, env: { ...home.env, ...keys, ...env } },
  );
  return JSON.parse(stdout);
}

function answers(reports: ModelReport[]): unknown[] {
  // Only questions report a text; other commands report a boolean or nothing. The eight reports of
  // the first test thus shrink to four answers.
  return reports.map(report => report.result).filter(result => typeof result === 'string');
}
