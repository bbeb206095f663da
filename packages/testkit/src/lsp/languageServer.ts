import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectFolder } from '../projectFolder.ts';

export interface ServerBehaviour {
  /** Takes a line for its start, with the process id, and one for each message that arrives. */
  log?: string;
  capabilities?: Record<string, unknown>;
  /** Results by method. */
  answers?: Record<string, unknown>;
  answersAfterMs?: number;
  /** It begins to read the project with the first question, and has no answers before it is done. */
  loadsMs?: number;
  /** What it sends as soon as the client is ready; a request has an id. */
  says?: Array<{ id?: number; method: string; params: unknown }>;
  /** So many requests are refused first, because the files have changed meanwhile. */
  overtakenTimes?: number;
  /** Publishes errors unasked, this long after each change. */
  publishesAfterMs?: number;
  crashesOn?: string;
  hangsOn?: string;
  /** Goes on after its end was asked for, by the protocol and by signal. */
  ignoresEnd?: boolean;
  /** Listens there instead of reading its input. */
  port?: number;
  path?: string;
  listensAfterMs?: number;
}

export interface ReceivedMessage {
  started?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
}

/** How `.lsp.json` starts a stand-in for what real language servers won't do on demand. */
export function createServerEntry(behaviour: ServerBehaviour = {}): {
  command: string;
  args: string[];
} {
  const program = join(projectFolder, 'packages/testkit/src/lsp/languageServer.mjs');
  return { command: process.execPath, args: [program, JSON.stringify(behaviour)] };
}

/** The real one that comes with the compiler of this repository. */
export const typescriptServer = {
  command: process.execPath,
  args: [join(projectFolder, 'node_modules', 'typescript', 'bin', 'tsc'), '--lsp', '--stdio'],
};

export function readReceived(log: string): ReceivedMessage[] {
  const lines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : [];
  return lines.map((line): ReceivedMessage => JSON.parse(line));
}
