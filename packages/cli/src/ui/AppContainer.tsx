import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import { getCachedGitBranch } from '@tarn-code/core/git/repository';
import {
  type ReactNode,
  useEffect,
  useInsertionEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type { SideChannel } from '../sideChannel/openSideChannel.ts';
import type { DialogRequest } from '../slashCommands/model/dialogRequests.ts';
import { getCliVersion } from '../utils/version.ts';
import { AppEffects } from './appEffects.ts';
import { Footer } from './components/footer/Footer.tsx';
import { WorkingLine } from './components/footer/WorkingLine.tsx';
import { AppHeader } from './components/header/AppHeader.tsx';
import { pickStartupTip } from './components/header/selectTip.ts';
import { type PromptHandle, PromptInput } from './components/prompt/PromptInput.tsx';
import { ShellInputForwarder } from './components/prompt/ShellInputForwarder.tsx';
import type { InterfaceSession } from './conversation/interfaceSession.ts';
import { isShellAsking } from './conversation/runningShell.ts';
import {
  clampStickyTodoVisibleItems,
  findLatestTodoSnapshot,
  getStickyTodos,
} from './conversation/stickyTodos.ts';
import { getResponseCandidateTokens } from './conversation/turnStore.ts';
import { chooseApproval, getAllWaitingApprovals } from './dialogs/approval/waitingApprovals.ts';
import { describeTextAside, describeWaitingPrompt } from './dialogs/parts/textAside.ts';
import { InterruptedWorkContext } from './dialogs/parts/useTypingGuard.ts';
import { readPreferredEditor } from './editors/preferredEditor.ts';
import type { HistoryItemContent } from './history/historyItem.ts';
import { useAppKeys } from './hooks/app/useAppKeys.ts';
import { useInterruptedWork } from './hooks/app/useInterruptedWork.ts';
import { useScreenRedraw } from './hooks/app/useScreenRedraw.ts';
import { useFooterFacts } from './hooks/footer/useFooterFacts.ts';
import { useStatusLine } from './hooks/footer/useStatusLine.ts';
import { ScrollControl } from './hooks/scroll/scrollControl.ts';
import { useStore } from './hooks/useStore.ts';
import type { KeypressEvent } from './input/keypressEvent.ts';
import { useLateViews } from './lateViews.ts';
import { Box, type DOMElement, measureElement } from './renderer/elements.ts';
import type { InterfaceScreen } from './renderer/holdTerminal.tsx';
import { ScreenLayout } from './renderer/ScreenLayout.tsx';
import { useTerminalSize } from './terminal/terminalSize.ts';

export interface AppContainerProps {
  session: InterfaceSession;
  screen: InterfaceScreen;
  sideChannel: SideChannel;
  /** Gives the container's way to draw everything anew to whoever manages the terminal. */
  onRedrawReady: (redraw: () => void) => void;
}

/** Shows the session, and mounts everything else. */
export function AppContainer(props: AppContainerProps): ReactNode {
  const { session, screen, sideChannel, onRedrawReady } = props;
  const { config, settings } = session.starting;
  const { addItem } = session.history;
  const { rows, columns: width } = useTerminalSize();
  const prompt = useRef<PromptHandle>(null);
  const [getTip] = useState(() => pickStartupTip());
  // Known at once, or the first frame would be followed by another one.
  const [branch, setBranch] = useState(() => getCachedGitBranch(config.getTargetDir()));
  const [hookStatus, setHookStatus] = useState('');
  const [remark, setRemark] = useState('');
  const [vimMode, setVimMode] = useState<string>();
  /** The first one is open, the others wait. */
  const [[dialog], setDialogs] = useState<readonly DialogRequest[]>([]);
  // Told twice, as by two quick presses of Return, it leaves the next one open.
  const closeDialog = () => setDialogs(open => (open[0] === dialog ? open.slice(1) : open));
  const [isQuitting, setIsQuitting] = useState(false);

  const { buffer } = screen;
  const [scroll] = useState(() => new ScrollControl());
  const scrolled = useStore(scroll.state);

  const history = useStore(session.history.items);
  const { redraw, ...printed } = useScreenRedraw(history, screen.stage);
  useEffect(() => onRedrawReady(redraw), [onRedrawReady, redraw]);

  // The conversation

  const start = useStore(session.start.state);
  const turn = useStore(session.turns.screen.state);
  const { calls, outputs } = useStore(session.tools.state);
  const userShell = useStore(session.shell.state);
  const submission = useStore(session.prompts.state);
  const sideItems = useStore(session.prompts.sideQuestion.state);
  const queuedSubmissions = useStore(session.prompts.queue.state);
  const commands = useStore(session.commands.state);
  const recentCommands = useStore(session.commands.recent);
  useEffect(
    () =>
      session.requests.listen(request => {
        switch (request.type) {
          case 'open_dialog':
            return setDialogs(open =>
              request.isUnasked ? [...open, request.request] : [request.request, ...open.slice(1)],
            );
          case 'restore_prompt':
            return prompt.current?.restore(request.text);
          case 'quit':
            for (const message of request.messages) addItem(message);
            session.leaveQueue();
            scroll.list?.scrollToEnd();
            return setIsQuitting(true);
        }
      }),
    [session, addItem, scroll],
  );
  // Prompts wait for a model as long as the user is connecting one.
  const isConnecting = dialog?.dialog === 'auth';
  useEffect(() => {
    if (!isConnecting) session.start.endConnecting();
  }, [isConnecting, session]);
  // The first frame goes out before that, and the first key is seen.
  useEffect(() => {
    const timer = setImmediate(() => void session.begin({ canScroll: buffer !== undefined }));
    return () => {
      clearImmediate(timer);
      session.dispose();
    };
  }, [session, buffer]);
  // Only now is the live part gone from the screen, and the last entry on it.
  useEffect(() => {
    if (isQuitting) setImmediate(screen.close);
  }, [isQuitting, screen]);

  const isReady = start.phase === 'ready';
  const facts = useFooterFacts(session, isReady);

  // Who gets the keys

  const agentApprovals = getApprovalSource(config);
  const agentQuestions = useSyncExternalStore(agentApprovals.subscribe, agentApprovals.get);
  const shownApproval = useRef<string>(undefined);
  const approval = chooseApproval(
    getAllWaitingApprovals(calls, agentQuestions),
    shownApproval.current,
  );
  shownApproval.current = approval?.callId;
  const hasDialog = approval !== undefined || dialog !== undefined;
  const [coverForList] = useState(
    () => (isOpen: boolean) => screen.stage.setCovered('list', isOpen),
  );
  const isCovered = dialog !== undefined && !approval && !isQuitting;
  // Before the toolkit draws.
  useInsertionEffect(() => screen.stage.setCovered('dialog', isCovered), [screen, isCovered]);
  const keys = useAppKeys({
    session,
    redraw,
    prompt,
    dialog: dialog?.dialog,
    approval,
    ptyId: userShell.ptyId,
    holdsKeys: userShell.holdsKeys,
    closeDialog,
    suspend: screen.suspend,
    scroll,
    hasBackgroundWork: facts.background !== '' || facts.scheduledTaskCount > 0,
  });
  const isPromptFocused = !hasDialog && !keys.isShellFocused && !isQuitting;
  /** What is written for the prompt while a question hides it. */
  const [aside, setAside] = useState<{ question: string; text: string }>();
  const question = approval?.callId ?? dialog?.dialog ?? '';
  const writeAside = (key: KeypressEvent | undefined) => {
    if (key) prompt.current?.takeKey(key);
    setAside(key && { question, text: prompt.current?.getText() ?? '' });
  };
  const interrupted = useInterruptedWork({
    question: approval ? 'approval' : dialog && 'dialog',
    isElsewhere: keys.isShellFocused || keys.isBackgroundFocused,
    prompt,
  });
  const suggestion = useStore(session.suggestion);
  const canPrompt = useRef(false);
  canPrompt.current = isPromptFocused && queuedSubmissions.length === 0;
  const [isInputFree] = useState(() => () => canPrompt.current && prompt.current?.getText() === '');

  // The layout

  const controls = useRef<DOMElement>(null);
  const [controlsHeight, setControlsHeight] = useState(CONTROLS_ROWS);
  useLayoutEffect(() => {
    const height = controls.current && measureElement(controls.current).height;
    // Setting what there is already would run this component once more, after each key.
    if (height !== null && height !== controlsHeight) setControlsHeight(height);
  });
  const views = useLateViews(screen);
  const pendingItems = [
    ...turn.pendingItems,
    ...(userShell.pendingItem ? [userShell.pendingItem] : []),
    ...(submission.pendingItem ? [submission.pendingItem] : []),
    ...sideItems,
  ];
  const isEmpty = history.length + pendingItems.length === 0;
  const committedTodos = useMemo(() => getStickyTodos(history, []), [history]);
  const stickyTodos = findLatestTodoSnapshot(pendingItems) ? undefined : committedTodos;
  const { preferredEditor } = settings.merged.general ?? {};
  const hasEditor = useMemo(
    () => readPreferredEditor(preferredEditor) !== undefined,
    [preferredEditor],
  );
  const isWorking = turn.streamingState === 'responding' || submission.isWorking;
  const pendingHeight =
    pendingItems.length > 0 ? Math.max(1, Math.min(4, Math.floor(rows / 8))) : 1;
  const dialogHeight = Math.max(MIN_DIALOG_ROWS, rows - ROWS_BELOW_DIALOG - pendingHeight);
  const folder = config.getTargetDir();
  const statusLine = useStatusLine({
    session,
    isReady,
    facts,
    folder,
    branch,
    streamingState: turn.streamingState,
  });

  const header = (
    <AppHeader
      version={getCliVersion()}
      config={config}
      settings={settings}
      width={width}
      tip={getTip()}
    />
  );

  const conversation = {
    ...printed,
    pendingItems: isQuitting ? NOTHING_PENDING : pendingItems,
    header,
    width,
    config,
    showToolCallArgs: settings.merged.ui?.showToolCallArgs ?? false,
  };
  return (
    <ScreenLayout buffer={buffer} height={rows}>
      <AppEffects
        context={{
          session,
          folder,
          sideChannel,
          streamingState: turn.streamingState,
          isToolRunning: calls.some(({ status }) => status === 'executing'),
          redraw,
          setBranch,
          setHookStatus,
          setRemark,
          isInputFree,
          isReady,
        }}
      />
      {!views ? (
        header
      ) : buffer && views.ScrollingHistory ? (
        <views.ScrollingHistory
          {...{ ...conversation, buffer, scroll }}
          screenHeight={rows}
          hasDialog={hasDialog}
          isLast={isQuitting}
        />
      ) : (
        <views.Conversation
          {...conversation}
          availableTerminalHeight={Math.max(1, rows - 1 - controlsHeight)}
        />
      )}
      {!isQuitting && (
        <Box ref={controls} flexDirection="column" flexShrink={0}>
          {isWorking && (
            <WorkingLine
              agentTokens={getResponseCandidateTokens(pendingItems)}
              subject={hookStatus || turn.loadingThought?.subject}
              isHidden={hasDialog}
              isWaiting={approval !== undefined}
              isEscapeTaken={keys.isShellFocused}
              isCommandAsking={isShellAsking(calls, outputs)}
            />
          )}
          {views && stickyTodos && !hasDialog && (
            <views.StickyTodos
              todos={stickyTodos}
              maxVisibleItems={clampStickyTodoVisibleItems(
                rows,
                buffer ? STICKY_TODOS_ON_OWN_SCREEN : STICKY_TODOS,
              )}
            />
          )}
          <InterruptedWorkContext value={interrupted}>
            {views && approval ? (
              <views.ToolApprovalBox
                approval={approval}
                width={width}
                // In a window that is lower than any dialog, nothing may be approved unseen.
                availableHeight={Math.min(dialogHeight, rows - ROWS_BELOW_DIALOG)}
                workingDir={folder}
                hasEditor={hasEditor}
                isTrusted={config.isTrustedFolder() ?? 'undecided'}
                isFocused={!keys.isShellFocused}
                onPromptKey={writeAside}
              />
            ) : (
              views &&
              dialog && (
                <views.DialogHost
                  request={dialog}
                  session={session}
                  width={width}
                  height={dialogHeight}
                  onClose={closeDialog}
                  onPromptKey={writeAside}
                />
              )
            )}
          </InterruptedWorkContext>
          <Box display={hasDialog ? 'none' : 'flex'} marginTop={isEmpty ? 0 : 1}>
            <PromptInput
              ref={prompt}
              config={config}
              settings={settings}
              slashCommands={commands}
              getCommandContext={session.getCommandContext}
              recentCommands={recentCommands}
              approvalMode={config.getApprovalMode()}
              width={width}
              isFocused={isPromptFocused}
              takesMouse={buffer !== undefined}
              isKeyTaken={keys.isTaken}
              suggestion={suggestion}
              queuedSubmissions={queuedSubmissions}
              isQueueHeld={start.phase === 'ready' && !isWorking}
              {...(start.earlierPrompts && { earlierPrompts: start.earlierPrompts })}
              terminal={screen.terminal}
              onCursorPosition={screen.stage.setCursor}
              onVimModeChange={setVimMode}
              onListChange={coverForList}
              submit={(text, options) => {
                // What comes of it is at the end. A prompt that has to wait changes nothing there.
                if (!isWorking) scroll.list?.scrollToEnd();
                void session.submit(text, options);
              }}
              cancel={session.cancel}
              takeQueueForEditing={session.prompts.takeQueueForEditing}
              releaseQueue={session.prompts.release}
              changeApprovalMode={keys.changeApprovalMode}
              openRewind={() =>
                session.requests.send({ type: 'open_dialog', request: { dialog: 'rewind' } })
              }
              leaveDownwards={keys.focusBackground}
              showError={text => void addItem({ type: 'error', text })}
              notify={(type, text) => void addItem({ type, text })}
            />
          </Box>
          {keys.isShellFocused && <ShellInputForwarder activeShellPtyId={keys.ptyId} />}
          {views && <views.AgentLine session={session} width={width} />}
          <Footer
            approvalMode={config.getApprovalMode()}
            facts={facts}
            statusLine={statusLine}
            width={width}
            vimMode={vimMode}
            isBackgroundFocused={keys.isBackgroundFocused}
            newRows={scrolled.newRows}
            notice={
              scrolled.notice ??
              keys.notice ??
              (aside?.text && aside.question === question
                ? describeTextAside(aside.text, width)
                : approval
                  ? describeWaitingPrompt(queuedSubmissions)
                  : undefined)
            }
            remark={remark}
          />
        </Box>
      )}
    </ScreenLayout>
  );
}

const NOTHING_PENDING: readonly HistoryItemContent[] = [];
/** Those of an empty prompt and the line below it. Another number would draw the first frame twice. */
const CONTROLS_ROWS = 4;
const MIN_DIALOG_ROWS = 5;
const ROWS_BELOW_DIALOG = 2;
const STICKY_TODOS = 5;
const STICKY_TODOS_ON_OWN_SCREEN = 3;
