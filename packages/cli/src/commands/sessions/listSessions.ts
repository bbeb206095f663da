/*
 * Prints recorded sessions as a table or as JSON lines, up to a limit, and tells when there are
 * more. handleList first sets up the store, which depends on the settings and the current folder,
 * then asks for one page and formats it. A failure in either step ends as a message on stderr and
 * exit code 1.
 */
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { applyRuntimeFolder } from '../../config/runtimeFolder.ts';
import { loadCommandSettings } from '../commandSettings.ts';
import { cutWithDots, padToWidth } from './tableText.ts';

export interface ListArguments {
  limit: number;
  json: boolean;
}

/** Prints the newest sessions of the current project. */
export async function handleList({ limit, json }: ListArguments): Promise<void> {
  let store: SessionService;
  try {
    // Has its own try block, so that the message tells a failed start of the store from a failed
    // listing.
    store = initSessionService();
  } catch (error) {
    return reportFailure(`failed to initialize session service: ${getErrorMessage(error)}`);
  }
  try {
    const { items, hasMore } = await store.listSessions({ size: limit });
    for (const line of json ? items.map(toJsonLine) : createTable(items)) writeStdoutLine(line);
    if (!hasMore || items.length === 0) return;
    const count = items.length === 1 ? '1 session' : `${items.length} sessions`;
    // With JSON the note goes to stderr, so that a program reading stdout finds nothing but
    // objects there.
    if (json) {
      writeStderrLine(`Note: ${count} shown, more available. Use --limit to show more.`);
    } else writeStdoutLine(`Showing ${count}. Use --limit to show more.`);
  } catch (error) {
    reportFailure(`failed to list sessions: ${getErrorMessage(error)}`);
  }
}

function initSessionService(): SessionService {
  // Comes before the service is made, so that the service starts with the configured runtime
  // folder in effect.
  applyRuntimeFolder(loadCommandSettings().merged, process.cwd());
  return new SessionService(process.cwd(), { onWarning: message => writeStderrLine(message) });
}

function toJsonLine(item: SessionListItem): string {
  const { sessionId, startTime, mtime, prompt, filePath, cwd } = item;
  // JSON.stringify leaves out undefined values. With null instead, these three keys are present in
  // every line.
  const { gitBranch = null, customTitle = null, titleSource = null } = item;
  return JSON.stringify({
    sessionId,
    startTime,
    mtime,
    prompt,
    gitBranch,
    customTitle,
    titleSource,
    filePath,
    cwd,
  });
}

function createTable(items: readonly SessionListItem[]): string[] {
  if (items.length === 0) return ['No sessions found.'];
  const fixedWidth = SESSION_COL + TIME_COL + TITLE_COL + BRANCH_COL + SEPARATORS;
  // The prompt gets what the fixed 36 + 16 + 24 + 14 + 4 = 94 columns leave: 66 of 160, but the
  // minimum of 20 in a terminal of 80. Where stdout is no terminal, columns is undefined and 80 is
  // assumed.
  const promptWidth = Math.max(MIN_PROMPT_COL, (process.stdout.columns ?? 80) - fixedWidth);
  const toRow = (...cells: [string, string, string, string, string]) => {
    // Reversing puts the prompt, the last cell, in front, where it can be split off. The other
    // four then run from branch to session id, and the widths have to be listed in that same
    // order.
    const [prompt = '', ...others] = [...cells].reverse();
    const widths = [BRANCH_COL, TITLE_COL, TIME_COL, SESSION_COL];
    const padded = others.map((cell, index) => {
      const width = widths[index] ?? 0;
      return padToWidth(cutWithDots(sanitizeLine(cell), width), width);
    });
    // Turned back into reading order. The prompt is cut but not padded, so rows have no trailing
    // spaces.
    return [...padded.reverse(), cutWithDots(sanitizeLine(prompt), promptWidth)].join(' ');
  };
  // The title falls back to the prompt and then to the goal, also when it is an empty string.
  return [
    toRow('SESSION ID', 'STARTED', 'TITLE', 'BRANCH', 'PROMPT'),
    ...items.map(item =>
      toRow(
        item.sessionId,
        formatTime(item.startTime),
        item.customTitle || item.prompt || item.goalObjective || '',
        item.gitBranch || '-',
        item.prompt,
      ),
    ),
  ];
}

const SESSION_COL = 36;
/**
 * Also the number of characters that formatTime keeps, so the two change together.
 */
const TIME_COL = 16;
const TITLE_COL = 24;
const BRANCH_COL = 14;
const MIN_PROMPT_COL = 20;
const SEPARATORS = 4;

/** To the minute, in the user's time zone. */
function formatTime(isoTime: string): string {
  const time = new Date(isoTime);
  // toISOString would throw on an invalid date, and one bad record would then spoil the whole
  // list.
  if (Number.isNaN(time.getTime())) return '';
  // toISOString writes UTC, so the time is shifted first. Two hours east of UTC the offset is
  // -120, and 10:30 UTC becomes 12:30.
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, TIME_COL).replace('T', ' ');
}

function reportFailure(message: string): void {
  writeStderrLine(`Error: ${sanitizeLine(message)}`);
  process.exitCode = 1;
}
