/** Pull requests are merged elsewhere. Clients see it in the list of sessions, and in those that are open. */

import {
  resolveSessionPrRefreshIntervalMs,
  sidecarToPrInfos,
} from '@tarn-code/core/git/platforms/pullRequestKeys';
import { readSessionPrs } from '@tarn-code/core/git/platforms/sessionPullRequests';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { storedSessions } from './storedSessions.ts';

export const pullRequestStates = hostedService(
  'states of pull requests',
  (runtime: WorkspaceRuntime) => new PullRequestStates(runtime),
  states => states.stop(),
);

class PullRequestStates {
  private readonly runtime: WorkspaceRuntime;
  private timer: NodeJS.Timeout | undefined;

  constructor(runtime: WorkspaceRuntime) {
    this.runtime = runtime;
  }

  /** The settings of a project tell `git` and `gh` what to do, so they are only asked where they are trusted. */
  start(): void {
    const { env, trusted } = this.runtime;
    const interval = trusted ? resolveSessionPrRefreshIntervalMs(env) : undefined;
    if (interval !== undefined) this.refreshIn(FIRST_MS, interval);
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private refreshIn(delay: number, interval: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(async () => {
      try {
        await this.refresh();
      } catch (error) {
        log.debug('The states of pull requests could not be looked up:', error);
      }
      if (this.runtime.generationGuard.isOpen) this.refreshIn(interval, interval);
    }, delay).unref();
  }

  private async refresh(): Promise<void> {
    const { bridge, workspaceCwd, env } = this.runtime;
    const store = storedSessions(this.runtime);
    const { refreshSessionPullRequests } = await import(
      '@tarn-code/core/git/platforms/sessionPullRequestRefresh'
    );
    const changed = await refreshSessionPullRequests(store, workspaceCwd, env);
    for (const sessionId of changed) {
      const prs = await readSessionPrs(store.getPrSessionPath(sessionId));
      if (prs) bridge.setSessionPrs(sessionId, sidecarToPrInfos(prs));
    }
    if (changed.length > 0) bridge.markSessionCatalogChanged();
  }
}

/** The first requests of clients come before it. */
const FIRST_MS = 5_000;
const log = createDebugLogger('PULL_REQUESTS');
