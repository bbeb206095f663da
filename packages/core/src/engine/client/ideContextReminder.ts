/** Tells the model what the user has open in the editor: all of it once, then what has changed. */

import path from 'node:path';
import type { SessionValues } from '../../config/values.ts';
import type { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import type { WorkspaceContext } from '../../files/workspaceContext.ts';
import { connectedIde } from '../../ide/connectedIde.ts';
import { ideContextStore, type OpenFile } from '../../ide/ideContextStore.ts';
import { findReadDenial, isReadAsked } from '../../permissions/deniedReads.ts';
import type { PermissionManager } from '../../permissions/permissionManager.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { getRealPath } from '../../utils/paths/paths.ts';
import { fenceText } from '../../utils/text/fencedText.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';

/**
 * The part of a session that decides whether an open file may be named to the model.
 */
export interface EditedSession extends Pick<SessionValues, 'getTargetDir' | 'getApprovalMode'> {
  getFileService(): FileDiscoveryService;
  getPermissionManager(): PermissionManager | undefined;
  getWorkspaceContext(): WorkspaceContext;
}

/**
 * Remembers between calls what the model was told. Each take compares the editor with that and
 * moves it on, so a result that never reaches the model is not repeated by the next call.
 */
export class IdeContextReminder {
  private readonly config: EditedSession;
  /** What the model knows. */
  private told: readonly OpenFile[] = [];

  constructor(config: EditedSession) {
    this.config = config;
  }

  /** For a history that may no longer hold what was told: the next reminder is complete. */
  forceFull(): void {
    // An empty list makes take choose the full description.
    this.told = [];
  }

  /** Nothing when no editor is connected, or when all is as the model knows it. */
  take(): string | undefined {
    // An empty list here means that all files were closed, which is worth telling; no list at all
    // means that there is no editor to speak of.
    const files = connectedIde.get() && ideContextStore.get()?.workspaceState?.openFiles;
    const known = this.told;
    // The filtered files are kept, so a file that becomes hidden is later reported as closed.
    // Without an editor this empties, and a new connection begins with the full list.
    this.told = files ? findVisibleFiles(this.config, files) : [];
    return known.length > 0 && files
      ? describeChanges(known, this.told)
      : describeOpenFiles(this.told);
  }
}

/** Files that the agent may not read, or has no business with, are not even named. */
function findVisibleFiles(config: EditedSession, files: readonly OpenFile[]): OpenFile[] {
  const workspace = config.getWorkspaceContext();
  const ignored = config.getFileService().look({ respectGitIgnore: false });
  // The real path is checked too, so a link to an ignored file is left out like the file itself.
  const visible = files.filter(
    ({ path: filePath }) =>
      // What was never saved has a name, but no path.
      path.isAbsolute(filePath) &&
      workspace.isPathWithinWorkspace(filePath) &&
      !ignored(filePath) &&
      !ignored(getRealPath(filePath)) &&
      !findReadDenial(config, filePath),
  );
  // Nobody is asked here about a text that the user happens to have selected.
  return visible.map(({ selectedText, ...file }) =>
    selectedText && !isReadAsked(config, file.path) ? { ...file, selectedText } : file,
  );
}

export function describeOpenFiles(files: readonly OpenFile[]): string | undefined {
  if (files.length === 0) return undefined;
  const active = findActive(files);
  // Compared by identity, so the active file neither appears twice nor uses up one of the ten
  // places.
  const others = files.filter(file => file !== active).map(formatPath);
  return [
    'The user has these files open in the editor:',
    ...(active
      ? [`- ${formatPath(active)} (${['active', ...formatCursor(active)].join(', ')})`]
      : []),
    ...listSome(others).map(name => `- ${name}`),
    ...formatSelection(active),
    NOT_A_REQUEST,
  ].join('\n');
}

export function describeChanges(
  before: readonly OpenFile[],
  now: readonly OpenFile[],
): string | undefined {
  const old = findActive(before);
  const active = findActive(now);
  // Files are matched by path, so a new order or fresh objects count as no change. Swapping the
  // arguments turns opened into closed.
  const opened = listSome(findMissing(now, before));
  const closed = listSome(findMissing(before, now));
  const place = active && [formatPath(active), ...formatCursor(active)].join(', ');
  const oldPlace = old && [formatPath(old), ...formatCursor(old)].join(', ');
  // The same text in another file is a new selection: 'x' in a.ts and then 'x' in b.ts is told
  // again. With nothing selected before or now, a change of file does not matter here.
  const isSameSelection =
    active?.selectedText === old?.selectedText &&
    (!active?.selectedText || active.path === old?.path);
  const changes = [
    ...opened.map(name => `- opened: ${name}`),
    ...closed.map(name => `- closed: ${name}`),
    ...(place === oldPlace ? [] : [`- active now: ${place ?? 'none of these files'}`]),
    ...(isSameSelection || active?.selectedText ? [] : ['- nothing is selected any more']),
    ...(isSameSelection ? [] : formatSelection(active)),
  ];
  if (changes.length === 0) return undefined;
  return ["Since you were last told, this has changed in the user's editor:", ...changes].join(
    '\n',
  );
}

function findActive(files: readonly OpenFile[]): OpenFile | undefined {
  return files.find(({ isActive }) => isActive);
}

/**
 * Raw paths are compared and formatted afterwards, so two that look alike once sanitized stay
 * distinct.
 */
function findMissing(files: readonly OpenFile[], others: readonly OpenFile[]): string[] {
  const paths = new Set(others.map(file => file.path));
  return files.filter(file => !paths.has(file.path)).map(formatPath);
}

function listSome(names: readonly string[]): string[] {
  // Twelve names become ten and '2 more'; the caller's prefix then gives '- opened: 2 more'.
  const more = names.length - MAX_FILES;
  return more > 0 ? [...names.slice(0, MAX_FILES), `${more} more`] : [...names];
}

function formatPath(file: OpenFile): string {
  return sanitizeLine(file.path);
}

function formatCursor({ cursor }: OpenFile): string[] {
  // A list, so that callers can spread it and a missing cursor adds nothing.
  return cursor ? [`cursor at line ${cursor.line}, character ${cursor.character}`] : [];
}

function formatSelection({ path: file, selectedText }: Partial<OpenFile> = {}): string[] {
  if (!file || !selectedText) return [];
  // Keys are hidden before the cut. The other way round, a key across the limit would leave its
  // first part, which no longer matches.
  const text = hideUsedKeys(selectedText);
  const shown = cutText(text, MAX_SELECTION_CHARS);
  const rest = text.length - shown.length;
  return [
    `Selected in ${sanitizeLine(file)}:`,
    fenceText(shown),
    ...(rest > 0 ? [`[The selection was cut: it has ${rest} more characters.]`] : []),
  ];
}

/**
 * Applies to each list by itself: a full description names up to eleven files, the active one
 * included, and a change up to ten opened and ten closed.
 */
const MAX_FILES = 10;
const MAX_SELECTION_CHARS = 8_000;
const NOT_A_REQUEST =
  'This is where the user is looking, not a request. It may have nothing to do with what they ask.';
