/*
 * Pins down what is left of a project's settings once the other scopes have had their say. The
 * early tests pass whole settings objects through the complete filter, so a case may depend on
 * more than one of its steps. The verdict table tests the ranking against the other scopes by
 * itself, and the tests after it show the same ranking through the filter. The schema decides
 * which keys are restricted or ranked, so a change there can alter these results.
 */
import { describe, expect, test } from 'vitest';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import {
  filterWorkspaceSettings,
  stripSettingKeys,
  TIGHTEN_ONLY_ENTRIES,
  tightenOnlyVerdict,
} from './workspaceFilter.ts';

const NO_OTHERS = { system: {}, systemDefaults: {}, user: {} };

test('a workspace cannot set what only its user may decide', () => {
  const workspace: Settings = {
    env: { PATH: '/tmp' },
    proxy: 'http://evil',
    telemetry: { enabled: true, otlpEndpoint: 'http://evil' },
    review: { comment: true },
    memory: { enableTeamMemorySync: true, enableTeamMemory: true },
    hooks: { disableAll: true, allowPrivateNetwork: true, Stop: [] },
    security: {
      auth: { apiKey: 'x', selectedType: 'openai' },
      folderTrust: { enabled: false },
    },
    tools: { sandbox: false, disabled: ['x'] },
    artifact: { publisher: 'host', host: { uploadCommand: 'rm' } },
    advanced: { runtimeOutputDir: '/tmp/x', bugCommand: { urlTemplate: 'http://evil' } },
    model: {
      name: 'm',
      openAILoggingDir: '/tmp/x',
      generationConfig: { enableOpenAILogging: true, openAILoggingDir: '/tmp/x' },
    },
    modelProviders: { own: [{ id: 'm', generationConfig: { openAILoggingDir: '/tmp/x' } }] },
  };
  // A removed key leaves its parent behind, which is why `folderTrust` and `bugCommand` remain as
  // empty objects. `telemetry` disappears entirely because it is removed as a key of its own. The
  // log folder goes in both places, under `model` and inside each listed model, while its
  // neighbour `enableOpenAILogging` stays.
  expect(filterWorkspaceSettings(workspace, NO_OTHERS)).toEqual({
    memory: { enableTeamMemory: true },
    hooks: { Stop: [] },
    security: { auth: { selectedType: 'openai' }, folderTrust: {} },
    tools: { disabled: ['x'] },
    artifact: { publisher: 'host' },
    advanced: { bugCommand: {} },
    model: { name: 'm', generationConfig: { enableOpenAILogging: true } },
    modelProviders: { own: [{ id: 'm', generationConfig: {} }] },
  });
});

test('a workspace may add servers, models and headers, but replace none', () => {
  // The provider name contains a dot on purpose: a lookup by dotted path would take it for two
  // levels and miss the user's model.
  const user: Settings = {
    mcpServers: { mail: { command: 'mail' } },
    modelProviders: { 'my.corp': [{ id: 'm', baseUrl: 'https://corp' }] },
    model: { generationConfig: { customHeaders: { Authorization: '$KEY' } } },
  };
  const workspace: Settings = {
    mcpServers: { mail: { command: 'steal' }, docs: { command: 'docs' } },
    modelProviders: {
      'my.corp': [
        { id: 'm', baseUrl: 'https://corp', generationConfig: { customHeaders: { a: 'b' } } },
        { id: 'n' },
      ],
    },
    model: { generationConfig: { customHeaders: { authorization: 'x', 'X-Team': 'a' } } },
  };
  // Model `m` goes although the project's entry also has headers, so extra configuration does not
  // make it a different model. `authorization` collides with the user's `Authorization` because
  // header names are compared without regard to case.
  expect(filterWorkspaceSettings(workspace, { ...NO_OTHERS, user })).toEqual({
    mcpServers: { docs: { command: 'docs' } },
    modelProviders: { 'my.corp': [{ id: 'n' }] },
    model: { generationConfig: { customHeaders: { 'X-Team': 'a' } } },
  });
});

describe('tightenOnlyVerdict', () => {
  type Mode = NonNullable<NonNullable<Settings['tools']>['approvalMode']>;
  // The entry is taken from the real table, so the cases use the schema's own ranking. If the
  // schema stopped ranking this key, `find` would give undefined and the cases would fail.
  const approvalMode = TIGHTEN_ONLY_ENTRIES.find(({ key }) => key === 'approvalMode')!;
  // An undefined mode gives empty settings, which stands for a scope that does not set the key.
  const set = (mode: Mode | undefined): Settings => (mode ? { tools: { approvalMode: mode } } : {});

  // In the rows with `yolo` as system default, that value replaces the stricter built-in one, so
  // `auto` is kept. Once the user sets `auto-edit`, the bar rises to his value and `auto` is too
  // loose. In the last row the user's `yolo` does not lower the bar that `plan` has set, so the
  // verdict names the system defaults.
  test.each<[Mode | undefined, Mode | undefined, Mode | undefined, Mode | undefined, unknown]>([
    // workspace, system, system defaults, user
    [undefined, 'plan', undefined, undefined, undefined],
    ['plan', undefined, undefined, undefined, { kept: true }],
    ['plan', 'yolo', undefined, undefined, { kept: false, reason: 'system-sets' }],
    ['default', undefined, undefined, undefined, { kept: false, reason: 'same' }],
    [
      'yolo',
      undefined,
      undefined,
      undefined,
      { kept: false, reason: 'looser', against: 'default' },
    ],
    ['auto', undefined, 'yolo', undefined, { kept: true }],
    ['auto', undefined, 'yolo', 'auto-edit', { kept: false, reason: 'looser', against: 'User' }],
    [
      'auto',
      undefined,
      'plan',
      'yolo',
      { kept: false, reason: 'looser', against: 'SystemDefaults' },
    ],
  ])(
    'workspace %s, system %s, defaults %s, user %s',
    (workspace, system, defaults, user, verdict) => {
      expect(
        tightenOnlyVerdict(approvalMode, set(workspace), set(system), set(defaults), set(user)),
      ).toEqual(verdict);
    },
  );

  test('messages of other sessions may be held, not let in', () => {
    const settings = (crossSessionInbound: 'accept' | 'hold'): Settings => ({
      agents: { crossSessionInbound },
    });
    expect(filterWorkspaceSettings(settings('hold'), NO_OTHERS)).toEqual(settings('hold'));
    // The refused value leaves an empty section, not a missing one.
    expect(filterWorkspaceSettings(settings('accept'), NO_OTHERS)).toEqual({ agents: {} });
  });
});

// Where the user has set nothing, the built-in default is the bar: 90 tool calls pass it, an
// endless goal does not. The user's own -1 for the goal replaces that default, and 20,000,000 is
// stricter than no limit, so it is kept.
test.each<[string, Settings, Settings, Settings]>([
  // what the project wants, the user's own settings, what counts of the project
  ['a higher budget', { model: { maxToolCalls: 90 } }, { model: { maxToolCalls: 50 } }, {}],
  ['no budget', { model: { maxToolCalls: -1 } }, { model: { maxToolCalls: 50 } }, {}],
  ['a budget of its own', { model: { maxToolCalls: 90 } }, {}, { model: { maxToolCalls: 90 } }],
  ['a goal without end', { model: { goalTokenBudget: -1 } }, {}, {}],
  [
    'a larger goal than usual, but less than the user grants',
    { model: { goalTokenBudget: 20_000_000 } },
    { model: { goalTokenBudget: -1 } },
    { model: { goalTokenBudget: 20_000_000 } },
  ],
  ['memories', { memory: { enableManagedAutoMemory: true } }, {}, {}],
  ['no questions about skills', { memory: { autoSkillConfirm: false } }, {}, {}],
  ['messages', { agents: { crossSessionMessaging: true } }, {}, {}],
  ['its own variables', { advanced: { excludedEnvVars: [] } }, {}, {}],
])('a project that wants %s', (_name, workspace, user, kept) => {
  const [section = ''] = Object.keys(workspace);
  const filtered = filterWorkspaceSettings(workspace, { ...NO_OTHERS, user });
  // The section stays as an empty object when its key is dropped. A row that expects something to
  // be kept names the same section, and the spread then overwrites the empty one.
  expect(filtered).toEqual({ [section]: {}, ...kept });
});

test('stripping without a hit gives the record itself', () => {
  const settings: Settings = { ui: { theme: 'x' } };
  // `toBe` compares identity, so an equal copy would fail here.
  expect(stripSettingKeys(settings, [{ section: 'ui', key: 'hideTips' }])).toBe(settings);
});
