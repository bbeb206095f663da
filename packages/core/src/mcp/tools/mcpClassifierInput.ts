/** What an automatic reviewer sees of a call: enough to judge it, and never more than it can read. */
import type { ToolAnnotations } from '@modelcontextprotocol/client';
import { cutText } from '../../utils/text/formatters.ts';

export interface McpClassifierCall {
  serverName: string;
  serverToolName: string;
  params: Readonly<Record<string, unknown>>;
  annotations?: ToolAnnotations | undefined;
}

export function buildMcpClassifierInput(call: McpClassifierCall): Record<string, unknown> {
  // Both names and the arguments draw on this one object, in that order. A server name of 9,000
  // characters thus uses up all 4,000 and leaves nothing for the arguments.
  const budget = { left: MCP_CLASSIFIER_MAX_TOTAL_CHARS, isExceeded: false };
  const server = takeText(call.serverName, budget);
  const tool = takeText(call.serverToolName, budget);
  const isNameCut = budget.isExceeded;
  // Only the flag starts afresh, not the count, so that a cut name isn't reported as cut
  // arguments.
  budget.isExceeded = false;
  const args = project(call.params, budget);
  const annotations = projectAnnotations(call.annotations);
  return {
    server,
    tool,
    ...(annotations ? { annotations } : {}),
    arguments: args,
    ...(budget.isExceeded ? { arguments_truncated: true } : {}),
    ...(isNameCut ? { name_truncated: true } : {}),
  };
}

interface Budget {
  left: number;
  isExceeded: boolean;
}

function takeText(text: string, budget: Budget): string {
  const taken = cutText(text, Math.max(budget.left, 0));
  budget.left -= taken.length;
  if (taken.length < text.length) budget.isExceeded = true;
  return taken;
}

/** No single text takes everything: a dangerous argument must not hide behind a long one. */
function project(value: unknown, budget: Budget, depth = 0): unknown {
  if (typeof value === 'string') {
    // A text may take half of what is left. With 3,994 left, one of 100,000 characters is cut to
    // about 1,997, and the members after it share the rest.
    const part = { left: Math.ceil(budget.left / 2), isExceeded: false };
    const fits = value.length <= part.left;
    const taken = takeText(value, fits ? budget : part);
    if (!fits) budget.left -= taken.length;
    budget.isExceeded ||= part.isExceeded;
    return taken;
  }
  if (typeof value !== 'object' || value === null) {
    // Numbers and booleans are charged but not cut, so the count can fall below zero; takeText
    // therefore clamps it.
    budget.left -= String(value).length;
    return value;
  }
  // The arguments object has depth 0. Texts and numbers at depth 6 have already returned above;
  // only objects and arrays are replaced here.
  if (depth >= MAX_DEPTH) {
    budget.isExceeded = true;
    return '…';
  }
  const entries = Object.entries(value);
  const kept: Array<[string, unknown]> = [];
  for (const [name, member] of entries) {
    // Entries are taken in order, and the first name that would leave no character for its value
    // ends the loop. Array indexes count as names too.
    if (budget.left <= name.length) {
      budget.isExceeded = true;
      break;
    }
    budget.left -= name.length;
    kept.push([name, project(member, budget, depth + 1)]);
  }
  return Array.isArray(value) ? kept.map(([, member]) => member) : Object.fromEntries(kept);
}

function projectAnnotations(annotations: ToolAnnotations | undefined): object | undefined {
  // Hints that aren't boolean are dropped, as is the title, since none of this is charged to the
  // budget.
  const hints = HINTS.filter(name => typeof annotations?.[name] === 'boolean');
  if (hints.length === 0) return undefined;
  return Object.fromEntries(hints.map(name => [name, annotations?.[name]]));
}

const HINTS = ['readOnlyHint', 'destructiveHint', 'idempotentHint', 'openWorldHint'] as const;
const MAX_DEPTH = 6;
export const MCP_CLASSIFIER_MAX_TOTAL_CHARS = 4_000;
