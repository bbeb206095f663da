import { Logger } from '@tarn-code/core/sessions/messageLog';
import { Box, type DOMElement, measureElement } from 'ink';
import {
  lazy,
  type ReactNode,
  Suspense,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type { SideChannel } from '../nonInteractive/sideChannel/openSideChannel.ts';
import type { DialogName } from '../slashCommands/model/dialogNames.ts';
import { isSlashCommand } from '../slashCommands/model/matchSlashCommand.ts';
import { getCliVersion } from '../utils/version.ts';
import { AppEffects } from './appEffects.ts';
import { Footer } from './components/footer/Footer.tsx';
import { WorkingLine } from './components/footer/WorkingLine.tsx';
import { AppHeader } from './components/header/AppHeader.tsx';
import { pickStartupTip } from './components/header/selectTip.ts';
import { type PromptHandle, PromptInput } from './components/prompt/PromptInput.tsx';
import { getWaitingApprovals } from './dialogs/approval/waitingApprovals.ts';
import { usePreferredEditor } from './editors/usePreferredEditor.ts';
import type { HistoryItemContent } from './history/historyItem.ts';
import { useHistoryManager } from './history/useHistoryManager.ts';
import { PromptSubmitter } from './hooks/app/promptSubmitter.ts';
import { useAppKeys } from './hooks/app/useAppKeys.ts';
import { useScreenRedraw } from './hooks/app/useScreenRedraw.ts';
import { useSessionStart } from './hooks/app/useSessionStart.ts';
import { useShellCommandRunner } from './hooks/app/useShellCommandRunner.ts';
import { createCompletionContext, useSlashCommands } from './hooks/app/useSlashCommands.ts';
import { useSubmitPrompt } from './hooks/app/useSubmitPrompt.ts';
import { useToolSchedulerHook } from './hooks/turn/useToolSchedulerHook.ts';
import { useTurnStream } from './hooks/turn/useTurnStream.ts';
import { useLateViews } from './lateViews.ts';
import type { SubmitOptions } from './prompt/submitPrompt.ts';
import type { InterfaceScreen } from './renderer/openScreen.tsx';
import type { StartingSession } from './startupSequence.ts';
import { useTerminalSize } from './terminal/terminalSize.ts';

export interface AppContainerProps {
  session: StartingSession;
  screen: InterfaceScreen;
  sideChannel: SideChannel;
  /** Gives the container's way to draw everything anew to whoever manages the terminal. */
  onRedrawReady: (redraw: () => void) => void;
}

/** Owns the conversation on the screen, and mounts everything else. */
export function AppContainer(props: AppContainerProps): ReactNode {
  const { session, screen, sideChannel, onRedrawReady } = props;
  const { config, settings, args } = session;
  const { rows, columns: width } = useTerminalSize();
  const prompt = useRef<PromptHandle>(null);
  const [tip] = useState(() => pickStartupTip());
  const [branch, setBranch] = useState<string>();
  const [hookStatus, setHookStatus] = useState('');
  const [vimMode, setVimMode] = useState<string>();
  const [dialog, setDialog] = useState<DialogName>();
  const [isQuitting, setIsQuitting] = useState(false);
  const [messageLog] = useState(() => new Logger(config.getSessionId(), config.getStorage()));

  const history = useHistoryManager();
  const { addItem } = history;
  const { redraw, ...printed } = useScreenRedraw(history.history, screen.stage);
  useEffect(() => onRedrawReady(redraw), [onRedrawReady, redraw]);

  // The conversation

  const [submitter] = useState(() => new PromptSubmitter());
  const restorePrompt = useCallback(
    (text: string) => prompt.current?.restore(submitter.findSentText(text)),
    [submitter],
  );
  /** The input keeps them, also for the next start. */
  const returnQueue = useCallback(() => {
    const waiting = submitter.takePrompts();
    if (waiting) prompt.current?.restore(waiting);
  }, [submitter]);
  const preferredEditor = usePreferredEditor(settings);
  const scheduler = useToolSchedulerHook({
    config,
    getPreferredEditor: () => preferredEditor,
    onEditorOpen: screen.terminal.leave,
    onEditorClose: screen.terminal.enter,
  });
  const turn = useTurnStream({
    ...{ config, history, scheduler, restorePrompt },
    promptLog: messageLog,
    steering: submitter.steering,
  });
  const userShell = useShellCommandRunner({ config, addItem });

  const latestSubmit = useRef<(text: string) => void>(undefined);
  const start = useSessionStart(session, {
    ...{ addItem, loadHistory: history.loadHistory, messageLog },
    openCredentials: () => setDialog('auth'),
    submit: text => latestSubmit.current?.(text),
    returnQueue,
  });
  const { commands, reloadCommands, recentCommands, noteCommand } = useSlashCommands(config);
  const quit = useCallback(
    (messages: readonly HistoryItemContent[] = []) => {
      for (const message of messages) addItem(message);
      returnQueue();
      setIsQuitting(true);
    },
    [addItem, returnQueue],
  );
  // Only now is the live part gone from the screen, and the last entry on it.
  useEffect(() => {
    if (isQuitting) setImmediate(screen.close);
  }, [isQuitting, screen]);

  const submission = useSubmitPrompt(submitter, {
    ...{ config, settings, turn, addItem, quit, restorePrompt },
    isIdle: turn.streamingState === 'idle',
    runShellCommand: (command, signal) => userShell.runner.run(command, signal),
    openDialog: request => setDialog(request.dialog),
    isReady: start.isReady,
    onCommandUsed: noteCommand,
  });
  const submit = async (
    text: string,
    options: SubmitOptions & { shellModeActive?: boolean } = {},
  ) => {
    // Whoever wants to leave does not wait for the start of the session.
    if (!start.isReady() && QUIT_COMMAND.test(text)) {
      quit();
      return;
    }
    const isForShell = options.shellModeActive || text.startsWith('!');
    // The first prompt may be faster than the log. Nobody wants to find "/quit" on top of it.
    if (!isForShell && !QUIT_COMMAND.test(text)) {
      void messageLog.initialize().then(() => messageLog.logMessage('user', text));
    }
    // Commands work without a model, and "/quit" must work in any case.
    if (!isForShell && !isSlashCommand(text) && !(await start.canReachModel())) {
      prompt.current?.restore(text);
      return;
    }
    await submitter.submit(text, options);
  };
  latestSubmit.current = text => void submit(text);
  const submitRemote = useCallback(
    (text: string) => {
      if (!turn.isIdleRef.current || submitter.state.get().isWorking) return false;
      latestSubmit.current?.(text);
      return true;
    },
    [turn.isIdleRef, submitter],
  );

  // Who gets the keys

  const [approval] = getWaitingApprovals(scheduler.toolCalls);
  const hasDialog = approval !== undefined || dialog !== undefined;
  const keys = useAppKeys({
    ...{ config, scheduler, turn, addItem, redraw, prompt, submitter, dialog },
    ptyId: userShell.ptyId,
    closeDialog: () => setDialog(undefined),
    suspend: screen.suspend,
    quit: () => void submit('/quit'),
  });
  const isPromptFocused = !hasDialog && !keys.isShellFocused && !isQuitting;

  // The layout

  const controls = useRef<DOMElement>(null);
  const [controlsHeight, setControlsHeight] = useState(CONTROLS_ROWS);
  useLayoutEffect(() => {
    if (controls.current) setControlsHeight(measureElement(controls.current).height);
  });
  const views = useLateViews();
  const pendingItems = [
    ...turn.pendingItems,
    ...(userShell.pendingItem ? [userShell.pendingItem] : []),
    ...(submission.pendingItem ? [submission.pendingItem] : []),
  ];
  const isEmpty = history.history.length + pendingItems.length === 0;
  const isWorking = turn.streamingState === 'responding' || submission.isWorking;
  const pendingHeight = pendingItems.length > 0 ? Math.min(4, Math.ceil(rows / 8)) : 1;
  const dialogHeight = Math.max(MIN_DIALOG_ROWS, rows - 2 - pendingHeight);
  const folder = config.getTargetDir();

  const header = (
    <AppHeader
      version={getCliVersion()}
      config={config}
      settings={settings}
      width={width}
      tip={tip}
    />
  );

  return (
    <>
      <AppEffects
        context={{
          ...{ config, settings, args, folder, turn, scheduler, sideChannel },
          ...{ addItem, submitRemote, redraw, reloadCommands, setBranch, setHookStatus },
          isReady: start.phase === 'ready',
        }}
      />
      {views ? (
        <views.Conversation
          {...printed}
          pendingItems={isQuitting ? [] : pendingItems}
          availableTerminalHeight={Math.max(1, rows - 1 - controlsHeight)}
          header={header}
          width={width}
          config={config}
          showToolCallArgs={settings.merged.ui?.showToolCallArgs ?? false}
        />
      ) : (
        header
      )}
      {!isQuitting && (
        <Box ref={controls} flexDirection="column" flexShrink={0}>
          {isWorking && (
            <WorkingLine
              subject={hookStatus || turn.loadingThought?.subject}
              isHidden={hasDialog}
            />
          )}
          {views && approval ? (
            <views.ToolApprovalBox
              approval={approval}
              width={width}
              availableHeight={dialogHeight}
              workingDir={folder}
              hasEditor={preferredEditor !== undefined}
              isTrusted={config.isTrustedFolder() ?? 'undecided'}
              isFocused={!keys.isShellFocused}
              onPromptKey={key => prompt.current?.takeKey(key)}
            />
          ) : (
            views &&
            dialog && (
              <views.DialogHost
                dialog={dialog}
                width={width}
                height={dialogHeight}
                commands={commands}
                credentialsProblem={start.credentialsProblem ?? ''}
                settingsPath={settings.user.path}
                onClose={() => setDialog(undefined)}
              />
            )
          )}
          <Box display={hasDialog ? 'none' : 'flex'} marginTop={isEmpty ? 0 : 1}>
            <PromptInput
              ref={prompt}
              config={config}
              settings={settings}
              slashCommands={commands}
              getCommandContext={() => createCompletionContext(session, addItem, turn.isIdleRef)}
              recentCommands={recentCommands}
              approvalMode={config.getApprovalMode()}
              width={width}
              isFocused={isPromptFocused}
              isKeyTaken={keys.isTaken}
              queuedSubmissions={submission.queuedSubmissions}
              isQueueHeld={start.phase === 'ready' && !isWorking}
              {...(start.earlierPrompts && { earlierPrompts: start.earlierPrompts })}
              terminal={screen.terminal}
              onCursorPosition={screen.stage.setCursor}
              onVimModeChange={setVimMode}
              submit={(text, options) => void submit(text, options)}
              cancel={submitter.cancel}
              takeQueueForEditing={submitter.takeQueueForEditing}
              releaseQueue={submitter.release}
              changeApprovalMode={keys.changeApprovalMode}
              showError={text => void addItem({ type: 'error', text })}
            />
          </Box>
          {keys.isShellFocused && (
            <Suspense>
              <ShellInputForwarder activeShellPtyId={keys.ptyId} />
            </Suspense>
          )}
          <Footer
            approvalMode={config.getApprovalMode()}
            folder={folder}
            branch={branch}
            model={config.getModelDisplayName()}
            width={width}
            vimMode={vimMode}
            notice={keys.notice}
          />
        </Box>
      )}
    </>
  );
}

// What comes with it is large, and there with the first command that runs.
const ShellInputForwarder = lazy(async () => {
  const module = await import('./components/prompt/ShellInputForwarder.tsx');
  return { default: module.ShellInputForwarder };
});

const QUIT_COMMAND = /^\s*\/(?:quit|exit)\s*$/;
/** Until they have been measured. */
const CONTROLS_ROWS = 5;
const MIN_DIALOG_ROWS = 5;
