/*
 * Drives `ReminderQueues` as a session would: a list of what is there now goes in, and the text
 * for the model, or undefined, comes out. Each test builds its own queues, since what was told
 * earlier decides what is told next. The calls within a test therefore depend on their order.
 */
import { expect, test } from 'vitest';
import { SubagentManager } from '../../agents/definitions/subagentManager.ts';
import { Config } from '../../config/config.ts';
import { TestTool } from '../../tools/base/testTools.ts';
import type { DeferredToolSummary } from '../../tools/base/toolRegistry.ts';
import { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import { ReminderQueues } from './reminderQueues.ts';

const lookup: DeferredToolSummary = { name: 'lookup', description: 'Finds', serverName: 'library' };
const own: DeferredToolSummary = { name: 'own', description: 'Built in' };

function createQueues() {
  const config = new Config();
  const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(config);
  config.toolRegistry = registry;
  return { queues: new ReminderQueues(config), registry, config };
}

test('tools of servers are announced when they come and when they are really gone', () => {
  const { queues, registry } = createQueues();
  const announce = (...tools: DeferredToolSummary[]) => {
    queues.queueAddedMcpToolsReminder(tools);
    return queues.takeChangedMcpToolsReminder();
  };
  queues.rememberAnnouncedDeferredTools([own.name]);
  expect(announce(own, lookup)).toMatch(/became reachable[\s\S]*lookup/);
  expect(announce(own, lookup)).toBeUndefined();

  // Loaded for use: no longer held back, but still there.
  registry.registerTool(new TestTool('lookup'));
  // `lookup` is missing from the held-back list, but the registry knows its name, so no removal is
  // queued.
  expect(announce(own)).toBeUndefined();

  const { queues: others } = createQueues();
  others.rememberAnnouncedDeferredTools([lookup.name]);
  others.queueAddedMcpToolsReminder([]);
  // The empty list before this queued a removal of `lookup`. Its return withdraws that, and as it
  // is still announced it is not added either, so nothing is left to tell.
  others.queueAddedMcpToolsReminder([lookup]);
  expect(others.takeChangedMcpToolsReminder()).toBeUndefined();
  others.queueAddedMcpToolsReminder([]);
  expect(others.takeChangedMcpToolsReminder()).toMatch(/no longer available[\s\S]*lookup/);
});

test('instructions of a server are told once, and again when it comes back', () => {
  const { queues } = createQueues();
  const announce = (entries: Array<[string, string]>) => {
    queues.queueMcpServerInstructionsReminder(new Map(entries));
    return queues.takeMcpServerInstructionsReminder();
  };
  expect(announce([['library', ' ']])).toBeUndefined();
  expect(announce([['library', 'Be quiet.']])).toContain('Be quiet.');
  expect(announce([['library', 'Be quiet.']])).toBeUndefined();
  // Nothing is said when the server goes, but its announced text is forgotten. Without this step
  // the next call would find the same text and stay silent.
  expect(announce([])).toBeUndefined();
  expect(announce([['library', 'Be quiet.']])).toContain('Be quiet.');
});

test('changes of subagents are told, also after a list that could not be read', async () => {
  const { queues, config } = createQueues();
  let names: string[] | undefined = ['reader'];
  const manager = new SubagentManager(config);
  // Reads `names` at each call, so a later assignment changes the list, or makes it fail when
  // undefined.
  manager.listSubagents = async () => {
    if (!names) throw new Error('unreadable');
    const rest = { systemPrompt: 'Help.', level: 'user', filePath: '' } as const;
    return names.map(name => ({ name, description: 'Helps', ...rest }));
  };
  config.subagentManager = manager;
  await queues.seedAgentReminderDedupFromCurrent();
  expect(await queues.takeChangedAgentsReminder()).toBeUndefined();
  names = ['writer'];
  expect(await queues.takeChangedAgentsReminder()).toMatch(/writer[\s\S]*no longer[\s\S]*reader/);
  names = undefined;
  await queues.seedAgentReminderDedupFromCurrent();
  names = ['writer'];
  // `writer` was told before. It comes again only because the failed seeding emptied the announced
  // names.
  expect(await queues.takeChangedAgentsReminder()).toContain('writer');
});
