/** Everything that lives as long as the interface stands. A new such thing is a row here. */
import path from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useState } from 'react';
import type { WatcherFrontEnd } from '../config/watchers/startWatchers.ts';
import { buildPermissionSuggestions } from '../nonInteractive/permissionSuggestions.ts';
import type { DualOutputBridge } from '../nonInteractive/sideChannel/dualOutputBridge.ts';
import type { SideChannel } from '../nonInteractive/sideChannel/openSideChannel.ts';
import { appEvents } from '../runtime/appEvents.ts';
import type { HistoryItemContent } from './history/historyItem.ts';
import { useLateDrawings } from './hooks/app/useLateDrawings.ts';
import { useRemoteApprovalMirror } from './hooks/app/useRemoteApprovalMirror.ts';
import { useShellTerminalSize } from './hooks/app/useShellTerminalSize.ts';
import { useTerminalProgress } from './hooks/app/useTerminalProgress.ts';
import { useWakeRepaint } from './hooks/app/useWakeRepaint.ts';
import { useGitBranchName } from './hooks/footer/useGitBranchName.ts';
import type { ToolSchedulerHook } from './hooks/turn/useToolSchedulerHook.ts';
import type { TurnStream } from './hooks/turn/useTurnStream.ts';
import type { StartingSession } from './startupSequence.ts';
import { setWindowTitle } from './terminal/titleContent.ts';
import { applyThemeSettings } from './themes/themeManager.ts';

/** All functions stay the same from one drawing to the next. */
export interface AppContext extends StartingSession {
  /** The session has its services. */
  isReady: boolean;
  /** In which the session works now. */
  folder: string;
  turn: TurnStream;
  scheduler: ToolSchedulerHook;
  sideChannel: SideChannel;
  addItem: (item: HistoryItemContent) => unknown;
  /** False while something else is under way. */
  submitRemote: (prompt: string) => boolean;
  redraw: () => void;
  reloadCommands: () => Promise<void>;
  setBranch: (name: string | undefined) => void;
  /** What a running hook says about itself. */
  setHookStatus: (text: string) => void;
}

export type AppEffect = (context: AppContext) => void;

export const APP_EFFECTS: Record<string, AppEffect> = {
  wakeRepaint: ({ redraw }) => useWakeRepaint(redraw),

  lateDrawings: ({ turn, redraw }) => useLateDrawings(turn.streamingState === 'idle', redraw),

  shellTerminalSize: ({ config }) => useShellTerminalSize(config),

  terminalProgress: ({ turn, scheduler }) =>
    useTerminalProgress(
      turn.streamingState,
      scheduler.toolCalls.some(({ status }) => status === 'executing'),
    ),

  windowTitle: ({ settings, folder }) =>
    useEffect(() => setWindowTitle(settings, path.basename(folder)), [settings, folder]),

  branchName: ({ folder, setBranch }) => {
    const branch = useGitBranchName(folder);
    useEffect(() => setBranch(branch), [branch, setBranch]);
  },

  remoteApprovals: ({ scheduler, sideChannel }) =>
    useRemoteApprovalMirror({
      tools: scheduler.runner,
      output: useSideOutput(sideChannel),
      input: sideChannel.input,
      buildPermissionSuggestions,
    }),

  sideOutputResults: ({ scheduler: { runner }, sideChannel }) => {
    const output = useSideOutput(sideChannel);
    useEffect(() => {
      if (!output) return undefined;
      const told = new WeakSet<object>();
      return runner.state.subscribe(() => {
        for (const call of runner.state.get().calls) {
          if (!('response' in call) || told.has(call.request)) continue;
          told.add(call.request);
          output.emitToolResult(call.request, call.response);
        }
      });
    }, [runner, output]);
  },

  remoteInput: ({ isReady, sideChannel: { input }, submitRemote }) =>
    useEffect(() => {
      if (isReady) input?.setSubmitHandler(submitRemote);
    }, [isReady, input, submitRemote]),

  hookMessages: ({ isReady, config, turn: { addBelowAnswer }, addItem, setHookStatus }) =>
    useEffect(() => {
      if (!isReady) return undefined;
      return config.getHookSystem()?.onMessage(({ type, text, event, isLate }) => {
        if (type === 'status') return setHookStatus(text);
        const add = event === 'Stop' && !isLate ? addBelowAnswer : addItem;
        add({ type: type === 'system' ? 'info' : type, text });
      });
    }, [isReady, config, addBelowAnswer, addItem, setHookStatus]),

  laterWarnings: ({ isReady, config, scheduler, addItem }) =>
    useEffect(() => {
      if (!isReady) return undefined;
      return scheduler.runner.state.subscribe(() => {
        for (const text of config.warnings.splice(0)) addItem({ type: 'warning', text });
      });
    }, [isReady, config, scheduler.runner, addItem]),

  backgroundShells: ({ isReady, config, turn: { admitBackgroundNotification } }) =>
    useEffect(() => {
      const registry = isReady ? config.getBackgroundShellRegistry() : undefined;
      registry?.setNotificationCallback?.((displayText, modelText, { shellId }) => {
        admitBackgroundNotification({ kind: 'shell', taskId: shellId, displayText, modelText });
      });
      return () => registry?.setNotificationCallback?.(undefined);
    }, [isReady, config, admitBackgroundNotification]),

  settingsChanges: context => {
    const { isReady, config, settings, args, addItem, redraw, reloadCommands } = context;
    useEffect(() => {
      if (!isReady) return;
      const frontEnd: WatcherFrontEnd = {
        notify: (type, text) => void addItem({ type, text }),
        reloadCommands,
        refreshExtensionContent: () => void reloadCommands(),
        redraw: () => {
          applyThemeSettings(settings.merged);
          redraw();
        },
      };
      const watch = async () => {
        const { startWatchers } = await import('../config/watchers/startWatchers.ts');
        await startWatchers({ config, settings, args }, frontEnd);
      };
      watch().catch(error => logger.warn('Changes of the settings go unnoticed:', error));
    }, [isReady, config, settings, args, addItem, redraw, reloadCommands]);
  },

  unhandledErrors: ({ addItem }) =>
    useEffect(() => {
      const show = (text: string) => void addItem({ type: 'error', text });
      appEvents.on('log-error', show);
      return () => void appEvents.off('log-error', show);
    }, [addItem]),

  sessionRegistry: ({ isReady, config }) =>
    useEffect(() => {
      if (isReady) config.announceSession();
    }, [isReady, config]),
};

/** Runs the list. Draws nothing. */
export function AppEffects({ context }: { context: AppContext }): null {
  // The same effects in the same order at each drawing.
  for (const effect of Object.values(APP_EFFECTS)) effect(context);
  return null;
}

/** The reader of a pipe may come late. */
function useSideOutput({ output }: SideChannel): DualOutputBridge | undefined {
  const [bridge, setBridge] = useState<DualOutputBridge>();
  useEffect(() => {
    let isWanted = true;
    void output.then(opened => {
      if (isWanted) setBridge(opened);
    });
    return () => {
      isWanted = false;
    };
  }, [output]);
  return bridge;
}

const logger = createDebugLogger('INTERFACE');
