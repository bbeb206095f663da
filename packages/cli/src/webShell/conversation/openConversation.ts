import type { ConfigOption } from '../../daemonClient/session/sessionFacts.ts';
import { SessionView } from '../../daemonClient/session/sessionView.ts';
import type { DaemonLink } from '../app/daemonLink.ts';
import type { Workspaces } from '../app/workspaces.ts';
import { Changes } from '../parts/changes.ts';
import type { Attached } from '../prompt/attachments.ts';
import {
  learnUsualOptions,
  readUsualCommands,
  readUsualOptions,
  rememberUsualCommands,
  rememberUsualOptions,
} from '../prompt/usualOptions.ts';

/** The conversation that the page shows: one that begins with its first prompt, or one of a session. */
export class OpenConversation extends Changes {
  sessionId: string | undefined;
  view: SessionView | undefined;
  /** Why the session could not be opened. */
  failure: unknown;
  /** What was said while the session is still being made. */
  firstWords: readonly string[] = [];
  modelChanges = 0;
  private readonly link: DaemonLink;
  private readonly workspaces: Workspaces;
  private usualOptions: readonly ConfigOption[] = readUsualOptions();
  private isClosed = false;
  /** One message after the other, or they could arrive in another order. */
  private sending: Promise<void> = Promise.resolve();
  /** A session without a prompt, which only says what there is. The first prompt has its agent the sooner. */
  private trial: SessionView | undefined;
  private preparing: Promise<void> | undefined;
  private endWatching: (() => void) | undefined;

  constructor(link: DaemonLink, workspaces: Workspaces, sessionId?: string) {
    super();
    this.link = link;
    this.workspaces = workspaces;
    this.sessionId = sessionId;
  }

  /** The folder of its project, or of the one in which it would begin. */
  get workspaceCwd(): string {
    return this.view?.workspaceCwd ?? this.workspaces.chosen?.cwd ?? this.link.workspaceCwd;
  }

  get configOptions(): readonly ConfigOption[] {
    return this.view?.facts.configOptions ?? (this.sessionId ? [] : this.usualOptions);
  }

  get commands(): readonly unknown[] {
    return this.view?.facts.commands ?? readUsualCommands();
  }

  /** Never fails: the page shows `failure`, and offers to try again. */
  async open(): Promise<void> {
    if (this.view) return;
    if (!this.sessionId) {
      this.preparing ??= this.prepare().finally(() => {
        this.preparing = undefined;
      });
      return this.preparing;
    }
    this.failure = undefined;
    this.announce();
    try {
      await this.openView(this.sessionId);
    } catch (error) {
      this.failure = error;
      this.announce();
    }
  }

  /** Somebody has signed in, or there are other models: what could not be done before may work now. */
  async noteModelsChanged(): Promise<void> {
    this.modelChanges++;
    rememberUsualOptions([]);
    this.announce();
    // What was asked before may have been refused.
    await this.preparing;
    await this.open();
  }

  /** Fails when the words have not arrived for certain. */
  async send(text: string, files: readonly Attached[] = []): Promise<void> {
    if (!this.view) {
      this.firstWords = [...this.firstWords, text];
      this.announce();
    }
    const sent = this.sending.then(() => this.sendNext(text, files));
    this.sending = sent.catch(() => {});
    return sent;
  }

  private async sendNext(text: string, files: readonly Attached[]): Promise<void> {
    let content = files.map(({ block }) => block);
    const shown = content;
    try {
      if (!this.sessionId) await this.begin();
      if (!this.view) await this.open();
      const { view } = this;
      if (!view) throw this.failure;
      // Kept by the daemon, a picture is still there next month.
      if (this.link.has('session_attachments')) {
        content = await Promise.all(files.map(({ file }) => view.upload(file)));
      }
    } catch (error) {
      this.forgetFirstWords(text);
      throw error;
    }
    const sending = this.view?.send(text, content, shown);
    this.forgetFirstWords(text);
    await sending;
  }

  /** The view shows them from now on, or the prompt box has them back. */
  private forgetFirstWords(text: string): void {
    if (this.firstWords.length === 0) return;
    this.firstWords = this.firstWords.toSpliced(this.firstWords.indexOf(text), 1);
    this.announce();
  }

  async choose(optionId: string, value: string): Promise<void> {
    if (this.view) return this.view.choose(optionId, value);
    this.usualOptions = this.usualOptions.map(option =>
      option.id === optionId ? { ...option, currentValue: value } : option,
    );
    this.announce();
  }

  async close(): Promise<void> {
    this.isClosed = true;
    this.endWatching?.();
    // Both are sent before the page is gone.
    await Promise.all([this.view?.close(), this.endTrial().catch(() => {})]);
  }

  /** Before the first conversation of all, and with other models, it isn't known what can be chosen. */
  private async prepare(): Promise<void> {
    if (readUsualOptions().length > 0) return;
    try {
      const { client } = this.link;
      this.trial = await SessionView.open(client, await this.createSession());
      if (!this.isClosed) await learnUsualOptions(this.trial);
      await this.endTrial();
    } catch {
      // Nobody has signed in yet, for example. The first prompt says so.
    }
    const learned = readUsualOptions();
    if (learned.length > 0) this.usualOptions = learned;
    this.announce();
  }

  /** No list needs to show such a session. */
  private async endTrial(): Promise<void> {
    const { trial } = this;
    this.trial = undefined;
    if (!trial) return;
    const { client, sessionId, clientId } = trial;
    await Promise.all([trial.close(), client.closeSession(sessionId, clientId)]);
  }

  private async begin(): Promise<void> {
    const view = this.view ?? (await this.openView(await this.createSession()));
    const { configOptions } = view.facts;
    // What stands beside the prompt box holds for the prompt, whatever the settings say by now.
    for (const { id, currentValue } of this.usualOptions) {
      const actual = configOptions.find(option => option.id === id);
      const isOffered = actual?.options.some(({ value }) => value === currentValue);
      if (isOffered && actual?.currentValue !== currentValue) await view.choose(id, currentValue);
    }
    rememberUsualOptions(configOptions);
    this.sessionId = view.sessionId;
  }

  private async createSession(): Promise<string> {
    const { sessionId } = await this.link.client.createOrAttachSession({
      ...(this.workspaces.chosen && { cwd: this.workspaces.chosen.cwd }),
    });
    return sessionId;
  }

  private async openView(sessionId: string): Promise<SessionView> {
    const view = await SessionView.open(this.link.client, sessionId, {
      historyPageSize: PAGE_SIZE,
    });
    if (this.isClosed) void view.close();
    // Opened in a tab that nobody has looked at yet.
    if (document.hidden) view.pause();
    this.view = view;
    let last = view.connection;
    let { commands } = view.facts;
    this.endWatching = view.onChange(() => {
      // The stream notices first that the daemon has gone, or that another one has come.
      const isNews = view.connection === 'lost' || (last === 'lost' && this.link.state === 'lost');
      if (isNews && view.connection !== last) void this.link.connect();
      last = view.connection;
      if (commands !== view.facts.commands) rememberUsualCommands(view.facts.commands);
      commands = view.facts.commands;
      this.announce();
    });
    this.announce();
    return view;
  }
}

/** Older records are read when the reader comes to them. */
const PAGE_SIZE = 200;
