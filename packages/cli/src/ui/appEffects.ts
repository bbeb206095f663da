/** Everything that lives as long as the interface stands. A new such thing is a row here. */
import path from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useRef, useState } from 'react';
import { mayServersWait } from '../config/mcpServers/mayServersWait.ts';
import type { WatcherFrontEnd } from '../config/watchers/startWatchers.ts';
import { getCurrentLanguage } from '../i18n/translate.ts';
import { buildPermissionSuggestions } from '../programOutput/permissionSuggestions.ts';
import type { DualOutputBridge } from '../sideChannel/dualOutputBridge.ts';
import type { SideChannel } from '../sideChannel/openSideChannel.ts';
import { createExtensionRefreshQueue } from '../slashCommands/shared/extensionRefreshQueue.ts';
import { offerCommandMigration } from './conversation/commandMigration.ts';
import { followEditor } from './conversation/editorCompanion.ts';
import { FrameThrottle } from './conversation/frameThrottle.ts';
import type { InterfaceSession } from './conversation/interfaceSession.ts';
import { offerLastSummary } from './conversation/lastSummary.ts';
import { showProgramTroubles } from './conversation/programTroubles.ts';
import { showSavedMemories } from './conversation/savedMemories.ts';
import { watchSkillReviews } from './conversation/skillReviewWatch.ts';
import type { StreamingState } from './conversation/toolDisplay.ts';
import { useAwayRecap } from './hooks/app/useAwayRecap.ts';
import { useLateDrawings } from './hooks/app/useLateDrawings.ts';
import { useNotifications } from './hooks/app/useNotifications.ts';
import { usePromptSuggestions } from './hooks/app/usePromptSuggestions.ts';
import { useRemoteApprovalMirror } from './hooks/app/useRemoteApprovalMirror.ts';
import { useShellTerminalSize } from './hooks/app/useShellTerminalSize.ts';
import { useTerminalProgress } from './hooks/app/useTerminalProgress.ts';
import { useUpdateNotices } from './hooks/app/useUpdateNotices.ts';
import { useWakeRepaint } from './hooks/app/useWakeRepaint.ts';
import { useGitBranchName } from './hooks/footer/useGitBranchName.ts';
import { useKeypress } from './input/useKeypress.ts';
import { setWindowTitle } from './terminal/titleContent.ts';
import { applyChosenTheme } from './themes/chosenTheme.ts';

/** All functions stay the same from one drawing to the next. */
export interface AppContext {
  session: InterfaceSession;
  /** The session has its services. */
  isReady: boolean;
  /** In which the session works now. */
  folder: string;
  streamingState: StreamingState;
  isToolRunning: boolean;
  sideChannel: SideChannel;
  /** Whether a new prompt could be typed, and none has been begun. */
  isInputFree: () => boolean;
  redraw: () => void;
  setBranch: (name: string | undefined) => void;
  /** What a running hook says about itself. */
  setHookStatus: (text: string) => void;
  /** What the user should know while it is so. */
  setRemark: (text: string) => void;
}

/**
 * Called while drawing, so an effect may use hooks, but has to call the same ones each time.
 * Conditions such as isReady belong inside the useEffect callback, not around it.
 */
export type AppEffect = (context: AppContext) => void;

export const APP_EFFECTS: Record<string, AppEffect> = {
  wakeRepaint: ({ redraw }) => useWakeRepaint(redraw),

  lateDrawings: ({ streamingState, redraw }) => useLateDrawings(streamingState === 'idle', redraw),

  language: ({ redraw }) => {
    const language = getCurrentLanguage();
    // Starts with the language of the first drawing, so mounting alone asks for no redraw. Only a
    // later change of the language does, and the ref then remembers the new one.
    const drawn = useRef(language);
    useEffect(() => {
      if (drawn.current !== language) redraw();
      drawn.current = language;
    }, [language, redraw]);
  },

  /** The head was printed before the user has connected or chosen a model, or gone to another folder. */
  head: ({ session, folder, redraw }) => {
    // One string holds both parts, so a single comparison notices a change of the model as well as
    // of the folder.
    const text = `${session.starting.config.getModelDisplayName()}\n${folder}`;
    const drawn = useRef(text);
    useEffect(() => {
      if (drawn.current !== text) redraw();
      drawn.current = text;
    }, [text, redraw]);
  },

  shellTerminalSize: ({ session }) => useShellTerminalSize(session.starting.config),

  terminalProgress: ({ streamingState, isToolRunning }) =>
    useTerminalProgress(streamingState, isToolRunning),

  windowTitle: ({ session, folder }) => {
    const { settings } = session.starting;
    // Only the last segment of the path is handed over: /home/me/shop gives shop. The effect
    // compares the settings by identity, so a changed value inside the same object does not run it
    // again.
    useEffect(() => setWindowTitle(settings, path.basename(folder)), [settings, folder]);
  },

  branchName: ({ folder, setBranch }) => {
    const branch = useGitBranchName(folder);
    useEffect(() => setBranch(branch), [branch, setBranch]);
  },

  remoteApprovals: ({ session, sideChannel }) =>
    useRemoteApprovalMirror({
      tools: session.tools,
      output: useSideOutput(sideChannel),
      input: sideChannel.input,
      buildPermissionSuggestions,
    }),

  sideOutputResults: ({ session: { tools }, sideChannel }) => {
    // Undefined until the output has opened. The effect below then runs again with the bridge and
    // subscribes only from that moment.
    const output = useSideOutput(sideChannel);
    useEffect(() => {
      if (!output) return undefined;
      // The same finished call can turn up in more than one event, and its result must go out
      // once. Requests are told apart by identity, and the weak set does not keep them in memory.
      const told = new WeakSet<object>();
      return tools.follow(event => {
        if (event.type === 'call_output') return;
        for (const call of event.calls) {
          // A call without a response is not marked as told, so it gets another chance with the
          // next event that lists it.
          if (!('response' in call) || told.has(call.request)) continue;
          told.add(call.request);
          output.emitToolResult(call.request, call.response);
        }
      });
    }, [tools, output]);
  },

  remoteInput: ({ isReady, sideChannel: { input }, session: { submitRemote } }) =>
    useEffect(() => {
      // The handler is set only once the session has its services, so that no prompt from outside
      // reaches submitRemote earlier.
      if (isReady) input?.setSubmitHandler(submitRemote);
    }, [isReady, input, submitRemote]),

  // What followEditor returns becomes the cleanup of the effect, so it runs when the interface
  // goes or the session changes. Several rows below work in the same way.
  editorCompanion: ({ isReady, session }) =>
    useEffect(() => (isReady ? followEditor(session) : undefined), [isReady, session]),

  hookMessages: ({ isReady, session, setHookStatus }) =>
    useEffect(() => {
      if (!isReady) return undefined;
      const { addItem } = session.history;
      return session.starting.config.getHookSystem()?.onMessage(({ type, text, event, isLate }) => {
        // A status goes to its own place and never becomes an item of the history.
        if (type === 'status') return setHookStatus(text);
        // Only a message of a Stop hook that comes in time goes through addBelowAnswer. A late
        // one, or one of another event, is added as an ordinary item. The type 'system' is shown
        // as 'info', the others keep their name.
        const add = event === 'Stop' && !isLate ? session.addBelowAnswer : addItem;
        add({ type: type === 'system' ? 'info' : type, text });
      });
    }, [isReady, session, setHookStatus]),

  savedMemories: ({ isReady, session }) =>
    useEffect(() => (isReady ? showSavedMemories(session) : undefined), [isReady, session]),

  skillReviews: ({ isReady, session }) =>
    useEffect(() => (isReady ? watchSkillReviews(session) : undefined), [isReady, session]),

  settingsChanges: ({ isReady, session, redraw }) => {
    useEffect(() => {
      if (!isReady) return;
      const { settings } = session.starting;
      let toldProblem: string | undefined;
      // The callbacks that the session already has are spread first, so those named here replace
      // them and the rest, such as notify, stay in use.
      const frontEnd: WatcherFrontEnd = {
        ...session.settingsFrontEnd,
        reloadCommands: session.commands.reload,
        refreshExtensionContent: createExtensionRefreshQueue({
          config: session.starting.config,
          reloadCommands: session.commands.reload,
          showError: text => void session.history.addItem({ type: 'warning', text }),
        }),
        askAboutServers: () => askAboutServers(session),
        redraw: () => {
          // The theme is applied before the redraw, so that the new drawing already has its
          // colours. A problem is told once while it stays the same; when it goes away toldProblem
          // is emptied, and the same problem would be told again if it came back.
          const problem = applyChosenTheme(settings.merged);
          if (problem && problem !== toldProblem) frontEnd.notify('warning', problem);
          toldProblem = problem;
          redraw();
        },
      };
      // Stored before the watchers start, so whoever reads it from the session gets the same
      // callbacks as the watchers do.
      session.settingsFrontEnd = frontEnd;
      const watch = async () => {
        const { startWatchers } = await import('../config/watchers/startWatchers.ts');
        await startWatchers(session.starting, frontEnd);
      };
      watch().catch(error => logger.warn('Changes of the settings go unnoticed:', error));
    }, [isReady, session, redraw]);
  },

  serverPrompts: ({ isReady, session }) =>
    useEffect(() => {
      if (!isReady) return undefined;
      const { starting, commands } = session;
      // A server gives many at once.
      const reload = new FrameThrottle(() => void commands.reload(), 300);
      const registry = starting.config.getPromptRegistry();
      // Prompts registered before this effect ran cause no notice to the subscriber below, so a
      // list that is already filled schedules one reload itself.
      if (registry?.getAllPrompts().length) reload.schedule();
      const unsubscribe = registry?.subscribe(() => reload.schedule());
      // Unsubscribing comes first, so that nothing can schedule a new reload after the waiting one
      // has been cancelled.
      return () => {
        unsubscribe?.();
        reload.cancel();
      };
    }, [isReady, session]),

  programTroubles: ({ session }) => useEffect(() => showProgramTroubles(session), [session]),

  projectServers: ({ isReady, session }) =>
    useEffect(() => {
      if (!isReady) return;
      askAboutServers(session);
    }, [isReady, session]),

  providerUpdates: ({ isReady, session }) => {
    // A ref and not a state: a key press has to be remembered, but is no reason to draw again.
    const hasTyped = useRef(false);
    // Keys count only until the session is ready. Whoever has begun to type by then is not
    // interrupted by a dialog.
    useKeypress(() => void (hasTyped.current = true), { isActive: !isReady });
    useEffect(() => {
      const { config, settings } = session.starting;
      const { credentialsProblem } = session.start.state.get();
      // Other questions are more urgent, and this one comes back at the next start.
      const isBusy = credentialsProblem !== undefined || config.mcpServersPendingApproval.size > 0;
      // All of this is judged at the moment the effect runs. With one server pending approval, for
      // example, isBusy is true and the dialog does not open, even if the server is approved a
      // minute later.
      if (!isReady || hasTyped.current || isBusy || !settings.merged.modelProviders) return;
      const look = async () => {
        const { migrateProviderMetadata } = await import('./dialogs/auth/providerMetadata.ts');
        const { findAllPendingUpdates } = await import('./dialogs/auth/providerUpdates.ts');
        // The metadata is migrated first, because the search for updates on the next line reads
        // the same settings.
        migrateProviderMetadata(settings);
        if (findAllPendingUpdates(settings, config.getModel()).length === 0) return;
        session.requests.send({
          type: 'open_dialog',
          isUnasked: true,
          request: { dialog: 'providerUpdates' },
        });
      };
      look().catch(error => logger.warn('New models go unnoticed:', error));
    }, [isReady, session]);
  },

  welcomeBack: ({ isReady, session }) => {
    const hasTyped = useRef(false);
    const [isOver, setOver] = useState(false);
    // Listens until the offer is over, not just until the session is ready: offerLastSummary gets
    // a function, so it can ask about typing at any later moment, after its own waiting too.
    useKeypress(() => void (hasTyped.current = true), { isActive: !isOver });
    useEffect(() => {
      if (!isReady) return;
      offerLastSummary(session, () => hasTyped.current)
        .catch(error => logger.warn('No summary is offered:', error))
        .finally(() => setOver(true));
    }, [isReady, session]);
  },

  commandMigration: ({ isReady, session, streamingState }) => {
    // Moves one way only. An idle start leaves it at 'new', the first turn makes it 'working', and
    // the return to idle makes it 'offered'. A ref keeps this across drawings without causing one.
    const progress = useRef<'new' | 'working' | 'offered'>('new');
    useEffect(() => {
      // The user has come to ask something himself: this can wait until he has his first answer.
      if (progress.current === 'new' && streamingState !== 'idle') progress.current = 'working';
      if (!isReady || progress.current !== 'working' || streamingState !== 'idle') return;
      // Set before the offer begins, so that neither the next turn nor a failure of this one leads
      // to a second offer.
      progress.current = 'offered';
      offerCommandMigration(session).catch(error =>
        logger.warn('Commands in the older form stay:', error),
      );
    }, [isReady, session, streamingState]);
  },

  serverSignIns: ({ isReady, session }) =>
    useEffect(() => {
      if (!isReady || Object.keys(session.starting.config.getMcpServers()).length === 0) return;
      // Covers both moments at which the effect can end: before the module has loaded, following
      // never starts, and afterwards the signal that was passed along tells it to stop.
      const ended = new AbortController();
      const follow = async () => {
        const { followSignIns } = await import('./dialogs/mcp/followSignIns.ts');
        if (!ended.signal.aborted) followSignIns(session.history.addItem, ended.signal);
      };
      follow().catch(error => logger.warn('Sign-ins are not shown:', error));
      return () => ended.abort();
    }, [isReady, session]),

  notifications: ({ isReady, session }) => useNotifications(session, isReady),

  awayRecap: ({ isReady, session }) => useAwayRecap(session, isReady),
  housekeeping: ({ isReady, session }) =>
    useEffect(() => {
      if (!isReady) return;
      const { config, settings } = session.starting;
      // A promise for the function that stops the housekeeping. The cleanup can come while the
      // module still loads, so it waits for this promise and then stops what was started.
      const schedule = import('../housekeeping/housekeepingSchedule.ts').then(
        ({ startHousekeeping }) => startHousekeeping(config, settings),
      );
      schedule.catch(error => logger.warn('Old files stay for now:', error));
      // A failed start has been logged above. The empty catch only keeps the same failure from
      // surfacing again as an unhandled rejection of this second chain.
      return () => void schedule.then(stop => stop()).catch(() => {});
    }, [isReady, session]),

  updates: ({ isReady, session, streamingState }) =>
    useUpdateNotices(session, isReady, streamingState === 'idle'),

  promptSuggestions: ({ isReady, session, isInputFree }) =>
    usePromptSuggestions(session, isReady, isInputFree),

  sessionRegistry: ({ isReady, session }) =>
    useEffect(() => {
      if (isReady) session.starting.config.announceSession();
    }, [isReady, session]),

  /** Its address goes into the list of running sessions. */
  peerMessages: ({ isReady, session, setRemark }) =>
    useEffect(() => {
      const { settings } = session.starting;
      // The setting is read when the effect runs, and the module is loaded only if messages
      // between sessions are turned on.
      if (!isReady || !settings.merged.agents?.crossSessionMessaging) return;
      const follow = async () => {
        const { followPeerMessages } = await import('./conversation/peerMessages.ts');
        await followPeerMessages(session, setRemark);
      };
      follow().catch(error => logger.warn('Other sessions can not write to this one:', error));
    }, [isReady, session, setRemark]),
};

/** Runs the list. Draws nothing. */
export function AppEffects({ context }: { context: AppContext }): null {
  // The same effects in the same order at each drawing.
  for (const effect of Object.values(APP_EFFECTS)) effect(context);
  return null;
}

/** The reader of a pipe may come late. */
function useSideOutput({ output }: SideChannel): DualOutputBridge | undefined {
  // Each row that calls this hook has a state of its own, though they wait for the same promise.
  // Until it resolves the result is undefined, and callers have to cope with that.
  const [bridge, setBridge] = useState<DualOutputBridge>();
  useEffect(() => {
    // A promise can't be called off. The flag keeps a late result from being set after the
    // interface has gone or another output has taken its place.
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

/** Opens the question about the servers that a project brings along, if any of them waits for it. */
function askAboutServers(session: InterfaceSession): void {
  // Called when the session becomes ready and again through the settings watchers. It returns at
  // once; failures end in the log and not with the caller.
  const ask = async () => {
    const { config } = session.starting;
    // Only a definite true counts. A folder whose trust is still undecided is treated like an
    // untrusted one, and no question is opened.
    const isTrusted = config.isTrustedFolder() === true;
    if (!isTrusted || !mayServersWait(config)) return;
    const { findWaitingServers } = await import('../config/mcpServers/waitingServers.ts');
    const servers = findWaitingServers(config);
    if (Object.keys(servers).length === 0) return;
    const request = { dialog: 'projectServers', parameters: { servers } } as const;
    session.requests.send({ type: 'open_dialog', request, isUnasked: true });
  };
  ask().catch(error => logger.warn('Nobody was asked about the project servers:', error));
}

/**
 * Declared after its users, which is fine because they read it only when an effect runs, long
 * after the module has been evaluated.
 */
const logger = createDebugLogger('INTERFACE');
