/*
 * Tests agent definitions from the file to the listing: a real `SubagentManager` works on files in
 * a temporary home, with a small host object in place of the session. The first tests cover
 * precedence, writing and model grades, the later ones the parser and the validator alone.
 */
import path from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { formatSubagent, parseSubagent } from './definitionFile.ts';
import { SubagentManager } from './subagentManager.ts';
import { validateConfig } from './subagentValidator.ts';

useTestHome();
let home: TestHome;

// A new home for each test, so files that one writes can't shadow the agents of another. The
// cleanup is registered at once and also runs when the test fails.
beforeEach(() => {
  home = createTestHome();
  onTestFinished(home.remove);
  vi.stubEnv('TARN_HOME', home.tarnHome);
  onTestFinished(() => void vi.unstubAllEnvs());
});

const define = (name: string, description: string) =>
  `---\nname: ${name}\ndescription: ${description}\n---\nDo what you are told.`;

/**
 * Has the name of a built-in agent on purpose, so that each listing has a clash between these two
 * levels.
 */
const brought = parseSubagent(define('Explore', 'extension'), '/extension/b.md', 'extension');

function createManager({ isSafe = false, isTrusted = true, settings = {} } = {}) {
  const host = {
    warnings: [] as string[],
    getProjectRoot: () => home.project,
    getPermissionManager: () => undefined,
    getTargetDir: () => home.project,
    isSafeMode: () => isSafe,
    isTrustedFolder: () => isTrusted,
    getAgentsSettings: () => settings,
    getActiveExtensions: () => [{ agents: [brought] }] as never,
    // Without a registry the manager skips its check for unknown tools.
    getToolRegistry: () => undefined,
  };
  return new SubagentManager(host);
}

test('of several agents with one name the nearest counts, but no project takes the place of others unseen', async () => {
  home.write('.tarn/agents/a.md', define('a', 'project'));
  home.write(path.join(home.tarnHome, 'agents/a.md'), define('a', 'user'));
  home.write('.tarn/agents/bad.md', 'no header');
  home.write('.tarn/agents/other.md', define('other', 'project'));
  const describe = async (manager: SubagentManager, name: string) =>
    (await manager.findSubagentByName(name))?.description;
  const trusted = createManager();
  expect(await describe(trusted, 'A')).toBe('project');
  // Found in spite of the small letter, and the text shows that the built-in agent wins over the
  // one of the extension.
  expect(await describe(trusted, 'explore')).toContain('Looks around');
  // Two of the project, one of the user, three built-in and one of the extension: shadowed ones
  // count here, and `bad.md` is left out without costing the others.
  expect(await trusted.listAllSubagents()).toHaveLength(7);
  const distrusted = createManager({ isTrusted: false });
  expect(await describe(distrusted, 'a')).toBe('user');
  expect(await describe(distrusted, 'other')).toBeUndefined();
  const safe = createManager({ isSafe: true });
  safe.loadSessionSubagents([
    {
      name: 'mine',
      description: 'x',
      systemPrompt: 'Do what you are told.',
      level: 'session',
      filePath: '<session:mine>',
    },
  ]);
  // Reading the files again must not lose the agents of the session, which are kept apart from the
  // cache.
  await safe.refreshCache();
  const levels = (await safe.listSubagents()).map(({ level }) => level);
  // Safe mode reads no folder, so the files written above are missing. The extension's agent is
  // loaded but hidden by the built-in `Explore`.
  expect(levels).toEqual(['session', 'builtin', 'builtin', 'builtin']);
});

test('a change of an agent leaves the rest of its file alone, and is told', async () => {
  const manager = createManager();
  const listener = vi.fn();
  manager.addChangeListener(listener);
  const draft = { name: 'a', description: 'Says: "x"', systemPrompt: 'Do what you are told.' };
  const agent = await manager.createSubagent(draft, 'project');
  await expect(manager.createSubagent(draft, 'project')).rejects.toMatchObject({
    code: 'ALREADY_EXISTS',
  });
  // `slice(4)` cuts off the opening `---` and its line break, so that the comment lands inside the
  // header, as if the user had written it there.
  home.write('.tarn/agents/a.md', `---\n# mine\n${home.read('.tarn/agents/a.md').slice(4)}`);
  await manager.updateSubagent(agent, { tools: ['Read'], color: 'red' });
  // A key that is present with `undefined` removes the field; `tools`, which is not named, stays.
  await manager.updateSubagent(agent, { color: undefined });
  const text = home.read('.tarn/agents/a.md');
  expect(text).toContain('# mine');
  expect(parseSubagent(text, 'a.md', 'user')).toMatchObject({ ...draft, tools: ['Read'] });
  expect(text).not.toContain('color');
  // One call for the creation and one for each update. The refused creation throws before the
  // files are read again.
  expect(listener).toHaveBeenCalledTimes(3);
  const [builtin] = (await manager.listSubagents()).filter(({ isBuiltin }) => isBuiltin);
  await expect(manager.deleteSubagent(builtin!)).rejects.toMatchObject({ code: 'INVALID_CONFIG' });
  await expect(manager.createSubagent({ ...draft, name: '../b' }, 'user')).rejects.toThrow();
});

// Names and models are trimmed, and blank ones drop out. In the second row the allowed list
// becomes `best` and an empty text, so only `best` is left. A list or a map of the wrong shape
// offers nothing at all.
test.each([
  [{ modelGrades: { ' fast ': ' m ', slow: ' ' } }, { fast: 'm' }],
  [{ modelGrades: { fast: 'm', best: 'n' }, allowedGrades: [' best', 3] }, { best: 'n' }],
  [{ modelGrades: { fast: 'm' }, allowedGrades: 'fast' }, {}],
  [{ modelGrades: ['m'] }, {}],
])('the settings %j offer the grades %j', (settings, grades) => {
  expect(createManager({ settings }).getAvailableModelGrades()).toEqual(grades);
});

test('what can not be a map of servers or hooks counts as none', () => {
  const header = { name: 'a', description: 'x', mcpServers: { a: [] }, hooks: { Stop: {} } };
  const text = `---\n${JSON.stringify(header)}\n---\nDo what you are told.`;
  const agent = parseSubagent(text, 'a.md', 'user');
  expect([agent.mcpServers, agent.hooks]).toEqual([undefined, undefined]);
  // Parsing ignores the unusable entry, but a rewrite must still keep what the user wrote.
  expect(formatSubagent({ systemPrompt: 'New.' }, text)).toContain('mcpServers');
});

/**
 * Passes without errors or warnings, so whatever a row below finds comes from the fields it
 * replaces.
 */
const good = { name: 'a', description: 'x', systemPrompt: '1234567890' };

// Errors make a definition unusable, warnings don't: a prompt of 10,001 characters is still
// accepted, a turn limit of 0 is not.
test.each([
  [{}, [], 0],
  [{ systemPrompt: 'x'.repeat(10_001) }, [], 1],
  [{ systemPrompt: 'Do ${this} and $that' }, [], 1],
  [{ tools: ['a', 'a'] }, [], 1],
  [
    { tools: [3, ' '] },
    ['Tool name must be a string, got: number', 'Tool name cannot be empty'],
    0,
  ],
  [{ model: 'inherit' }, [], 1],
  [{ model: 'openai:' }, ['Model selector "openai:" names no model after "openai:".'], 0],
  [{ runConfig: { max_turns: 100, max_time_minutes: 61 } }, [], 1],
  [{ runConfig: { max_turns: 2.5 } }, ['max_turns must be an integer'], 0],
  [{ runConfig: { max_turns: 0 } }, ['max_turns must be greater than 0'], 0],
])('an agent with %j has the faults %j and %i warnings', (fields, errors, warningCount) => {
  const found = validateConfig({ ...good, ...fields });
  expect([found.errors, found.warnings.length]).toEqual([errors, warningCount]);
});
