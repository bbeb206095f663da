/*
 * Keeps the shells of one workspace under random ids, from their start to the end of their
 * processes. A terminal outlives its tabs: when the last output listener goes, a timer starts, and
 * a tab that comes back before it fires stops it. Being released by a tab, by the timer, as a
 * leftover or with the whole workspace leads through the same `release`, which takes the id away
 * at once and lets the processes end in the background.
 */
import { randomUUID } from 'node:crypto';
import { createRequire } from 'node:module';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { RequestError } from '../../http/requestParsing.ts';
import { hostedService } from '../../services/hostedService.ts';
import { resolveContainedCwdOrFail } from '../../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { WebTerminal } from './webTerminal.ts';

export interface TerminalRequest {
  /** A folder of the workspace. */
  cwd?: unknown;
  cols: number;
  rows: number;
}

/** The terminals that the pages of a workspace have open, or come back to. */
export class WebTerminalRegistry {
  private readonly workspaceCwd: string;
  private readonly terminals = new Map<string, WebTerminal>();
  private readonly reclaimTimers = new Map<string, NodeJS.Timeout>();
  /**
   * Ends still under way. Their ids are gone from `terminals`, so this is the only place where
   * `releaseWorkspace` can find and await them.
   */
  private readonly ending = new Set<Promise<void>>();
  /**
   * Starts that have passed the limit but have no entry in `terminals` yet.
   */
  private creating = 0;
  private isDisposed = false;

  constructor(workspaceCwd: string) {
    this.workspaceCwd = workspaceCwd;
  }

  get size(): number {
    return this.terminals.size;
  }

  /** Starts the user's own shell, as a login does. */
  async create({ cwd, cols, rows }: TerminalRequest): Promise<string> {
    const folder = resolveContainedCwdOrFail(this.workspaceCwd, cwd);
    if (folder === undefined) throw new RequestError('`cwd` must be a folder of the workspace');
    // Comes before the count, so that shells which have exited with no tab left don't use up
    // places.
    this.forgetExited();
    // With 8 terminals open and 2 starting, the next request is refused. Without `creating`,
    // requests that arrive while the module loads would all see 8.
    if (this.terminals.size + this.creating >= MAX_TERMINALS) throw new TooManyTerminalsError();
    this.creating++;
    try {
      const { loadTerminalModule } = await import('@tarn-code/core/shell/execution/terminalRun');
      const terminalModule = await loadTerminalModule();
      if (!terminalModule) throw new TerminalUnavailableError();
      // The workspace may have been released during the awaits above. A shell started now would be
      // missed by `releaseWorkspace`. From here to `set` nothing is awaited, so the answer stays
      // true.
      if (this.isDisposed) throw new TerminalUnavailableError();
      const { program, args } = chooseShell(process.env);
      const pty = terminalModule.spawn(program, args, {
        cols,
        rows,
        cwd: folder,
        name: 'xterm-256color',
        env: scrubChildEnvironment(process.env, { COLORTERM: 'truecolor', OLDPWD: undefined }),
      });
      // Whoever knows it may type there.
      const id = randomUUID();
      this.terminals.set(id, new WebTerminal(pty));
      // Its tab may never come.
      this.scheduleReclaim(id);
      return id;
    } finally {
      this.creating--;
    }
  }

  get(id: string): WebTerminal | undefined {
    return this.terminals.get(id);
  }

  /** Gives what detaches the tab; nothing when there is no such terminal. */
  addOutputListener(id: string, listener: (text: string) => void): (() => void) | undefined {
    const terminal = this.terminals.get(id);
    if (!terminal) return undefined;
    terminal.outputListeners.add(listener);
    this.cancelReclaim(id);
    return () => {
      terminal.outputListeners.delete(listener);
      const isLast = terminal.outputListeners.size === 0;
      // After `release` the terminal is no longer under this id, and a late detach must not start
      // a timer for it.
      if (isLast && this.terminals.get(id) === terminal) this.scheduleReclaim(id);
    };
  }

  release(id: string): boolean {
    const terminal = this.terminals.get(id);
    if (!terminal) return false;
    this.cancelReclaim(id);
    // Removed before the end has begun to be awaited, so a second `release` of the same id returns
    // false and can't end the processes twice.
    this.terminals.delete(id);
    // The callback may name `end` because it runs only after this statement has finished. The
    // caller gets true while the shell may still be ending.
    const end = terminal.end().finally(() => this.ending.delete(end));
    this.ending.add(end);
    return true;
  }

  async releaseWorkspace(): Promise<void> {
    // Set before anything is released, for the sake of a `create` that is still loading the
    // module.
    this.isDisposed = true;
    for (const id of [...this.terminals.keys()]) this.release(id);
    // Also waits for terminals that were released earlier and haven't ended yet.
    await Promise.all(this.ending);
  }

  /** Shells that the user has left, in tabs that are closed. */
  private forgetExited(): void {
    // `release` deletes from the map during the loop, which a JavaScript `Map` allows.
    for (const [id, { hasExited, outputListeners }] of this.terminals) {
      if (hasExited && outputListeners.size === 0) this.release(id);
    }
  }

  private scheduleReclaim(id: string): void {
    // One timer for each id at most: a forgotten older one would release the terminal too early.
    this.cancelReclaim(id);
    const reclaim = () => void this.release(id);
    // `unref` keeps a waiting timer from holding the daemon's process open.
    this.reclaimTimers.set(id, setTimeout(reclaim, IDLE_RECLAIM_MS).unref());
  }

  private cancelReclaim(id: string): void {
    clearTimeout(this.reclaimTimers.get(id));
    this.reclaimTimers.delete(id);
  }
}

export const webTerminals = hostedService(
  'terminals',
  ({ workspaceCwd }: WorkspaceRuntime) => new WebTerminalRegistry(workspaceCwd),
  terminals => terminals.releaseWorkspace(),
);

/** Whether the module with the native part is there, without loading it. */
export function hasTerminals(): boolean {
  if (process.env['TARN_CODE_NO_TERMINAL'] === '1') return false;
  try {
    const library = createRequire(import.meta.url).resolve('@lydell/node-pty');
    // Looked up from the library's own place, since a package manager may put its platform package
    // where this module can't see it. `resolve` throws when nothing is found, which gives false.
    createRequire(library).resolve(
      `@lydell/node-pty-${process.platform}-${process.arch}/package.json`,
    );
    return true;
  } catch {
    return false;
  }
}

function chooseShell({ SHELL }: NodeJS.ProcessEnv): { program: string; args: string[] } {
  if (process.platform === 'win32') return { program: 'powershell.exe', args: ['-NoLogo'] };
  // `||` also replaces an empty `SHELL`.
  return { program: SHELL || '/bin/sh', args: ['-l'] };
}

class TerminalUnavailableError extends ServeError {
  override readonly name = 'TerminalUnavailableError';

  constructor() {
    super('There are no terminals on this machine: the module that makes them is missing.', {
      status: 501,
      code: 'terminal_unavailable',
    });
  }
}

class TooManyTerminalsError extends ServeError {
  override readonly name = 'TooManyTerminalsError';

  constructor() {
    super(`This workspace has ${MAX_TERMINALS} terminals already. Close one of them first.`, {
      status: 429,
      code: 'too_many_terminals',
    });
  }
}

/**
 * Counted for each registry, and so for each workspace, with starting terminals included.
 */
const MAX_TERMINALS = 10;
/** A long test run must outlive a closed laptop. */
const IDLE_RECLAIM_MS = 12 * 60 * 60_000;
