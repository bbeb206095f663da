import { listBlockingWork } from '@tarn-code/core/agents/background/backgroundWork';
import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import { getOpenAgents } from '@tarn-code/core/agents/runtime/openAgents';
import type { Config } from '@tarn-code/core/config/config';
import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import { getModePause } from '@tarn-code/core/permissions/modes/modePause';
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { DialogName } from '../../../slashCommands/model/dialogRequests.ts';
import type { PromptHandle } from '../../components/prompt/PromptInput.tsx';
import { typeIntoCommand } from '../../components/prompt/ShellInputForwarder.tsx';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import {
  getAllWaitingApprovals,
  type WaitingApproval,
} from '../../dialogs/approval/waitingApprovals.ts';
import { useKeypressContext } from '../../input/KeypressProvider.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { explainApprovalMode } from '../../prompt/changeApprovalMode.ts';
import { type ModeWalk, switchToNextApprovalMode } from '../../prompt/nextApprovalMode.ts';
import type { ScrollControl } from '../scroll/scrollControl.ts';
import { useExitKeys } from './useExitKeys.ts';

interface AppKeysOptions {
  session: InterfaceSession;
  prompt: RefObject<PromptHandle | null>;
  dialog: DialogName | undefined;
  /** The question that is shown. */
  approval: WaitingApproval | undefined;
  closeDialog: () => void;
  /** Of a command that the user runs himself. */
  ptyId: number | undefined;
  /** Whether that command gets the keys, or the prompt, is not clear yet. */
  holdsKeys: boolean;
  redraw: () => void;
  suspend: () => void;
  /** Only where the interface scrolls by itself. */
  scroll: ScrollControl;
  /** Whether the row below the prompt tells of work in the background. */
  hasBackgroundWork: boolean;
}

const MODE_REST_MS = 1_000;
/** A little longer than a command may take to open its dialog. */
const HOLD_MS = 550;

interface AppKeys {
  /** Whether a key means something else than text at the moment. */
  isTaken: (key: KeypressEvent) => boolean;
  /** Typed keys go to the running command. */
  isShellFocused: boolean;
  /** The command that could get them. */
  ptyId: number | undefined;
  changeApprovalMode: () => void;
  /** The mark of what runs in the background has the keys. */
  isBackgroundFocused: boolean;
  focusBackground: () => void;
  /** What the user has to know about his last key. */
  notice: string | undefined;
}

/** The keys that work wherever the user is. */
export function useAppKeys(options: AppKeysOptions): AppKeys {
  const { session, prompt, dialog } = options;
  const { config } = session.starting;
  /** What the user has decided for a running command. */
  const [focus, setFocus] = useState<{ ptyId: number; isFocused: boolean }>();
  const getPtyId = () => options.ptyId ?? session.tools.getRunningShell()?.processId;
  const ptyId = getPtyId();
  // Whoever has typed a command himself goes on typing into it: a password, perhaps.
  const isShellFocused =
    ptyId !== undefined && (focus?.ptyId === ptyId ? focus.isFocused : options.ptyId === ptyId);

  const exitKeys = useExitKeys({
    isInWorktreeSession: () => getActiveWorktree(config) !== undefined,
    showWorktreeExitDialog: () =>
      session.requests.send({ type: 'open_dialog', request: { dialog: 'worktree-exit' } }),
    quit: () => void session.submit('/quit'),
    isAuthDialogOpen: () => dialog === 'auth',
    closeAnyOpenDialog: () => {
      if (dialog !== undefined) options.closeDialog();
      return dialog !== undefined;
    },
    cancelSideQuestion: session.prompts.sideQuestion.cancel,
    cancelOngoingRequest: session.cancel,
    clearPrompt: () => prompt.current?.clear() ?? false,
  });

  const settling = useRef<NodeJS.Timeout>(undefined);
  const modePause = getModePause(config);
  useEffect(
    () => () => {
      clearTimeout(settling.current);
      modePause.end();
    },
    [modePause],
  );
  const modeWalk = useRef<ModeWalk>(undefined);
  const changeApprovalMode = () => {
    modePause.begin();
    const newestPrompt = session.history.items.get().findLast(({ type }) => type === 'user');
    const { walk, refusal } = switchToNextApprovalMode(config, modeWalk.current, newestPrompt?.id);
    modeWalk.current = walk;
    if (refusal) session.history.addItem({ type: 'warning', text: refusal });
    clearTimeout(settling.current);
    // The way to the next mode leads through others, where nobody wants to approve anything.
    settling.current = setTimeout(() => {
      modePause.end();
      if (config.getApprovalMode() !== walk.reached) return;
      void session.autoApproveOnModeChange();
      void explainApprovalMode(config, session.history.addItem);
    }, MODE_REST_MS);
    // The mode is the config's; this draws it.
    setModeCount(count => count + 1);
  };
  const [, setModeCount] = useState(0);

  /** Only a command with a terminal can be typed into. */
  const focusShell = async (processId: number) => {
    const { ShellExecutionService } = await import(
      '@tarn-code/core/shell/execution/shellExecutionService'
    );
    if (ShellExecutionService.isPtyActive(processId)) {
      setFocus({ ptyId: processId, isFocused: true });
      // A command that asks is not stopped while he thinks about his answer.
      ShellExecutionService.writeToPty(processId, '');
    }
  };

  const getQuestions = () =>
    getAllWaitingApprovals(session.tools.state.get().calls, getApprovalSource(config).get());
  const hasQuestion = () => dialog !== undefined || getQuestions().length > 0;

  /** In dialogs the key leads a page back, and nobody there wants another mode. */
  const turnsPages = () => {
    const { approval } = options;
    return approval ? approval.details.type === 'ask_user_question' : dialog !== undefined;
  };

  const { holdsKeys } = options;
  const heldKeys = useRef<KeypressEvent[]>([]);
  const holding = useRef<NodeJS.Timeout>(undefined);
  useEffect(() => () => clearTimeout(holding.current), []);
  const { broadcast } = useKeypressContext();
  // Before the next key.
  useLayoutEffect(() => {
    if (holdsKeys || session.prompts.isCommandStarting()) return;
    for (const key of heldKeys.current.splice(0)) {
      // A new event: what the old one meant was decided before there was a dialog.
      if (dialog !== undefined) broadcast({ ...key });
      else if (options.ptyId === undefined) prompt.current?.takeKey(key);
      else typeIntoCommand(options.ptyId, key);
    }
  });
  const holdForCommand = (key: KeypressEvent) => {
    heldKeys.current.push(key);
    clearTimeout(holding.current);
    // Draws again, after which nothing is held any more.
    holding.current = setTimeout(() => setModeCount(count => count + 1), HOLD_MS);
  };

  const [isFocusWanted, setBackgroundFocus] = useState(false);
  // With the last of the work its mark is gone, and Return sends the prompt again.
  const isBackgroundFocused = isFocusWanted && options.hasBackgroundWork;
  const findBackgroundAction = (key: KeypressEvent): (() => void) | undefined => {
    const leave = () => setBackgroundFocus(false);
    if (keyMatchers.submit(key) || keyMatchers.selectionDown(key)) {
      return () => {
        leave();
        session.requests.send({ type: 'open_dialog', request: { dialog: 'background_tasks' } });
      };
    }
    if (keyMatchers.selectionUp(key) || keyMatchers.escape(key)) return leave;
    // A text goes into the prompt.
    if (!key.ctrl && !key.meta) leave();
    return undefined;
  };

  /** Does what a key stands for; nothing when it is for somebody else. */
  const findAction = (key: KeypressEvent): (() => void) | undefined => {
    if (holdsKeys) return () => void heldKeys.current.push(key);
    const isPlain = !key.ctrl && !key.meta && !keyMatchers.escape(key);
    if (isPlain && session.prompts.isCommandStarting()) return () => holdForCommand(key);
    if (key.paste) return undefined;
    if (keyMatchers.toggleShellInputFocus(key)) {
      const running = getPtyId();
      if (running === undefined) return undefined;
      return () =>
        isShellFocused ? setFocus({ ptyId: running, isFocused: false }) : void focusShell(running);
    }
    if (isShellFocused) return undefined;
    const ofBackground = isBackgroundFocused && !hasQuestion() && findBackgroundAction(key);
    if (ofBackground) return ofBackground;
    if (keyMatchers.moveShellToBackground(key)) {
      const shell = session.tools.getRunningShell();
      return shell && (() => void shell.moveToBackground());
    }
    if (keyMatchers.interrupt(key)) return () => exitKeys.press('Ctrl+C');
    if (keyMatchers.endOfInput(key) && !prompt.current?.getText()) {
      return () => exitKeys.press('Ctrl+D');
    }
    if (keyMatchers.suspend(key)) return options.suspend;
    if (keyMatchers.clearScreen(key)) return options.redraw;
    if (keyMatchers.expandDetails(key) && !hasQuestion()) {
      return () => session.requests.send({ type: 'open_dialog', request: { dialog: 'details' } });
    }
    const move = options.scroll.findMove(key, hasQuestion());
    if (move) return move;
    if (keyMatchers.showAgents(key) && !hasQuestion()) {
      // Those that work on a task and take no messages stand in the list of all that goes on.
      const hasOpenAgents = getOpenAgents(config).get().length > 0;
      const dialog = hasOpenAgents ? 'open-agents' : 'background_tasks';
      return () => session.requests.send({ type: 'open_dialog', request: { dialog } });
    }
    if (keyMatchers.retryFailedPrompt(key)) return () => void session.turns.retryLastPrompt();
    // Tab alone belongs to the input, which may have a list open.
    if (keyMatchers.nextApprovalMode(key) && key.shift && !turnsPages()) return changeApprovalMode;
    return undefined;
  };
  // The input asks first, and what it does with a key may change what the key would mean.
  const decided = useRef<{ key: KeypressEvent; action: (() => void) | undefined }>(undefined);
  const decide = (key: KeypressEvent) => {
    if (decided.current?.key !== key) decided.current = { key, action: findAction(key) };
    return decided.current.action;
  };
  useKeypress(key => decide(key)?.(), { isActive: true });

  const notice = exitKeys.pressedKey
    ? [
        t('Press {{key}} again to leave.', { key: exitKeys.pressedKey }),
        describeWorkToEnd(config),
      ].join(' ')
    : isShellFocused
      ? t('Your keys go to the running command. Ctrl+F takes them back.')
      : undefined;
  return {
    isShellFocused,
    ptyId,
    notice,
    changeApprovalMode,
    isBackgroundFocused,
    focusBackground: () => setBackgroundFocus(true),
    isTaken: key => decide(key) !== undefined,
  };
}

/** Leaving ends this work, or interrupts it at least. */
function describeWorkToEnd(config: Config): string {
  const count = listBlockingWork(config).length;
  return count > 0 ? t('Still running in the background: {{count}}', { count: String(count) }) : '';
}
