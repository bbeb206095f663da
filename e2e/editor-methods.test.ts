/** Each method that a client may call beside those of the protocol, as it should be called and not. */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';

const scene = useAcpScene();
const control = (name: string) => `tarn/control/session/${name}`;
const status = (name: string) => `tarn/status/session/${name}`;
const workspace = (name: string) => `tarn/control/workspace/${name}`;

/**
 * One shape for two uses: what a row of the list expects, and what a call really gave. A row has
 * gives or fails, or neither if an answer without an error is enough.
 */
interface GoodCall {
  /**
   * Holds just what is special to the method; the test adds the session id and the folder to each
   * call.
   */
  params?: object;
  /** What the answer has, or the error where there is nothing to do here. */
  gives?: object;
  /**
   * Compared as a subset, so a row may name the code, the message or the kind of error alone.
   */
  fails?: object;
}

/**
 * A pattern, not a value: it matches a session update that carries a record id of any text. The
 * transcript row asks for at least one such event among those returned.
 */
const EVENT = expect.objectContaining({
  v: 1,
  type: 'session_update',
  data: expect.objectContaining({
    _meta: expect.objectContaining({ 'tarn.session.recordId': expect.any(String) }),
  }),
});
/**
 * The rows write this entry, expect to read the same one back from the list, and then remove it.
 * The hook below goes the same way.
 */
const SERVER = { transport: 'stdio', command: 'true' };
const HOOK = { hooks: [{ type: 'command', command: 'true' }] };

/** In this order: later ones need what earlier ones have made. */
function listGoodCalls(sessionId: string, promptId: string): Array<[string, GoodCall]> {
  const artifacts = { v: 1, sessionId, sequence: 1, recordedAt: '2026-01-01T00:00:00Z' };
  // The test creates its session without a conversation folder, so both steps of the binding are
  // refused with this error.
  const noFolder = {
    code: -32602,
    message: 'The session is not bound to the folder of its conversation.',
  };
  // Rows work on one session and one home, so moving one can break another. The forked agent must
  // exist before its trace is read, hooks and servers are written before they are listed and
  // removed, and the prompt Hello must be there until the rewind. Closing and deleting come last
  // because nothing can follow them.
  return [
    [
      control('persist_artifacts'),
      { params: { kind: 'snapshot', payload: { ...artifacts, artifacts: [] } } },
    ],
    [
      control('background_notification'),
      {
        params: {
          taskId: 't',
          kind: 'shell',
          status: 'completed',
          modelText: 'm',
          displayText: 'd',
        },
        gives: { accepted: true },
      },
    ],
    [control('btw'), { params: { question: 'Why?' }, gives: { sessionId, answer: 'Fine.' } }],
    [control('branch'), { params: { name: 'Other' }, gives: { title: 'Other' } }],
    [control('commitBinding'), { params: { expectation: {} }, fails: noFolder }],
    [control('releaseBinding'), { params: { expectation: {} }, fails: noFolder }],
    [control('continue'), { gives: { accepted: false } }],
    [control('fork_agent'), { params: { prompt: 'Look' }, gives: { launched: true } }],
    [control('goal'), { params: { request: { action: 'clear' } }, fails: { code: -32009 } }],
    [control('language'), { params: { language: 'en' } }],
    [control('live_conversation'), { params: { active: true } }],
    [
      control('live_transcript'),
      { params: { entries: [{ role: 'user', text: 'Hi' }], model: 'v' } },
    ],
    // A short conversation needs none; the news above may make it long enough.
    [control('recap'), { gives: { recap: expect.toBeOneOf([null, 'Fine.']) } }],
    [
      control('saved_workflow'),
      { params: { name: 'greet' }, gives: { workflow: { script: 'return 1;' } } },
    ],
    [control('shell_command'), { params: { command: 'echo hi' }, gives: { exitCode: 0 } }],
    [
      control('source'),
      { params: { sourceType: 'chat', sourceId: '7' }, gives: { persisted: true } },
    ],
    [
      control('cancel_task'),
      {
        params: { taskId: 'x', taskKind: 'shell' },
        gives: { cancelled: false, reason: 'not_found' },
      },
    ],
    [
      control('workflow_task'),
      { params: { taskId: 'x', action: 'pause' }, gives: { changed: false } },
    ],
    [control('cancel_prompt'), { gives: { cancelled: false } }],
    [control('release_todo_guard'), { params: { promptId: 'p' }, gives: { released: false } }],
    [workspace('language'), { params: { language: 'en', syncOutputLanguage: true } }],
    [workspace('generate_agent'), { params: { description: 'Tests' }, fails: { code: -32603 } }],
    [workspace('extensions_refresh'), { gives: { refreshed: 1, failed: 0 } }],
    [workspace('mcp_initialize'), { gives: { accepted: false } }],
    [workspace('mcp_reload'), { gives: { accepted: true } }],
    [workspace('mcp_restart'), { params: { serverName: 'x' }, gives: { restarted: false } }],
    [
      workspace('mcp_runtime_add'),
      {
        params: { name: 'gone', config: { command: 'false' } },
        fails: { code: -32099, data: { errorKind: 'mcp_server_spawn_failed', serverName: 'gone' } },
      },
    ],
    [
      workspace('mcp_runtime_remove'),
      { params: { name: 'gone' }, gives: { skipped: true, reason: 'not_present' } },
    ],
    [workspace('memory_availability'), { gives: { available: true } }],
    [
      workspace('memory_remember'),
      { params: { content: 'I like tea' }, fails: { data: { errorKind: 'remember_no_update' } } },
    ],
    [workspace('memory_forget'), { params: { query: 'tea' } }],
    [workspace('memory_dream'), { gives: { dedupedEntries: 0, summary: expect.anything() } }],
    [workspace('model_providers_reload'), { gives: { configsFailed: 0 } }],
    [workspace('skills_refresh'), { params: { reason: 'all' }, gives: { configsFailed: 0 } }],
    ['tarn/status/ping', { gives: { v: 1 } }],
    [status('agent_trace'), { gives: { agents: [{ agentType: 'fork' }] } }],
    [status('agents'), { gives: { agents: expect.any(Array) } }],
    [status('context_usage'), { gives: { usage: { window_size_tokens: expect.any(Number) } } }],
    [status('hooks'), { gives: { hooks: [] } }],
    [status('stats'), { gives: { metrics: { models: expect.any(Object) } } }],
    [status('context'), { gives: { v: 1, state: { modes: { currentModeId: 'default' } } } }],
    [status('lsp'), { gives: { v: 1, servers: [] } }],
    [status('resources'), { gives: { v: 1, mcp: { v: 1 }, skills: { v: 1 } } }],
    [status('rewind_snapshots'), { gives: { snapshots: [{ text: 'Hello' }] } }],
    [status('commands'), { gives: { savedWorkflows: [{ name: 'greet', source: 'project' }] } }],
    [status('tasks'), { params: { includeWorkflows: true }, gives: { v: 1, sessionId } }],
    [
      status('transcript'),
      {
        // The last ones tell of requests beside the conversation.
        params: { direction: 'backward', limit: 15 },
        gives: { hasMore: true, events: expect.arrayContaining([EVENT]) },
      },
    ],
    [status('turn_index'), { gives: { total: 2 } }],
    [status('turn'), { gives: { state: 'completed', promptText: 'Hello' } }],
    ...['mcp', 'preflight', 'providers', 'skills', 'tools'].map((name): [string, GoodCall] => [
      ...([`tarn/status/workspace/${name}`, {}] as const),
    ]),
    [
      'tarn/status/workspace/mcp_resources',
      { params: { serverName: 'x' }, gives: { resources: [] } },
    ],
    [
      'tarn/status/workspace/mcp_resource',
      { params: { serverName: 'x', uri: 'ui://x/page' }, fails: { code: -32602 } },
    ],
    ['tarn/status/workspace/mcp_tools', { params: { serverName: 'x' }, gives: { tools: [] } }],
    ['tarn/settings/hooks/write', { params: { event: 'Stop', hook: HOOK }, gives: { index: 0 } }],
    ['tarn/settings/hooks/list', { gives: { hooks: [{ event: 'Stop', hook: HOOK }] } }],
    [
      'tarn/settings/hooks/remove',
      { params: { event: 'Stop', index: 0 }, gives: { removed: true } },
    ],
    ['tarn/settings/mcp_servers/write', { params: { name: 'x', server: SERVER } }],
    ['tarn/settings/mcp_servers/list', { gives: { servers: [{ name: 'x', server: SERVER }] } }],
    ['tarn/settings/mcp_servers/remove', { params: { name: 'x' }, gives: { removed: true } }],
    ['tarn/settings/memory/paths', { gives: { projectMemoryFile: expect.anything() } }],
    ['tarn/settings/memory/read', { gives: { memory: { enableTeamMemory: false } } }],
    ['tarn/settings/memory/write', { params: { memory: { enableTeamMemory: false } } }],
    ['tarn/settings/providers/list', { gives: { providers: expect.anything() } }],
    ['tarn/settings/providers/connect', { params: { providerId: 'x' }, fails: { code: -32602 } }],
    [
      'tarn/settings/skills/install',
      {
        params: { skill: { slug: 'x', sourceUrl: 'http://github.com/x' } },
        fails: { message: 'Skill sourceUrl must be an HTTPS URL' },
      },
    ],
    [
      'tarn/settings/skills/set_enabled',
      { params: { slug: 'x', enabled: true }, fails: { message: 'Skill not found: x' } },
    ],
    [
      'tarn/settings/skills/delete',
      { params: { slug: 'x' }, fails: { message: 'Skill not found: x' } },
    ],
    [
      'tarn/permissions/setRules',
      {
        params: { scope: 'user', ruleType: 'deny', rules: ['Read(x)'] },
        gives: { rules: ['Read(x)'] },
      },
    ],
    ['tarn/session/loadUpdates', { gives: { updates: expect.anything() } }],
    ['renameSession', { params: { title: 'Names' }, gives: { success: true } }],
    [
      control('rewind'),
      { params: { promptId: 'x' }, fails: { data: { errorKind: 'prompt_not_found' } } },
    ],
    ['rewindSession', { params: { promptId }, gives: { success: true, prompt: 'Hello' } }],
    ['restoreSessionHistory', { params: { history: [] } }],
    [
      control('change_directory'),
      { params: { path: '.' }, gives: { cwd: expect.stringMatching(/project$/) } },
    ],
    [control('close'), {}],
    ['deleteSession', { gives: { success: true } }],
  ];
}

test('each method answers, and says what is wrong when it can not', async () => {
  const { server, home } = scene;
  // Settings and workflow are written before the program starts. The list relies on both: memory
  // has to be available, and the workflow greet is read by its name and appears among the
  // commands.
  home.write(join(home.tarnHome, 'settings.json'), '{"memory":{"enableManagedAutoMemory":true}}');
  home.write('.tarn/workflows/greet.js', 'return 1;');
  // The same answer serves every request to the model, so the test need not know which methods ask
  // it, how often or in what order. Rows that expect the text Fine. get it from here.
  server.addSteps({ text: 'Fine.', times: 'always' });
  const client = await scene.connect({ isDaemon: true });
  const { sessionId } = await client.newSession(home.project);
  // This turn gives the later rows something to read: its text is expected in the snapshots, in
  // the turn and in the answer to the rewind.
  await client.request('session/prompt', {
    sessionId,
    prompt: [{ type: 'text', text: 'Hello' }],
    _meta: { 'tarn.daemon.invocation': { sessionId, promptId: 'p1' } },
  });
  // The rewind needs the id under which the snapshot was stored, so it is taken from there and not
  // assumed to be p1.
  const { snapshots } = await client.request(status('rewind_snapshots'), { sessionId });
  const calls = listGoodCalls(sessionId, snapshots[0].promptId);
  // Sorted, the two lists must be equal. A method without a row, a row without a method or a row
  // given twice fails here, before anything is called.
  expect(calls.map(([method]) => method).sort()).toEqual(listMethods().sort());

  // An error becomes a value instead of a rejection, so the loops can compare good and bad
  // outcomes alike. From the error only the three fields that rows compare are kept.
  const ask = (method: string, params: object) =>
    client.request(method, params).then(
      (answer): GoodCall => ({ gives: answer }),
      ({ code, message, data }): GoodCall => ({ fails: { code, message, data } }),
    );
  // True for a path with session/ in it, such as tarn/status/session/turn, and for names like
  // renameSession. False for workspace and settings methods, which need no session id.
  const isAboutSession = (method: string) => /session\/|\w+Session/.test(method);
  // Nothing at all, an id that would climb out of its folder if used as a path, and values of the
  // wrong type.
  const rubbish = [{}, { sessionId: '../../x' }, { sessionId: 7, cwd: 8, name: {}, skill: 7 }];
  const before = readdirSync(home.home, { recursive: true }).length;
  for (const [method, { params }] of calls) {
    for (const wrong of rubbish) {
      const { fails } = await ask(method, wrong);
      // A method without a session may accept such input, so a success passes as code 0. What must
      // not come back is an error without a numeric code.
      expect(fails ?? { code: 0 }, method).toMatchObject({ code: expect.any(Number) });
      // In JSON-RPC this code means that the method is not found, so each name has to be known to
      // the program even when its input is wrong.
      expect(fails ?? {}, method).not.toMatchObject({ code: -32601 });
      if (isAboutSession(method)) expect(fails, method).toMatchObject({ code: -32602 });
    }
    if (!isAboutSession(method)) continue;
    // Here the input is right but the session unknown. The random id comes after the params so
    // that none of them can replace it. Either the call succeeds, or it fails with one of the two
    // codes below.
    const { fails, gives } = await ask(method, {
      cwd: home.project,
      ...params,
      sessionId: randomUUID(),
    });
    // What is not there can be closed and deleted without harm.
    expect(fails ?? gives, method).toMatchObject(
      fails ? { code: expect.toSatisfy(code => [-32602, -32002].includes(code)) } : {},
    );
  }
  // More than sixty methods got three wrong calls each, so leaving even one file for every method
  // would go over this limit.
  expect(readdirSync(home.home, { recursive: true }).length).toBeLessThan(before + 30);

  // The good calls wait until all the bad ones are done, because the last rows close and delete
  // the session. Running them afterwards also shows that the wrong input has left the session
  // usable.
  for (const [method, { params, gives = {}, fails }] of calls) {
    // Now the params come last, so a row may replace the folder or the id if it has to.
    const answer = await ask(method, { sessionId, cwd: home.project, ...params });
    // The method stands on both sides to name the row in a failure message. If an error comes
    // where none was expected, gives is absent from the answer and the comparison fails.
    expect({ method, ...answer }).toMatchObject({ method, ...(fails ? { fails } : { gives }) });
  }
});

/**
 * Takes the names from the source text of the protocol, so a method added there fails the test
 * until it gets a row in the list above.
 */
function listMethods(): string[] {
  const path = join(projectFolder, 'packages/acp-bridge/src/protocol/extMethods.ts');
  // Matches quoted names in two forms: paths such as 'tarn/control/session/goal' and plain names
  // such as 'renameSession'. Paths under tarn/client are left out; the program sends those to the
  // client and not the other way round.
  const names = readFileSync(path, 'utf8').matchAll(
    /'(tarn\/(?:control|status|settings|session|permissions)\/[\w/]+|\w+Session\w*)'/g,
  );
  // A quoted prefix such as 'tarn/control/session/' matches the pattern too, but is no method, so
  // names that end in a slash are dropped. Repeated names are kept and would upset the comparison.
  return Array.from(names, ([, name]) => name ?? '').filter(name => !name.endsWith('/'));
}
