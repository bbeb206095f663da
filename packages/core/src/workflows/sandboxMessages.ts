/** What the session and the process of a script tell each other, as JSON text. */
import { isRecord } from '../utils/json/isRecord.ts';

export type ToSandbox =
  | { type: 'start'; script: string; api: ScriptSettings; callLimitMs: number }
  | ({ type: 'answer' } & AgentAnswer)
  | { type: 'ping' };

export interface ScriptSettings {
  args: unknown;
  budgetTotal: number | null;
  maxAgents: number;
  fileName: string;
}

export type FromSandbox =
  | ({ type: 'agent' } & AgentCall)
  | { type: 'phase'; title: string }
  | { type: 'log'; line: string }
  | { type: 'logs'; lines: string[] }
  | { type: 'pong' }
  | { type: 'done'; result?: unknown }
  | { type: 'failed'; error: string };

/** One `agent()` of a script. */
export interface AgentCall {
  id: string;
  prompt: string;
  options: Record<string, unknown>;
  /** The calls before it in the same flow. */
  dependsOn: string[];
}

export interface AgentAnswer {
  id: string;
  value?: unknown;
  /** There when the call has failed. */
  error?: string;
  /** Output tokens of the run so far. */
  spent: number;
}

/** How the process ends itself when the script does not let go of it. */
export const STUCK_EXIT_CODE = 75;

/** Nothing for what no script of ours says: one that has left its context may say anything. */
export function parseFromSandbox(text: string): FromSandbox | undefined {
  const message: unknown = JSON.parse(text);
  if (!isRecord(message)) return undefined;
  const { type, id, prompt, options, dependsOn = [], title, lines, error, result } = message;
  switch (type) {
    case 'agent':
      if (typeof id !== 'string' || typeof prompt !== 'string' || !isTextList(dependsOn)) break;
      // An object may be nothing at all once it is text.
      return { type, id, prompt, options: isRecord(options) ? options : {}, dependsOn };
    case 'phase':
      return typeof title === 'string' ? { type, title } : undefined;
    case 'logs':
      return isTextList(lines) ? { type, lines } : undefined;
    case 'failed':
      return { type, error: String(error) };
    case 'done':
      return { type, result };
    case 'pong':
      return { type };
  }
  return undefined;
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(item => typeof item === 'string');
}
