/*
 * Calls the reminder builders with plain objects and checks the texts they return: order and
 * grouping, the limits on size, and undefined where there is nothing to tell.
 */
import { expect, test } from 'vitest';
import {
  buildAddedAgentsReminder,
  buildChangedAgentsReminder,
  buildChangedMcpToolsReminder,
  buildChangedSkillsReminder,
  buildDeferredToolsReminderBody,
  buildMcpServerInstructionsReminderFromEntries,
  MAX_SERVER_TOOL_LISTING_CHARS,
  MAX_SKILL_LISTING_CHARS,
  trimSkillEntriesTowardsBudget,
} from './reminders.ts';

/**
 * b stands before a, so the a-first order expected further down shows that the builders sort.
 */
const agents = [
  { name: 'b', description: 'Says "hi"\nand more' },
  { name: 'a', description: 'A' },
];

test('deferred tools stand below their servers', () => {
  const own = [
    { name: 'z', description: 'Z' },
    { name: 'y', description: 'Y' },
  ];
  const ofServers = [
    { name: 't2', description: 'two', serverName: 's' },
    { name: 't3', description: 'three', serverName: 'r' },
    { name: 't1', description: 'one', serverName: 's' },
  ];
  const body = buildDeferredToolsReminderBody([...ofServers, ...own], 'Intro') ?? '';
  // The first two blocks are the intro and the notice that descriptions are data; the listing
  // starts at the third.
  expect(body.split('\n\n').slice(2)).toEqual([
    '### Bundled\n- y: "Y"\n- z: "Z"',
    '### MCP servers\n#### r\n- t3: "three"\n#### s\n- t1: "one"\n- t2: "two"',
  ]);
  expect(buildDeferredToolsReminderBody(own, 'Intro')).not.toContain('### MCP');
  expect(buildDeferredToolsReminderBody(ofServers, 'Intro')).not.toContain('### Bundled');
});

test('a server with thousands of tools leaves room for the others', () => {
  const tools = Array.from({ length: 5_000 }, (_, index) => ({
    name: `tool_${index}`,
    description: 'x'.repeat(1_000),
    serverName: 'huge',
  }));
  const small = { name: 'a', description: 'A', serverName: 'small' };
  const body = buildDeferredToolsReminderBody([...tools, small], 'Intro') ?? '';
  // Two servers share the limit, so the huge one gets 12,000 characters. At nearly 120 a line that
  // is about a hundred tools, which leaves a count in the 4,000s. The extra 2,000 covers the
  // intro, the headings and the small server.
  expect(body.length).toBeLessThan(MAX_SERVER_TOOL_LISTING_CHARS + 2_000);
  expect(body).toMatch(/- and 4\d{3} more, found by a keyword query\n#### small\n- a: "A"/);
});

test('where there is nothing to say, there is no reminder', () => {
  // Instructions made of white space alone count as none.
  const blank = new Map([['s', ' \n']]);
  expect([
    buildMcpServerInstructionsReminderFromEntries(blank),
    buildDeferredToolsReminderBody([], 'Intro'),
    buildChangedMcpToolsReminder([], []),
    buildChangedSkillsReminder([], []),
    buildAddedAgentsReminder([]),
    buildChangedAgentsReminder([], []),
  ]).toEqual(Array(6).fill(undefined));
});

test('changes name what came and what went', () => {
  expect(buildChangedAgentsReminder(agents, [])).toBe(buildAddedAgentsReminder(agents));
  const changed = buildChangedAgentsReminder(agents, ['y', 'x']);
  // The line break in the description has become a space, and its quotes are escaped as in JSON.
  expect(changed).toContain('now available:\n- a: "A"\n- b: "Says \\"hi\\" and more"\n\n');
  expect(changed).toContain('listing.\n- "x"\n- "y"\n');
  expect(buildChangedAgentsReminder([], ['x'])).not.toContain('now available');
  expect(buildChangedMcpToolsReminder([], ['x'])).toContain('- "x"');
});

test('thousands of skills of a project fill no conversation, and hide none of the user', () => {
  const many = Array.from({ length: 5_000 }, (_, index) => ({
    name: `a${index}`,
    description: 'long words '.repeat(500),
    level: 'project',
  }));
  // The name sorts behind all the others, so this skill is listed for its level and not for its
  // place in the alphabet.
  const own = { name: 'z', description: 'My own.', level: 'user' };
  const reminder = buildChangedSkillsReminder([...many, own], []) ?? '';
  expect(reminder.length).toBeLessThan(70_000);
  expect(reminder).toContain('My own.');
  expect(reminder).toMatch(/Not listed here: 4\d\d\d more/);
});

test('a long list of skills is shortened, but not what comes with the program', () => {
  // The second line alone fills the limit, so shortening must set in. It keeps the first line and
  // drops whenToUse.
  const long = `First line\n${'x'.repeat(MAX_SKILL_LISTING_CHARS)}`;
  const entries = ['user', 'bundled'].map(level => ({
    name: level,
    description: long,
    whenToUse: 'often',
    level,
  }));
  expect(trimSkillEntriesTowardsBudget(entries)).toEqual([
    { name: 'user', description: 'First line', level: 'user' },
    entries[1],
  ]);
  const few = [{ name: 'a', description: 'b\nc' }];
  // toBe asks for the very same array: a list within the limit is not even copied, and its line
  // break stays.
  expect(trimSkillEntriesTowardsBudget(few)).toBe(few);
});
