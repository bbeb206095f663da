/*
 * Turns the HTML handed to a worker thread into Markdown and posts it back as one message.
 * Conversion starts by itself only where string worker data is present; any other importer just
 * gets the shared converter.
 */
import { parentPort, workerData } from 'node:worker_threads';
import type TurndownService from 'turndown';
import { addTableRules, replaceBlank } from './markdownTables.ts';

let service: Promise<TurndownService> | undefined;

/** Loaded with the first page and shared by all that follow. */
export function getTurndownService(): Promise<TurndownService> {
  service ??= createService();
  return service;
}

async function createService(): Promise<TurndownService> {
  const { default: Turndown } = await import('turndown');
  const created = new Turndown({
    headingStyle: 'atx',
    codeBlockStyle: 'fenced',
    // Turndown handles blank nodes before it looks at added rules, so empty cells need this hook.
    blankReplacement: (_content, node) => replaceBlank(node),
  });
  created.remove(['script', 'style', 'noscript']);
  created.addRule('pictures', { filter: 'img', replacement: () => '' });
  addTableRules(created);
  return created;
}

if (parentPort && typeof workerData === 'string') {
  const turndown = await getTurndownService();
  parentPort.postMessage(turndown.turndown(workerData));
}
