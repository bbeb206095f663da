/** Who calls a function, and what it calls. */
import type { LspCallHierarchyItem, LspRange } from '../../lsp/lspTypes.ts';
import { ALL, type Answer, type LspCall, type Query } from './lspCall.ts';
import {
  describeCallHierarchyItem,
  formatCallHierarchyItem,
  formatCallSites,
  formatLocationWithServer,
} from './lspFormatting.ts';
import { hintAtColumn, resolveLocation } from './lspTarget.ts';

/**
 * Looks up the items at a position and gives them as lines and as JSON. A string as the answer,
 * here and in the other functions, is a finished message that needs no formatting.
 */
export async function prepareCalls(
  call: LspCall,
  { service, limit, options }: Query,
): Promise<Answer> {
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const text = formatLocationWithServer(location, call.projectRoot);
  const found = await service.questions.prepareCallHierarchy(
    location,
    location.serverName,
    ALL,
    options,
  );
  // The filter runs before the cut, so items that are dropped take no places from the ones that
  // may be shown.
  const items = call.keepReadable(found, ({ uri }) => uri).slice(0, limit);
  if (items.length === 0) {
    return `No call hierarchy items found for ${text}.${hintAtColumn(call)}`;
  }
  // The JSON holds the whole items, cut to the same limit as the lines.
  return {
    heading: `Call hierarchy items for ${text}:`,
    lines: items.map((item, index) => formatCallHierarchyItem(item, index, call.projectRoot)),
    left: found.length - items.length,
    appendix: `Call hierarchy items (JSON):\n${JSON.stringify(items)}`,
  };
}

export async function listIncomingCalls(call: LspCall, query: Query): Promise<Answer> {
  const item = await findItem(call, query);
  if (typeof item === 'string') return item;
  const { service, options } = query;
  // The question goes to the server that the item names. All calls are asked for, as formatCalls
  // filters and cuts them later.
  const calls = await service.questions.incomingCalls(item, item.serverName, ALL, options);
  // The caller stands in `from` here and the called function in `to` below. Both become `item`, so
  // that one function can format either direction.
  const found = calls.map(({ from, fromRanges }) => ({ item: from, fromRanges }));
  return formatCalls(call, query.limit, found, 'Incoming calls', item);
}

export async function listOutgoingCalls(call: LspCall, query: Query): Promise<Answer> {
  const item = await findItem(call, query);
  if (typeof item === 'string') return item;
  const { service, options } = query;
  const calls = await service.questions.outgoingCalls(item, item.serverName, ALL, options);
  // By the protocol the ranges lie in the calling function, so here they belong to the item asked
  // about and not to `to`.
  const found = calls.map(({ to, fromRanges }) => ({ item: to, fromRanges }));
  return formatCalls(call, query.limit, found, 'Outgoing calls', item);
}

/** The given item, or that of the function at the given position. */
async function findItem(
  call: LspCall,
  { service, options }: Query,
): Promise<LspCallHierarchyItem | string> {
  // A given item wins over a position and saves the question to the server. With neither of them
  // the answer says that an item is required.
  const given = call.getItem();
  if (given) return given;
  if (!call.params.filePath) return 'callHierarchyItem is required for this operation.';
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const found = await service.questions.prepareCallHierarchy(
    location,
    location.serverName,
    1,
    options,
  );
  // Undefined when the server found nothing or when the filter dropped the item. Both cases give
  // the same message.
  const [item] = call.keepReadable(found, ({ uri }) => uri);
  const text = formatLocationWithServer(location, call.projectRoot);
  return item ?? `No call hierarchy items found for ${text}.${hintAtColumn(call)}`;
}

function formatCalls(
  call: LspCall,
  limit: number,
  calls: ReadonlyArray<{ item: LspCallHierarchyItem; fromRanges: LspRange[] }>,
  what: string,
  of: LspCallHierarchyItem,
): Answer {
  const text = describeCallHierarchyItem(of, call.projectRoot);
  const readable = call.keepReadable(calls, ({ item }) => item.uri);
  if (readable.length === 0) return `No ${what.toLowerCase()} found for ${text}.`;
  const lines = readable
    .slice(0, limit)
    .map(
      ({ item, fromRanges }, index) =>
        formatCallHierarchyItem(item, index, call.projectRoot) + formatCallSites(fromRanges),
    );
  // Counts only readable calls: with 25 of them and a limit of 10, `left` is 15.
  return { heading: `${what} for ${text}:`, lines, left: readable.length - lines.length };
}
