/** What is wrong in the whole project: most of it is old, and the model wants to know of its own changes. */
import { basename, dirname } from 'node:path';
import type { LspDiagnostic } from '../../lsp/lspTypes.ts';
import { ALL, type Answer, type LspCall, type Query } from './lspCall.ts';
import { compareSeverity, formatDiagnostic, formatUri } from './lspFormatting.ts';

interface Found {
  uri: string;
  diagnostic: LspDiagnostic;
}

/**
 * Answers in one of two shapes: a short list in full, or the diagnostics of files changed in this
 * session up to the limit, followed by one line for each folder of the others. The folder lines
 * are not cut by the limit.
 */
export async function listWorkspaceDiagnostics(
  call: LspCall,
  { service, limit, options }: Query,
): Promise<Answer> {
  // Asks for all instead of `limit`, because unreadable files are dropped and the rest sorted
  // first. A limit set here could cut off just those that matter.
  const files = await service.questions.workspaceDiagnostics(call.params.serverName, ALL, options);
  // Filtering comes before counting, so the totals in the heading leave out files that may not be
  // read.
  const found = call
    .keepReadable(files, ({ uri }) => uri)
    .flatMap(({ uri, diagnostics }) => diagnostics.map(diagnostic => ({ uri, diagnostic })));
  if (found.length === 0) return 'No diagnostics found in the workspace.';
  const describe = ({ uri, diagnostic }: Found) =>
    formatDiagnostic(uri, diagnostic, call.projectRoot);
  const sorted = found.toSorted((a, b) => compareSeverity(a.diagnostic, b.diagnostic));
  // With a limit of 50, 20 diagnostics are shown in full and 21 are summarized; with a limit of 5,
  // the summary starts at 6.
  if (found.length <= Math.min(limit, SHOWN_IN_FULL)) {
    return { heading: 'Diagnostics in the workspace:', lines: sorted.map(describe) };
  }
  const own = sorted.filter(({ uri }) => call.hasChanged(uri));
  const others = sorted.filter(({ uri }) => !call.hasChanged(uri));
  const shown = own.slice(0, limit);
  // With 30 own diagnostics and a limit of 10 this reads "10 of the 30 in files …"; with 8 it is
  // just "8 in files …".
  const scope =
    own.length > 0
      ? `${shown.length < own.length ? `${shown.length} of the ${own.length}` : own.length} in files that were changed in this session, then a line for each folder`
      : 'none in files that were changed in this session, so there is a line for each folder';
  return {
    heading: `${found.length} diagnostics in the workspace; ${scope}. The operation diagnostics shows those of one file:`,
    lines: [...shown.map(describe), ...summarizeFolders(others, call.projectRoot)],
  };
}

/** "src/old: 12 error, 3 warning in 4 files: a.ts, b.ts, c.ts, …" */
export function summarizeFolders(found: readonly Found[], projectRoot: string): string[] {
  const folders = group(found, ({ uri }) => dirname(formatUri(uri, projectRoot)));
  return folders.map(([folder, inFolder]) => {
    const kinds = group(inFolder, ({ diagnostic }) => diagnostic.severity ?? 'error');
    const counts = kinds.map(([kind, { length }]) => `${length} ${kind}`).join(', ');
    // Base names are enough as keys, since all items here share a folder.
    const files = group(inFolder, ({ uri }) => basename(formatUri(uri, projectRoot)));
    const names = files.slice(0, SHOWN_NAMES).map(([name]) => name);
    if (files.length > SHOWN_NAMES) names.push('…');
    const what = files.length === 1 ? 'file' : 'files';
    return `${folder}: ${counts} in ${files.length} ${what}: ${names.join(', ')}`;
  });
}

/**
 * A Map keeps the order of insertion, so groups stand in the order of their first item. As the
 * caller sorts by severity, that order carries over to folders and kinds.
 */
function group<Item>(items: readonly Item[], getKey: (item: Item) => string): [string, Item[]][] {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const key = getKey(item);
    const known = groups.get(key);
    if (known) known.push(item);
    else groups.set(key, [item]);
  }
  return [...groups];
}

const SHOWN_IN_FULL = 20;
const SHOWN_NAMES = 3;
