import { type ChildProcess, spawn as spawnProcess } from 'node:child_process';
import { createDebugLogger, type DebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { sanitizeLogText } from '../utils/text/sanitizeText.ts';
import { registerSyncCleanup } from './exitCleanup.ts';

export interface SleepHold {
  /** A second call changes nothing. */
  release(): void;
}

export interface KeepAwakeCommand {
  command: string;
  args: string[];
}

interface SleepInhibitorOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  spawn?: typeof spawnProcess;
  logger?: DebugLogger;
}

/**
 * Keeps the machine awake until the hold is released. All sessions of a process share one helper,
 * and no setting of a session switches it off. It starts after a moment: nothing falls asleep within
 * a second, and most answers are there by then.
 */
export function acquireSleepInhibitor(_config: unknown, reason?: string): SleepHold {
  let hold: SleepHold | undefined;
  const timer = setTimeout(() => {
    hold = getProcessWideInhibitor().acquire(reason);
  }, START_DELAY_MS).unref();
  return {
    release() {
      clearTimeout(timer);
      hold?.release();
    },
  };
}

const START_DELAY_MS = 1_000;

function getProcessWideInhibitor(): SleepInhibitor {
  if (!processWide) {
    const inhibitor = new SleepInhibitor();
    registerSyncCleanup(() => inhibitor.stop());
    processWide = inhibitor;
  }
  return processWide;
}

let processWide: SleepInhibitor | undefined;

/**
 * Runs a small program of the operating system for as long as a caller holds the inhibitor. Staying
 * awake is a convenience: a failure goes to the log and never to the work that asked.
 */
export class SleepInhibitor {
  private readonly platform: NodeJS.Platform;
  private readonly env: NodeJS.ProcessEnv;
  private readonly spawn: typeof spawnProcess;
  private readonly logger: DebugLogger;
  private activeCount = 0;
  private child: ChildProcess | undefined;
  private spawnFailedForCurrentRun = false;
  private probing = false;
  private noAskPasswordSupported: boolean | undefined;
  private exitedWhileActiveLogged = false;

  constructor(options: SleepInhibitorOptions = {}) {
    this.platform = options.platform ?? process.platform;
    this.env = options.env ?? process.env;
    this.spawn = options.spawn ?? spawnProcess;
    this.logger = options.logger ?? createDebugLogger('SLEEP_INHIBITOR');
  }

  acquire(reason = 'Tarn Code is processing a request'): SleepHold {
    this.activeCount += 1;
    if (this.activeCount === 1) this.spawnFailedForCurrentRun = false;
    // Also brings back a helper that has died while work was going on.
    this.start(reason);
    let isHeld = true;
    return {
      release: () => {
        if (!isHeld) return;
        isHeld = false;
        this.activeCount -= 1;
        if (this.activeCount === 0) this.stop();
      },
    };
  }

  stop(): void {
    const child = this.child;
    this.child = undefined;
    if (!child || child.killed || child.pid === undefined) return;
    try {
      child.kill();
    } catch (error) {
      this.logger.warn(`Failed to stop sleep inhibitor: ${getErrorMessage(error)}`);
    }
  }

  getCommand(reason: string): KeepAwakeCommand | undefined {
    switch (this.platform) {
      case 'darwin':
        return { command: 'caffeinate', args: ['-is'] };
      case 'linux':
        if (isHeadlessSshSession(this.env)) return undefined;
        return {
          command: 'systemd-inhibit',
          args: [
            ...(this.noAskPasswordSupported ? ['--no-ask-password'] : []),
            '--what=sleep',
            '--who=Tarn Code',
            `--why=${sanitizeInhibitorReason(reason)}`,
            '--mode=block',
            'sleep',
            'infinity',
          ],
        };
      case 'win32':
        return {
          command: 'powershell.exe',
          args: [
            '-NoProfile',
            '-NonInteractive',
            '-ExecutionPolicy',
            'Bypass',
            '-Command',
            WINDOWS_SCRIPT,
          ],
        };
      default:
        return undefined;
    }
  }

  /** Enough to find the program and, on Linux, the user's service manager. */
  getSpawnEnv(): NodeJS.ProcessEnv {
    const isSet = (name: string) => this.env[name] !== undefined;
    return Object.fromEntries(PASSED_VARIABLES.filter(isSet).map(name => [name, this.env[name]]));
  }

  private start(reason: string): void {
    if (this.child || this.spawnFailedForCurrentRun || this.probing) return;
    const mustProbe =
      this.platform === 'linux' &&
      !isHeadlessSshSession(this.env) &&
      this.noAskPasswordSupported === undefined;
    if (!mustProbe) {
      this.doStart(reason);
      return;
    }
    this.probing = true;
    void this.probeNoAskPassword().then(isSupported => {
      this.noAskPasswordSupported = isSupported;
      this.probing = false;
      if (this.activeCount > 0) this.doStart(reason);
    });
  }

  /** Older versions refuse to start with an option they don't know. */
  private probeNoAskPassword(): Promise<boolean> {
    return new Promise(resolve => {
      try {
        const probe = this.spawn('systemd-inhibit', ['--help'], {
          stdio: ['ignore', 'pipe', 'pipe'],
          env: this.getSpawnEnv(),
        });
        let output = '';
        const collect = (chunk: Buffer) => {
          output += chunk.toString('latin1');
        };
        probe.stdout.on('data', collect);
        probe.stderr.on('data', collect);
        probe.once('error', () => resolve(false));
        probe.once('close', () => resolve(output.includes('--no-ask-password')));
      } catch {
        resolve(false);
      }
    });
  }

  private doStart(reason: string): void {
    const command = this.getCommand(reason);
    if (!command) {
      this.logger.debug(this.getUnavailableMessage());
      this.spawnFailedForCurrentRun = true;
      return;
    }
    try {
      const child = this.spawn(command.command, command.args, {
        stdio: 'ignore',
        detached: false,
        windowsHide: true,
        env: this.getSpawnEnv(),
      });
      this.child = child;
      this.watch(child);
      // The helper must not keep alive the process for which it works.
      child.unref();
    } catch (error) {
      this.spawnFailedForCurrentRun = true;
      this.logger.debug(`Failed to spawn sleep inhibitor: ${getErrorMessage(error)}`);
    }
  }

  private watch(child: ChildProcess): void {
    child.on('error', error => {
      if (this.child !== child) return;
      this.logger.debug(`Failed to start sleep inhibitor: ${getErrorMessage(error)}`);
      this.spawnFailedForCurrentRun = true;
      this.child = undefined;
    });
    child.on('exit', (code, signal) => {
      if (this.child === child) this.child = undefined;
      if (this.activeCount === 0 || this.spawnFailedForCurrentRun) return;
      if (this.exitedWhileActiveLogged) return;
      this.exitedWhileActiveLogged = true;
      this.logger.debug(`Sleep inhibitor exited while active: code=${code} signal=${signal}`);
    });
  }

  private getUnavailableMessage(): string {
    return this.platform === 'linux'
      ? 'Sleep inhibitor is not used in an SSH session without a display.'
      : `Sleep inhibitor is not available on ${this.platform}.`;
  }
}

const PASSED_VARIABLES = [
  'PATH',
  'DBUS_SESSION_BUS_ADDRESS',
  'XDG_RUNTIME_DIR',
  'SYSTEMROOT',
  'WINDIR',
  'TEMP',
  'TMP',
];

// The system stays awake as long as the thread that asked for it lives. Waiting for our process
// ends the script also when we were killed and could not stop it.
const WINDOWS_SCRIPT = [
  `$power = Add-Type -PassThru -Namespace Tarn -Name Power -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'`,
  '[void]$power::SetThreadExecutionState([uint32]2147483649)',
  `Wait-Process -Id ${process.pid}`,
].join('; ');

function isHeadlessSshSession(env: NodeJS.ProcessEnv): boolean {
  const isRemote = Boolean(env['SSH_CONNECTION'] || env['SSH_TTY']);
  return isRemote && !['DISPLAY', 'WAYLAND_DISPLAY', 'MIR_SOCKET'].some(name => env[name]);
}

/** Other users of the machine can read the reason in the list of inhibitors. */
function sanitizeInhibitorReason(reason: string): string {
  return sanitizeLogText(reason, 200);
}
