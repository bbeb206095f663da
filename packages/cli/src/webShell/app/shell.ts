import { createContext } from 'preact';
import { useContext } from 'preact/hooks';
import { OpenConversation } from '../conversation/openConversation.ts';
import { Changes } from '../parts/changes.ts';
import { SessionList } from '../sessions/sessionList.ts';
import { Address, type Place } from './address.ts';
import { DaemonLink } from './daemonLink.ts';
import { Workspaces } from './workspaces.ts';

/** What lives as long as the page. */
export class Shell extends Changes {
  readonly link = new DaemonLink();
  readonly address = new Address();
  readonly workspaces = new Workspaces(this.link);
  readonly sessions = new SessionList(this.link, this.workspaces);
  conversation = this.createConversation(this.address.place.sessionId);
  private pauseTimer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super();
    this.address.onChange(() => this.follow(this.address.place));
    this.link.onChange(() => this.followLink());
    document.addEventListener('visibilitychange', () => this.noteVisibility());
    // The daemon learns that this client is gone, and may let the session rest.
    addEventListener('pagehide', () => void this.conversation.close());
    addEventListener('pageshow', ({ persisted }) => persisted && this.reopen());
  }

  /** Starts a conversation anew that could not be opened, or that was closed meanwhile. */
  reopen(): void {
    this.replace(this.address.place.sessionId);
  }

  /** The first prompt has made a session. The address names it from now on, if the user is still there. */
  noteBegun({ sessionId }: OpenConversation): void {
    if (sessionId && sessionId === this.conversation.sessionId) {
      this.address.go({ sessionId }, { replaces: true });
    }
  }

  private followLink(): void {
    const { state, client } = this.link;
    if (state !== 'open') return;
    // With another token, nothing that was opened with the last one goes on.
    const { view } = this.conversation;
    if (view && view.client !== client) this.reopen();
    else void this.conversation.open();
  }

  private follow({ sessionId }: Place): void {
    const { conversation } = this;
    // One that just begins has no id yet, but is not the new one that is wanted.
    const isBeginning = !sessionId && conversation.firstWords.length > 0;
    if (sessionId !== conversation.sessionId || isBeginning) this.replace(sessionId);
  }

  private replace(sessionId: string | undefined): void {
    void this.conversation.close();
    this.conversation = this.createConversation(sessionId);
    this.sessions.setOpen(sessionId);
    if (this.link.state === 'open') void this.conversation.open();
    this.announce();
  }

  private createConversation(sessionId: string | undefined): OpenConversation {
    return new OpenConversation(this.link, this.workspaces, sessionId);
  }

  /** A browser has six connections for all tabs of a daemon, and each stream of events holds one. */
  private noteVisibility(): void {
    clearTimeout(this.pauseTimer);
    if (document.hidden) {
      this.pauseTimer = setTimeout(() => this.conversation.view?.pause(), PAUSE_AFTER_MS);
    } else {
      this.conversation.view?.resume();
    }
  }
}

const PAUSE_AFTER_MS = 5_000;

const ShellContext = createContext<Shell | undefined>(undefined);
export const ShellProvider = ShellContext.Provider;

export function useShell(): Shell {
  const shell = useContext(ShellContext);
  if (!shell) throw new Error('There is no page around this part.');
  return shell;
}
