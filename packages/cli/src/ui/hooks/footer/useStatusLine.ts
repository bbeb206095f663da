/*
 * Gives the footer its status items, either presets computed while rendering or the output of a
 * command the user has configured. Both start from the same snapshot of session data. For a
 * command, an effect waits briefly, runs it with that snapshot and stores the text in state; a
 * change in the snapshot ends this run and begins another.
 */
import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { useEffect, useState } from 'react';
import { getCliVersion } from '../../../utils/version.ts';
import {
  aggregateModelTokens,
  getStatusLineConfig,
  type StatusLineConfig,
  type StatusLineData,
  showPresetItems,
} from '../../components/footer/statusLinePresets.ts';
import type { FooterFacts } from '../../conversation/footerFacts.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';

interface StatusLineSources {
  session: InterfaceSession;
  facts: FooterFacts;
  folder: string;
  branch: string | undefined;
  streamingState: string;
}

interface StatusLineOptions extends StatusLineSources {
  isReady: boolean;
}

export interface StatusLine {
  config: StatusLineConfig | undefined;
  /** The less important ones stand at the end. */
  items: readonly string[];
}

/** What the user wants to see at the right below the prompt. */
export function useStatusLine(options: StatusLineOptions): StatusLine {
  const { session, isReady } = options;
  const { settings } = session.starting;
  const config = getStatusLineConfig(settings.merged.ui?.statusLine);
  const data = getPreviewData(options);
  const [line, setLine] = useState<string>();
  const command = config?.type === 'command' && isReady ? config.command : undefined;
  const isColored = config?.type === 'command' && config.respectUserColors === true;
  // The setting counts in seconds, so 5 becomes 5000; 0 means that the command is not repeated.
  const refreshMs = (config?.type === 'command' ? (config.refreshInterval ?? 0) : 0) * 1_000;
  // The data is a fresh object at each rendering. As a string it compares by content, so the
  // effect restarts only when a value differs.
  const key = JSON.stringify(data);
  useEffect(() => {
    if (command === undefined) return undefined;
    let stop = () => {};
    let isOver = false;
    const run = async () => {
      const { buildStatusLineInput, chooseStatusStart, StatusLineCommand } = await import(
        '../../components/footer/statusLineCommand.ts'
      );
      const current: StatusLineData = JSON.parse(key);
      const { currentDir } = current;
      const start = chooseStatusStart(session.starting.config, settings, command, currentDir);
      // The cleanup may have come during the import; then no program is created that nobody would
      // stop.
      if (isOver || start === undefined) return;
      const program = new StatusLineCommand(command, start, isColored);
      stop = () => program.stop();
      // Each run reads the metrics anew, while the rest of its input stays as it was when the
      // effect began. Text that arrives after the cleanup is dropped.
      const show = async () => {
        const text = await program.run(
          buildStatusLineInput(current, uiTelemetryService.getMetrics()),
        );
        if (!isOver) setLine(text);
      };
      await show();
      // The repetition starts only after the first run has ended, and not at all if the cleanup
      // came meanwhile.
      if (refreshMs > 0 && !isOver) repeat = setInterval(() => void show(), refreshMs).unref();
    };
    let repeat: NodeJS.Timeout | undefined;
    // A change within the pause clears this timer, so a burst leads to one run.
    const timer = setTimeout(() => void run(), PAUSE_MS);
    return () => {
      // Set first, so that a run still under way neither shows its text nor starts an interval.
      isOver = true;
      clearTimeout(timer);
      clearInterval(repeat);
      stop();
    };
  }, [command, isColored, refreshMs, key, session, settings]);
  // The last text stays until another run has delivered, so the line does not flicker empty
  // between runs.
  if (config?.type === 'command') return { config, items: line === undefined ? [] : [line] };
  return { config, items: config ? showPresetItems(config.items, data) : [] };
}

/** What the presets can show of the running session. */
export function getPreviewData({
  session,
  facts,
  folder,
  branch,
  streamingState,
}: StatusLineSources): StatusLineData {
  const { config } = session.starting;
  const metrics = uiTelemetryService.getMetrics();
  const { reasoning } = config.getContentGeneratorConfig() ?? {};
  // The worktree of a pull request is called after it.
  const pullRequest = /^pr-(\d+)$/.exec(getActiveWorktree(config)?.slug ?? '')?.[1];
  // A worktree named "pr-42" gives the number 42; any other name, or no worktree, leaves it
  // undefined.
  return {
    sessionId: config.getSessionId(),
    version: getCliVersion(),
    modelDisplayName: config.getModelDisplayName(),
    reasoning: reasoning === false ? 'off' : reasoning?.effort,
    currentDir: folder,
    branch,
    pullRequestNumber: pullRequest === undefined ? undefined : Number(pullRequest),
    contextWindowSize: facts.contextWindowSize,
    currentUsage: facts.promptTokenCount,
    ...aggregateModelTokens(metrics),
    totalLinesAdded: metrics.files.totalLinesAdded,
    totalLinesRemoved: metrics.files.totalLinesRemoved,
    streamingState,
  };
}

/** Several changes come together. */
const PAUSE_MS = 300;
