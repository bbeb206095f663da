import { type ITheme, Terminal } from '@xterm/xterm';
import type { DaemonTerminal } from '../../daemonClient/session/daemonTerminal.ts';
import type { Project } from '../app/useProject.ts';
import { Changes } from '../parts/changes.ts';

export type ShellState = 'opening' | 'open' | 'lost' | 'ended' | 'failed';

/**
 * A shell on the daemon's machine. It goes on without the page, which finds it again after a reload, or
 * the next morning.
 */
export class ShellScreen extends Changes {
  state: ShellState = 'opening';
  exitCode = 0;
  failure: unknown;
  /** The program reads nothing. What was typed last is lost. */
  isFull = false;
  private readonly project: Project;
  private readonly screen: Terminal;
  private connection: DaemonTerminal | undefined;
  /** Counts the connections, since what an earlier one says counts no more. */
  private attempt = 0;
  /** What has come and is not drawn yet. */
  private undrawn = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private hasDrawn = false;
  /** What was typed before the shell could take it. */
  private early = '';
  private isOver = false;

  constructor(project: Project) {
    super();
    this.project = project;
    this.screen = new Terminal({
      fontFamily: readStyle('--code'),
      fontSize: 13,
      theme: readTheme(),
      // Programs choose colours for dark screens.
      minimumContrastRatio: 4.5,
      scrollback: 10_000,
      screenReaderMode: true,
    });
    this.screen.onData(text => this.type(text));
    this.screen.onBinary(text => this.type(text));
    this.screen.onResize(({ cols, rows }) => this.connection?.resize(cols, rows));
  }

  /** Gives what takes it away again. The shell stays. */
  show(element: HTMLElement): () => void {
    this.screen.open(element);
    // Else nobody could leave it without a pointer: the shell takes each key, also Tab.
    this.screen.attachCustomKeyEventHandler(event => {
      if (!(event.ctrlKey && event.key === 'F6')) return true;
      document.querySelector('textarea')?.focus();
      event.preventDefault();
      return false;
    });
    const size = new ResizeObserver(() => this.fit(element));
    size.observe(element);
    const dark = matchMedia('(prefers-color-scheme: dark)');
    const changeColours = () => void (this.screen.options.theme = readTheme());
    dark.addEventListener('change', changeColours);
    this.fit(element);
    this.screen.focus();
    void this.connect();
    return () => {
      this.isOver = true;
      clearTimeout(this.retryTimer);
      size.disconnect();
      dark.removeEventListener('change', changeColours);
      this.connection?.close();
      this.screen.dispose();
    };
  }

  /** Another shell, in place of one that has ended. */
  restart(): void {
    this.forget();
    this.hasDrawn = false;
    void this.connect();
    this.screen.focus();
  }

  /** A key that the user's keyboard lacks. */
  press(text: string): void {
    this.screen.input(text);
    this.screen.focus();
  }

  /** With all that was started in it. */
  end(): void {
    this.connection?.release();
  }

  private type(text: string): void {
    if (this.isFull) {
      this.isFull = false;
      this.announce();
    }
    if (this.state === 'open') this.connection?.write(text);
    else if (this.state === 'opening') this.early += text;
  }

  private fit(element: HTMLElement): void {
    const drawn = element.querySelector('.xterm-screen');
    const { cols, rows } = this.screen;
    if (!drawn?.clientWidth || !drawn.clientHeight) return;
    const [width, height] = [drawn.clientWidth / cols, drawn.clientHeight / rows];
    const fits = (room: number, cell: number) =>
      Math.min(1_000, Math.max(2, Math.floor(room / cell)));
    this.screen.resize(
      fits(element.clientWidth - SCROLLBAR_PIXELS, width),
      fits(element.clientHeight, height),
    );
  }

  private async connect(): Promise<void> {
    const attempt = ++this.attempt;
    const isCurrent = () => attempt === this.attempt && !this.isOver;
    this.connection = undefined;
    this.change(this.state === 'lost' ? 'lost' : 'opening');
    const { cols, rows } = this.screen;
    try {
      const id = this.recall() ?? (await this.create({ cols, rows }));
      let isFirst = true;
      const connection = await this.project.workspace.openTerminal(id, {
        onOutput: text => {
          if (!isCurrent()) return;
          // It begins with what was written of late.
          if (isFirst) this.screen.reset();
          isFirst = false;
          this.draw(text);
        },
        onExit: exitCode => {
          if (!isCurrent()) return;
          this.exitCode = exitCode;
          this.forget();
          this.change('ended');
        },
        onBackpressure: () => {
          this.isFull = true;
          this.announce();
        },
        onClose: isGone => {
          if (!isCurrent() || this.state === 'ended') return;
          if (!isGone) return this.retry(RETRY_MS);
          this.forget();
          if (!this.hasDrawn) return this.retry(0);
          // The daemon was started anew. What the user has before him stays until he wants another shell.
          this.exitCode = HANG_UP;
          this.change('ended');
        },
      });
      if (!isCurrent()) return connection.close();
      this.connection = connection;
      // It may have become another one meanwhile.
      connection.resize(this.screen.cols, this.screen.rows);
      if (this.state !== 'ended') this.change('open');
      if (this.early) connection.write(this.early);
      this.early = '';
    } catch (error) {
      if (!isCurrent()) return;
      this.failure = error;
      // The daemon may be on its way back. One that offers no shells says so at once.
      if (this.recall() === undefined) this.change('failed');
      else this.retry(RETRY_MS);
    }
  }

  private retry(delayMs: number): void {
    clearTimeout(this.retryTimer);
    if (delayMs > 0) this.change('lost');
    this.retryTimer = setTimeout(() => void this.connect(), delayMs);
  }

  /** A program may write faster than a page can draw, above all one that nobody sees. */
  private draw(text: string): void {
    this.hasDrawn = true;
    this.undrawn += text.length;
    this.screen.write(text, () => {
      this.undrawn -= text.length;
      if (this.undrawn === 0 && !this.connection && this.state === 'open') void this.connect();
    });
    if (this.undrawn < MAX_UNDRAWN || !this.connection) return;
    // What is left out meanwhile would have scrolled away.
    this.attempt++;
    this.connection.close();
    this.connection = undefined;
  }

  private change(state: ShellState): void {
    this.state = state;
    this.announce();
  }

  private async create(size: { cols: number; rows: number }): Promise<string> {
    const { terminalId } = await this.project.workspace.createWorkspaceTerminal(size);
    const id = String(terminalId);
    localStorage.setItem(this.key, id);
    return id;
  }

  private recall(): string | undefined {
    return localStorage.getItem(this.key) ?? undefined;
  }

  private forget(): void {
    localStorage.removeItem(this.key);
  }

  private get key(): string {
    return `tarn.terminal ${this.project.cwd}`;
  }
}

function readTheme(): ITheme {
  const [background, foreground] = [readStyle('--back'), readStyle('--text')];
  return {
    background,
    foreground,
    cursor: foreground,
    cursorAccent: background,
    selectionBackground: `${readStyle('--mark')}55`,
  };
}

function readStyle(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}

/** How shells end with their terminal. */
const HANG_UP = 129;
const RETRY_MS = 1_500;
const SCROLLBAR_PIXELS = 14;
const MAX_UNDRAWN = 8 * 1024 * 1024;
