/*
 * Runs a shell command for the status line and hands back one cleaned line of its output.
 * chooseStatusStart settles first whether and from where the command may start, and
 * StatusLineCommand is built with that result. Its run writes a JSON object to the command's
 * stdin, which buildStatusLineInput makes from the preset data and the session metrics. The
 * running child is the state that run, stop and the time limit share.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import type { Config } from '@tarn-code/core/config/config';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { noteSelfRunCommand } from '@tarn-code/core/permissions/autoMode/steeringFiles';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { chooseStart, type ProgramStart } from '@tarn-code/core/shell/execution/untrustedStart';
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { buildStatusLinePresetData, type StatusLineData } from './statusLinePresets.ts';

/** Nothing for a project's own command before somebody has said that the project can be trusted. */
export function chooseStatusStart(
  config: Config,
  settings: LoadedSettings,
  command: string,
  folder: string,
): ProgramStart | undefined {
  const isTrusted = mayRunProjectCode(config.isTrustedFolder());
  // Asks the workspace scope itself and not the merged settings. Any value there, even null,
  // withholds the start in an untrusted folder.
  const ofProject = settings.forScope(SettingScope.Workspace).settings.ui?.statusLine;
  if (ofProject !== undefined && !isTrusted) return undefined;
  return chooseStart(folder, command, isTrusted);
}

/** Gives the first line of what the command says. Never two at once: a call ends the one before. */
export class StatusLineCommand {
  private readonly command: string;
  private readonly start: ProgramStart;
  private readonly keepsColors: boolean;
  /**
   * Undefined between runs. A run clears it only while it still holds its own child, so the late
   * close of an older process can not drop a newer one.
   */
  private child: ChildProcess | undefined;

  constructor(command: string, start: ProgramStart, keepsColors: boolean) {
    this.command = command;
    this.start = start;
    this.keepsColors = keepsColors;
    noteSelfRunCommand(command);
  }

  /** Nothing when the command fails, says nothing or is ended. */
  run(input: object): Promise<string | undefined> {
    this.stop();
    return new Promise(resolve => {
      const child = spawn(this.command, {
        shell: true,
        cwd: this.start.folder,
        env: scrubChildEnvironment(process.env, this.start.variables),
        // Its own group, so that whatever it starts ends with it.
        stdio: ['pipe', 'pipe', 'ignore'],
        detached: process.platform !== 'win32',
      });
      this.child = child;
      // The kill leads to `close`, which settles the promise. Without unref a pending timer would
      // keep the whole program from exiting.
      const timer = setTimeout(() => this.stop(), LIMIT_MS).unref();
      let output = '';
      // Both `error` and `close` can lead here; a promise settles once, so a second call changes
      // nothing.
      const end = () => {
        clearTimeout(timer);
        if (this.child === child) this.child = undefined;
        const [line = ''] = output.split('\n', 1);
        resolve(this.clean(line) || undefined);
      };
      child.stdout?.setEncoding('utf8').on('data', (text: string) => {
        output += text;
        // One full line is enough, so a command that goes on after its first newline is killed and
        // that line still counts. No exit code is looked at.
        if (output.length > MAX_OUTPUT || output.includes('\n')) this.stop();
      });
      child.on('error', error => {
        logger.debug('The command of the status line can not be run:', error);
        end();
      });
      child.on('close', end);
      // A command that never reads its input may close the pipe early; without a listener that
      // write error would be thrown as uncaught.
      child.stdin?.on('error', () => {});
      child.stdin?.end(`${JSON.stringify(input)}\n`);
    });
  }

  stop(): void {
    const { child } = this;
    // Without a pid the spawn has failed. With an exit code the process is gone, and its number
    // may already belong to another.
    if (!child?.pid || child.exitCode !== null) return;
    try {
      // The negative number addresses the whole group that `detached` has made. On Windows only
      // the child itself is killed.
      if (process.platform === 'win32') child.kill();
      else process.kill(-child.pid, 'SIGKILL');
    } catch {
      // It has just ended.
    }
  }

  /** Colours at most: anything else could move the cursor or write elsewhere. */
  private clean(line: string): string {
    if (!this.keepsColors) return sanitizeLine(line).trim();
    // Splitting gives one piece more than there are colours, so piece n follows colour n - 1:
    // `\x1b[31mred` becomes '' and 'red', and colour 0 goes before 'red'. Cleaning the pieces one
    // by one spares the colours between them.
    const pieces = line.split(COLOR);
    const colors = line.match(COLOR) ?? [];
    const text = pieces.map((piece, index) => `${colors[index - 1] ?? ''}${sanitizeLine(piece)}`);
    return colors.length > 0 ? `${text.join('')}\x1b[0m` : text.join('');
  }
}

/** What the command reads, as one JSON object. */
export function buildStatusLineInput(data: StatusLineData, metrics: SessionMetrics): object {
  // Turns camel case into snake case: usedPercentage becomes used_percentage. Undefined values
  // vanish later, in JSON.stringify.
  const fields = Object.entries(buildStatusLinePresetData(data)).map(([name, value]) => [
    name.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`),
    value,
  ]);
  return { ...Object.fromEntries(fields), metrics: buildMetricsPayload(metrics) };
}

/**
 * The names are mapped by hand, and `candidates` goes out as `completion`. A new counter reaches
 * the command only when it is added here.
 */
export function buildMetricsPayload({ models, files }: SessionMetrics): object {
  return {
    models: Object.fromEntries(
      Object.entries(models).map(([id, { api, tokens }]) => [
        id,
        {
          api: {
            total_requests: api.totalRequests,
            total_errors: api.totalErrors,
            total_latency_ms: api.totalLatencyMs,
          },
          tokens: {
            prompt: tokens.prompt,
            completion: tokens.candidates,
            total: tokens.total,
            cached: tokens.cached,
            thoughts: tokens.thoughts,
          },
        },
      ]),
    ),
    files: {
      total_lines_added: files.totalLinesAdded,
      total_lines_removed: files.totalLinesRemoved,
    },
  };
}

const COLOR = /\x1b\[[\d;]*m/g;
const LIMIT_MS = 5_000;
/**
 * Counts characters of decoded text, not bytes.
 */
const MAX_OUTPUT = 10_000;

const logger = createDebugLogger('STATUS_LINE');
