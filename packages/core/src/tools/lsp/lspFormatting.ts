/** The lines in which the model and the user read the answers of language servers. They count from 1. */
import path from 'node:path';
import { toFilePath } from '../../lsp/fileUris.ts';
import type {
  LspCallHierarchyItem,
  LspDiagnostic,
  LspLocation,
  LspRange,
  LspSymbol,
} from '../../lsp/lspTypes.ts';
import { cutText } from '../../utils/text/formatters.ts';

/**
 * The protocol lets a workspace symbol come with a uri alone, so the range may be missing.
 */
export type Place = Pick<LspLocation, 'uri'> & { range?: Partial<LspRange> | undefined };

/** Files of this machine are shown from the project's folder on. */
export function formatUri(uri: string, projectRoot: string): string {
  // A uri that is no local file stays as it is. For the project's folder itself path.relative
  // gives an empty string, hence the dot; a file beside it becomes "../b.go".
  const file = toFilePath(uri);
  return file === undefined ? uri : path.relative(projectRoot, file) || '.';
}

export function formatLocationWithoutServer({ uri, range }: Place, projectRoot: string): string {
  // A place without a range is shown as 1:1.
  const { line = 0, character = 0 } = range?.start ?? {};
  return `${formatUri(uri, projectRoot)}:${line + 1}:${character + 1}`;
}

export function formatLocationWithServer(
  place: Place & { serverName?: string | undefined },
  projectRoot: string,
): string {
  const server = place.serverName ? ` [${place.serverName}]` : '';
  return formatLocationWithoutServer(place, projectRoot) + server;
}

export function formatCallHierarchyItem(
  item: LspCallHierarchyItem,
  index: number,
  projectRoot: string,
): string {
  // The selection range marks the name, not the whole body, so the place shown can serve as the
  // position of a next call.
  const { name, kind, detail, uri, selectionRange: range, serverName } = item;
  const what = `${name}${kind ? ` (${kind})` : ''}${detail ? ` ${toOneLine(detail)}` : ''}`;
  const location = formatLocationWithServer({ uri, range, serverName }, projectRoot);
  return `${index + 1}. ${what} - ${location}`;
}

export function describeCallHierarchyItem(item: LspCallHierarchyItem, projectRoot: string): string {
  const { name, uri, selectionRange: range, serverName } = item;
  return `${name} at ${formatLocationWithServer({ uri, range, serverName }, projectRoot)}`;
}

export function formatCallSites(ranges: readonly LspRange[]): string {
  if (ranges.length === 0) return '';
  const shown = ranges.slice(0, SHOWN_CALL_SITES);
  const places = shown.map(({ start }) => `${start.line + 1}:${start.character + 1}`);
  // Five calls give three places and "+2 more".
  const left = ranges.length - shown.length;
  return ` (calls at ${places.join(', ')}${left > 0 ? `, +${left} more` : ''})`;
}

export function formatSymbol(symbol: LspSymbol, index: number, projectRoot: string): string {
  const { name, kind, containerName, location, serverName } = symbol;
  const what = `${name}${kind ? ` (${kind})` : ''}${containerName ? ` ${containerName}` : ''}`;
  return `${index + 1}. ${what} - ${formatLocationWithServer({ ...location, serverName }, projectRoot)}`;
}

export function formatDiagnostic(
  uri: string,
  { range, severity, message, source, code }: LspDiagnostic,
  projectRoot: string,
): string {
  // Comparing with undefined and the empty string keeps a numeric code of 0, which a test for
  // truth would drop.
  const origin = [source, code].filter(it => it !== undefined && it !== '').join(' ');
  const parts = [
    formatLocationWithoutServer({ uri, range }, projectRoot),
    severity,
    toOneLine(message),
    origin && `[${origin}]`,
  ];
  // A missing severity or origin leaves no double space behind.
  return parts.filter(Boolean).join(' ');
}

/** The most serious first, otherwise in the order in which they came. */
export function compareSeverity(one: LspDiagnostic, other: LspDiagnostic): number {
  return rank(one) - rank(other);
}

/**
 * The rank is the place in the list, from 0 for an error to 3 for a hint, so a lower number sorts
 * first.
 */
function rank({ severity }: LspDiagnostic): number {
  // What has no severity counts as an error.
  return severity ? ['error', 'warning', 'information', 'hint'].indexOf(severity) : 0;
}

function toOneLine(text: string): string {
  // The lookbehind lets a match begin just where a run of white space begins, so a long run
  // without a line break isn't tried again from each of its characters. Spaces within a line stay:
  // "a  b \n c" becomes "a  b c". The length is cut after joining.
  return cutText(text.trim().replace(/(?<!\s)\s*\n\s*/g, ' '), MAX_TEXT_CHARS);
}

const SHOWN_CALL_SITES = 3;
const MAX_TEXT_CHARS = 1_000;
