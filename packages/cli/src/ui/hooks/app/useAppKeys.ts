import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { DialogName } from '../../../slashCommands/model/dialogRequests.ts';
import type { PromptHandle } from '../../components/prompt/PromptInput.tsx';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import { getAllWaitingApprovals } from '../../dialogs/approval/waitingApprovals.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { switchToNextApprovalMode } from '../../prompt/nextApprovalMode.ts';
import { useExitKeys } from './useExitKeys.ts';

interface AppKeysOptions {
  session: InterfaceSession;
  prompt: RefObject<PromptHandle | null>;
  dialog: DialogName | undefined;
  closeDialog: () => void;
  /** Of a command that the user runs himself. */
  ptyId: number | undefined;
  redraw: () => void;
  suspend: () => void;
}

const MODE_REST_MS = 1_000;

interface AppKeys {
  /** Whether a key means something else than text at the moment. */
  isTaken: (key: KeypressEvent) => boolean;
  /** Typed keys go to the running command. */
  isShellFocused: boolean;
  /** The command that could get them. */
  ptyId: number | undefined;
  changeApprovalMode: () => void;
  /** What the user has to know about his last key. */
  notice: string | undefined;
}

/** The keys that work wherever the user is. */
export function useAppKeys(options: AppKeysOptions): AppKeys {
  const { session, prompt, dialog } = options;
  const { config } = session.starting;
  const [focusedPtyId, setFocusedPtyId] = useState<number>();
  const getPtyId = () => options.ptyId ?? session.tools.getRunningShell()?.processId;
  const ptyId = getPtyId();
  const isShellFocused = ptyId !== undefined && focusedPtyId === ptyId;

  const exitKeys = useExitKeys({
    // Sessions in a worktree of their own come later.
    isInWorktreeSession: () => false,
    showWorktreeExitDialog: () => {},
    quit: () => void session.submit('/quit'),
    isAuthDialogOpen: () => dialog === 'auth',
    closeAnyOpenDialog: () => {
      if (dialog !== undefined) options.closeDialog();
      return dialog !== undefined;
    },
    cancelSideQuestion: () => false,
    cancelOngoingRequest: session.prompts.cancel,
    clearPrompt: () => prompt.current?.clear() ?? false,
  });

  const settling = useRef<NodeJS.Timeout>(undefined);
  useEffect(() => () => clearTimeout(settling.current), []);
  const changeApprovalMode = () => {
    const { mode, refusal } = switchToNextApprovalMode(config);
    if (refusal) session.history.addItem({ type: 'warning', text: refusal });
    clearTimeout(settling.current);
    // The way to the next mode leads through others, where nobody wants to approve anything.
    settling.current = setTimeout(() => {
      if (config.getApprovalMode() === mode) void session.autoApproveOnModeChange();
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
    if (ShellExecutionService.isPtyActive(processId)) setFocusedPtyId(processId);
  };

  /** In dialogs the key leads a page back, and nobody there wants another mode. */
  const turnsPages = () => {
    const [approval] = getAllWaitingApprovals(
      session.tools.state.get().calls,
      getApprovalSource(config).get(),
    );
    return approval ? approval.details.type === 'ask_user_question' : dialog !== undefined;
  };

  /** Does what a key stands for; nothing when it is for somebody else. */
  const findAction = (key: KeypressEvent): (() => void) | undefined => {
    if (key.paste) return undefined;
    if (keyMatchers.toggleShellInputFocus(key)) {
      const running = getPtyId();
      if (running === undefined) return undefined;
      return () => (isShellFocused ? setFocusedPtyId(undefined) : void focusShell(running));
    }
    if (isShellFocused) return undefined;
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
    ? t('Press {{key}} again to leave.', { key: exitKeys.pressedKey })
    : isShellFocused
      ? t('Your keys go to the running command. Ctrl+F takes them back.')
      : undefined;
  return {
    ...{ isShellFocused, ptyId, notice, changeApprovalMode },
    isTaken: key => decide(key) !== undefined,
  };
}
