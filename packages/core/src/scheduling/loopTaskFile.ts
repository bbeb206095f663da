import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { isSubpath, tildeifyPath } from '../utils/paths/paths.ts';
import {
  AutonomousLoopTickResolver,
  absentAutonomousTickText,
  type LoopMode,
  type LoopTick,
  tickHeading,
} from './loopTicks.ts';

export const LOOP_TASK_FILE_MAX_BYTES = 32 * 1024;
const PROJECT_FILE = '.tarn/loop.md';

export interface LoopTickOptions {
  projectRoot: string;
  homeDir?: string;
  /** The per-user folder. */
  homeTarnDir?: string;
  /** Asked at each tick: the author of the project's file decides what the agent does. */
  allowProjectFile: () => boolean;
  /** Whether a rule keeps a file from the model. A link may give it the name of the tasks. */
  isClosed?: (path: string) => boolean;
}

/** Knows what a tick of a loop says: the tasks of `loop.md`, or those agreed on before. */
export class LoopTickResolver extends AutonomousLoopTickResolver {
  private readonly options: LoopTickOptions;

  constructor(options: LoopTickOptions) {
    super();
    this.options = options;
  }

  /** The project's file goes before the user's. */
  async resolve(mode: LoopMode): Promise<LoopTick> {
    const { projectRoot, allowProjectFile, isClosed } = this.options;
    const sources = [
      ...(allowProjectFile()
        ? [{ path: join(projectRoot, PROJECT_FILE), label: PROJECT_FILE, within: projectRoot }]
        : []),
      { path: this.getHomePath(), label: this.homeLoopLabel(), within: undefined },
    ];
    for (const { path, label, within } of sources) {
      const found = await readSource(path, within);
      if (found.kind === 'absent') continue;
      if (found.kind === 'unavailable' || isClosed?.(path)) {
        return this.describeUnavailable(mode, label);
      }
      return this.describeTasks(mode, label, found.text);
    }
    const locations = sources.map(({ label }) => label).join(' or ');
    return this.expand(absentAutonomousTickText(mode, locations));
  }

  /** Names no folder of the machine: it goes to the model. */
  homeLoopLabel(): string {
    const path = this.getHomePath();
    if (isSubpath(homedir(), path)) return tildeifyPath(path).replaceAll('\\', '/');
    return process.env['TARN_HOME'] ? '$TARN_HOME/loop.md' : 'the configured global loop.md';
  }

  private getHomePath(): string {
    const { homeDir = homedir(), homeTarnDir = join(homeDir, '.tarn') } = this.options;
    return join(homeTarnDir, 'loop.md');
  }

  private describeTasks(mode: LoopMode, source: string, text: string): LoopTick {
    const heading = tickHeading(mode, { source });
    const full = this.delivered !== text;
    this.pending = text;
    const body = full
      ? `Work through these tasks, as far as they are due now:\n\n${text}`
      : 'The tasks are unchanged.';
    return { modelText: `${heading}\n${body}`, full, autonomous: false };
  }

  private describeUnavailable(mode: LoopMode, label: string): LoopTick {
    this.pending = undefined;
    return {
      modelText: `${tickHeading(mode, { unavailable: true })}\n${label} is there but can't be read as a text file. Tell the user, and treat this as a no-op tick.`,
      full: true,
      autonomous: false,
    };
  }
}

type Source = { kind: 'absent' } | { kind: 'unavailable' } | { kind: 'tasks'; text: string };

async function readSource(path: string, within: string | undefined): Promise<Source> {
  try {
    // A link in a project could name any file of the user.
    if (within && !isSubpath(await realpath(within), await realpath(path))) {
      return { kind: 'unavailable' };
    }
    const bytes = await readBoundedTaskFile(path);
    return bytes ? { kind: 'tasks', text: cutTaskText(bytes) } : { kind: 'unavailable' };
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return { kind: 'absent' };
    logger.debug(`${path} could not be read:`, error);
    return { kind: 'unavailable' };
  }
}

function cutTaskText(bytes: Buffer): string {
  if (bytes.length <= LOOP_TASK_FILE_MAX_BYTES) return bytes.toString('utf8');
  const text = bytes.subarray(0, LOOP_TASK_FILE_MAX_BYTES).toString('utf8');
  const end = text.lastIndexOf('\n');
  return `${text.slice(0, end < 0 ? text.length : end)}\n\n(The file is longer than ${LOOP_TASK_FILE_MAX_BYTES / 1024} KB; the rest is left out.)`;
}

/** Gives one byte more than the limit when there is more. Nothing for what is no regular file. */
export async function readBoundedTaskFile(path: string): Promise<Buffer | undefined> {
  // Opening a pipe would wait for its writer.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const stats = await file.stat();
    if (!stats.isFile()) return undefined;
    const buffer = Buffer.alloc(Math.min(LOOP_TASK_FILE_MAX_BYTES, stats.size) + 1);
    let length = 0;
    while (length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return buffer.subarray(0, length);
  } finally {
    await file.close().catch(error => logger.debug('failed to close loop.md handle', error));
  }
}

const logger = createDebugLogger('LOOP');
