import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import type { HistoryManager } from '../../history/useHistoryManager.ts';
import type { BackgroundNotification } from './notificationQueue.ts';
import { TurnRunner, type TurnRunnerOptions } from './turnRunner.ts';
import type { TurnState, TurnSubmission } from './turnStore.ts';
import type { ToolSchedulerHook } from './useToolSchedulerHook.ts';

export interface TurnStreamOptions extends Omit<TurnRunnerOptions, 'addItem' | 'tools'> {
  history: Pick<HistoryManager, 'addItem'>;
  scheduler: Pick<ToolSchedulerHook, 'runner'>;
}

/** All functions stay the same and may be called from anywhere at any time. */
export interface TurnStream extends TurnState {
  /**
   * Takes a prompt whose mentions and commands have been resolved. Ends when everything that follows
   * from it has ended; a turn that is still running is waited for.
   */
  submitTurn: (content: PartUnion, submission?: TurnSubmission) => Promise<void>;
  /** False when nothing runs. */
  cancelOngoingRequest: () => boolean;
  /** Sends the failed prompt again, or ends the wait for the next attempt. */
  retryLastPrompt: () => boolean;
  /** For commands that ask for a call of a tool. */
  runClientTool: (name: string, args: Record<string, unknown>) => Promise<void>;
  admitBackgroundNotification: (notification: BackgroundNotification) => boolean;
  /** For what is said about an answer that is complete, while its turn still goes on. */
  addBelowAnswer: (item: HistoryItemContent) => void;
  /** For code that runs between two drawings. */
  isIdleRef: { readonly current: boolean };
}

export function useTurnStream(options: TurnStreamOptions): TurnStream {
  const latest = useRef(options);
  latest.current = options;
  const [{ runner, actions }] = useState(() => {
    const { config, history, scheduler, notifications } = options;
    const created = new TurnRunner({
      config,
      addItem: history.addItem,
      tools: scheduler.runner,
      ...(notifications && { notifications }),
      // A turn lasts for many drawings, and needs what holds at the moment.
      get restorePrompt() {
        return latest.current.restorePrompt;
      },
      get promptLog() {
        return latest.current.promptLog;
      },
      get steering() {
        return latest.current.steering;
      },
      get teammates() {
        return latest.current.teammates;
      },
      get onGoalState() {
        return latest.current.onGoalState;
      },
    });
    return { runner: created, actions: bindActions(created) };
  });
  useEffect(() => () => runner.dispose(), [runner]);
  const state = useSyncExternalStore(runner.screen.state.subscribe, runner.screen.state.get);
  return { ...state, ...actions };
}

function bindActions(runner: TurnRunner): Omit<TurnStream, keyof TurnState> {
  return {
    submitTurn: (content, submission) => runner.submitTurn(content, submission),
    cancelOngoingRequest: () => runner.cancelOngoingRequest(),
    retryLastPrompt: () => runner.retryLastPrompt(),
    runClientTool: (name, args) => runner.runClientTool(name, args),
    admitBackgroundNotification: notification => runner.admitBackgroundNotification(notification),
    addBelowAnswer: item => runner.screen.addItem(item),
    isIdleRef: {
      get current() {
        return runner.isIdle();
      },
    },
  };
}
