import type { DaemonSessionSummary } from '../../daemonClient/answers/sessions.ts';
import type { DaemonLink } from '../app/daemonLink.ts';
import type { Workspaces } from '../app/workspaces.ts';
import { Changes } from '../parts/changes.ts';

/** All sessions, and what they do meanwhile. One list is asked for; no session needs a connection for it. */
export class SessionList extends Changes {
  rows: readonly DaemonSessionSummary[] = [];
  /** Found by a search, while there is one. */
  found: readonly DaemonSessionSummary[] | undefined;
  /** Those that were put away, while the user looks for one. */
  archived: readonly DaemonSessionSummary[] | undefined;
  hasMore = false;
  /** As it was typed. */
  search = '';
  /** They have ended their work, and the user hasn't looked yet. */
  readonly finished = new Set<string>();
  private readonly link: DaemonLink;
  private readonly workspaces: Workspaces;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private pageSize = PAGE_SIZE;
  private openId: string | undefined;

  constructor(link: DaemonLink, workspaces: Workspaces) {
    super();
    this.link = link;
    this.workspaces = workspaces;
    document.addEventListener('visibilitychange', () =>
      this.schedule(document.hidden ? undefined : 0),
    );
    link.onChange(() => link.state === 'open' && this.schedule(0));
  }

  /** The user looks at this one. */
  setOpen(sessionId: string | undefined): void {
    this.openId = sessionId;
    if (sessionId && this.finished.delete(sessionId)) this.announce();
  }

  /** Shows at once what the next answer of the daemon will say. */
  update(sessionId: string, changes: Partial<DaemonSessionSummary>): void {
    const known = this.rows.find(row => row.sessionId === sessionId);
    const row = { workspaceCwd: this.link.workspaceCwd, ...known, sessionId, ...changes };
    if (known && Object.entries(changes).every(([name, value]) => known[name] === value)) return;
    this.rows = known ? this.rows.map(each => (each === known ? row : each)) : [row, ...this.rows];
    this.announce();
  }

  async refresh(): Promise<void> {
    if (this.link.state !== 'open' || !this.link.has('session_organization')) return;
    const { client } = this.link;
    const options = { view: 'organized', group: 'all', pageSize: this.pageSize };
    await this.workspaces.refresh();
    const pages = await this.askEach(cwd => client.listWorkspaceSessionsPage(cwd, options));
    const sessions = mergeSessions(pages.map(page => page.sessions));
    for (const { sessionId, hasActivePrompt } of this.rows) {
      const now = sessions.find(row => row.sessionId === sessionId);
      const isSeen = sessionId === this.openId && !document.hidden;
      if (hasActivePrompt && now?.hasActivePrompt === false && !isSeen)
        this.finished.add(sessionId);
    }
    // One that has just begun may not be in the list yet.
    const open = this.rows.find(({ sessionId }) => sessionId === this.openId);
    const isMissing = open && !sessions.some(({ sessionId }) => sessionId === open.sessionId);
    this.rows = isMissing ? [open, ...sessions] : sessions;
    this.hasMore = pages.some(({ nextCursor }) => nextCursor !== undefined);
    this.announce();
  }

  showMore(): Promise<void> {
    this.pageSize = Math.min(this.pageSize + PAGE_SIZE, MAX_PAGE_SIZE);
    return this.refresh();
  }

  /** By a word that was said. Titles are searched at once, the conversations by the daemon. */
  async find(text: string): Promise<void> {
    this.search = text;
    const wanted = text.trim().toLowerCase();
    const inTitles = this.rows.filter(row => nameSession(row).toLowerCase().includes(wanted));
    this.found = wanted ? inTitles : undefined;
    this.announce();
    if (wanted.length < 2 || !this.link.has('session_search')) return;
    const { client } = this.link;
    const answers = await this.askEach(cwd => client.searchWorkspaceSessions(cwd, text.trim()));
    if (this.search !== text) return;
    const known = new Set(inTitles.map(({ sessionId }) => sessionId));
    const hits = answers.flatMap(({ sessions }) => (Array.isArray(sessions) ? sessions : []));
    this.found = [...inTitles, ...hits.filter(hit => !known.has(hit?.sessionId))];
    this.announce();
  }

  async showArchived(isShown: boolean): Promise<void> {
    const { client } = this.link;
    const options = { archiveState: 'archived', pageSize: MAX_PAGE_SIZE };
    const pages = isShown
      ? await this.askEach(cwd => client.listWorkspaceSessionsPage(cwd, options))
      : undefined;
    this.archived = pages && mergeSessions(pages.map(({ sessions }) => sessions));
    this.announce();
  }

  async unarchive(sessionId: string): Promise<void> {
    await this.link.client.unarchiveSessionsData([sessionId]);
    this.archived = undefined;
    await this.refresh();
  }

  async rename(sessionId: string, displayName: string): Promise<void> {
    this.update(sessionId, { displayName });
    await this.link.client.updateSessionMetadata(sessionId, { displayName });
  }

  async pin(sessionId: string, isPinned: boolean): Promise<void> {
    this.update(sessionId, { isPinned });
    await this.link.client.organizeSession(sessionId, { isPinned });
    await this.refresh();
  }

  archive(sessionId: string): Promise<void> {
    return this.remove(sessionId, this.link.client.archiveSessionsData([sessionId]));
  }

  delete(sessionId: string): Promise<void> {
    return this.remove(sessionId, this.link.client.deleteSessionsData([sessionId]));
  }

  /** The answer is 200 when nothing was done, too: what went wrong stands in it. */
  private async remove(sessionId: string, request: Promise<unknown>): Promise<void> {
    const answer = await request;
    const errors = Object(answer)['errors'];
    const [error] = Array.isArray(errors) ? errors : [];
    if (error) throw new Error(String(error.error ?? error.message ?? error.code));
    const isOther = (row: DaemonSessionSummary) => row.sessionId !== sessionId;
    this.rows = this.rows.filter(isOther);
    this.archived = this.archived?.filter(isOther);
    this.announce();
  }

  /** One project that can't answer hides no others. */
  private async askEach<Answer>(ask: (cwd: string) => Promise<Answer>): Promise<Answer[]> {
    const outcomes = await Promise.allSettled(this.workspaces.all.map(({ cwd }) => ask(cwd)));
    const answers = outcomes.flatMap(each => (each.status === 'fulfilled' ? [each.value] : []));
    const failure = outcomes.find(({ status }) => status === 'rejected');
    if (answers.length === 0 && failure?.status === 'rejected') throw failure.reason;
    return answers;
  }

  private schedule(delay?: number): void {
    clearTimeout(this.timer);
    const isBusy = this.rows.some(({ hasActivePrompt }) => hasActivePrompt);
    // A tab that nobody sees asks only for as long as there is something to wait for.
    if (document.hidden && !isBusy) return;
    const usual = document.hidden ? HIDDEN_POLL_MS : POLL_MS;
    this.timer = setTimeout(() => {
      this.refresh()
        // The link finds out by itself what is wrong.
        .catch(() => void this.link.connect())
        .finally(() => this.schedule());
    }, delay ?? usual);
  }
}

/** Each project gives its own in the right order: pinned ones first, then the latest. */
function mergeSessions(
  lists: readonly (readonly DaemonSessionSummary[])[],
): readonly DaemonSessionSummary[] {
  const [only = [], ...others] = lists;
  if (others.length === 0) return only;
  // Times like "2026-04-01T09:30:00.000Z" sort as texts. One that has just begun has none yet.
  const rank = ({ updatedAt = 'now', isPinned }: DaemonSessionSummary) =>
    `${isPinned === true ? 1 : 0} ${updatedAt}`;
  return lists.flat().sort((one, other) => rank(other).localeCompare(rank(one)));
}

export function nameSession({ displayName, sessionId }: DaemonSessionSummary): string {
  return displayName?.trim() || sessionId.slice(0, 8);
}

const POLL_MS = 10_000;
const HIDDEN_POLL_MS = 30_000;
const PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 1_000;
