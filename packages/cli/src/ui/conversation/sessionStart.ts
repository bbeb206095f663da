/** What happens between the first frame and a session that answers. */
import type { Config } from '@tarn-code/core/config/config';
import type { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import {
  type SessionStartHost,
  startSession,
} from '@tarn-code/core/engine/conversation/startSession';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import type { Logger } from '@tarn-code/core/sessions/messageLog';
import type { ResumedSessionData } from '@tarn-code/core/sessions/records/chatRecord';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import { requireAuthType } from '../../config/credentialCheck.ts';
import { followSchedules } from '../../config/watchers/followSchedules.ts';
import { t } from '../../i18n/translate.ts';
import { finalizeStartupProfile, profileCheckpoint } from '../../runtime/startupProfiler.ts';
import { StateStore } from '../../utils/stateStore.ts';
import {
  applyCollapsePolicyAndSummary,
  findHiddenItems,
  keepNewestItems,
} from '../history/collapseOnResume.ts';
import type { HistoryItem, HistoryItemContent } from '../history/historyItem.ts';
import type { StartingSession } from '../startupSequence.ts';
import type { InterfaceRequests } from './interfaceRequests.ts';
import { takeWaitingPrompts } from './waitingPrompts.ts';

export interface SessionStartState {
  /** After a failure nothing can be sent in this session; commands still work. */
  phase: 'starting' | 'ready' | 'failed';
  failure?: string;
  /** What is missing before a model can be asked. */
  credentialsProblem?: string;
  /** The dialog for that is open, and prompts wait for what comes of it. */
  isConnecting?: boolean;
  /** The newest first. */
  earlierPrompts?: readonly string[];
}

export interface SessionStartOptions {
  session: StartingSession;
  conversation: Conversation;
  messageLog: Logger;
  addItem: (item: HistoryItemContent) => unknown;
  loadHistory: (items: readonly HistoryItem[], hidden?: readonly HistoryItem[]) => void;
  request: InterfaceRequests['send'];
  /** Gives what has waited back to the user. */
  returnQueue: () => void;
  sendQueue: () => void;
}

export class SessionStart {
  readonly state = new StateStore<SessionStartState>({ phase: 'starting' });
  private readonly options: SessionStartOptions;
  private canScroll = false;

  constructor(options: SessionStartOptions) {
    this.options = options;
  }

  /** What waits may go out. */
  readonly isReady = (): boolean => {
    const { phase, isConnecting } = this.state.get();
    return phase !== 'starting' && !isConnecting;
  };

  /**
   * Runs behind the usable prompt, once. Never fails. On a screen that can scroll, a resumed conversation is
   * shown from its beginning.
   */
  async run({ canScroll }: { canScroll: boolean }): Promise<void> {
    this.canScroll = canScroll;
    await this.start();
    const { messageLog } = this.options;
    await messageLog.initialize();
    const earlierPrompts = await messageLog.getPreviousUserMessages();
    if (earlierPrompts.length > 0) this.change({ earlierPrompts });
  }

  /** Looks again when something was missing, and tells the user when it still is. */
  async canReachModel(): Promise<boolean> {
    const { failure, credentialsProblem } = this.state.get();
    const { session, addItem } = this.options;
    if (failure !== undefined) {
      addItem({ type: 'error', text: failure });
      return false;
    }
    if (credentialsProblem === undefined) return true;
    const problem = await findRemainingProblem(session);
    this.change({ credentialsProblem: problem });
    if (problem !== undefined) this.openCredentials();
    return problem === undefined;
  }

  /** Also for sessions with which the window goes on. */
  createHost(): SessionStartHost {
    const { addItem } = this.options;
    return {
      showRecordingFailure: error =>
        addItem({
          type: 'warning',
          text: t('The rest of this conversation is not saved: {{message}}', {
            message: getErrorMessage(error),
          }),
        }),
      showResumed: resumed => this.showResumed(resumed),
      showWarning: text => addItem({ type: 'warning', text }),
    };
  }

  /** A prompt that was sent before the session was left can be sent again. */
  tellUnanswered(): void {
    const { session, addItem } = this.options;
    if (session.config.getLlmClient()?.hasUnansweredInput()) {
      addItem({ type: 'info', text: t('Press Ctrl+Y to retry') });
    }
  }

  /** Those of the project come in whichever session the window shows. */
  followSchedules(): void {
    followSchedules(this.options.session.config).catch(error =>
      logger.warn('The schedules are not followed:', error),
    );
  }

  /** A model has answered. */
  readonly noteConnection = (): void => this.change({ credentialsProblem: undefined });
  /** The dialog is closed: what has waited goes to the model, or back to the user without one. */
  readonly endConnecting = (): void => {
    const { isConnecting, credentialsProblem } = this.state.get();
    if (!isConnecting) return;
    if (credentialsProblem !== undefined) this.options.returnQueue();
    this.change({ isConnecting: false });
    this.options.sendQueue();
  };

  private async start(): Promise<void> {
    const { session, conversation, addItem, returnQueue } = this.options;
    const { config } = session;
    const problem = await findCredentialsProblem(config);
    profileCheckpoint('config_initialize_start');
    try {
      await startSession(config, conversation, this.createHost(), { onStep: profileCheckpoint });
    } catch (error) {
      logger.error('The session could not be started:', error);
      const { describeSessionRefusal } = await import('../../diagnostics/sessionRefusal.ts');
      const refusal = describeSessionRefusal(error, config.getSessionId());
      // Its message says everything already that the cause would add.
      const failure = refusal instanceof FatalError ? refusal.message : getErrorMessage(refusal);
      addItem({ type: 'error', text: failure });
      returnQueue();
      this.change({ phase: 'failed', failure });
      return;
    }
    profileCheckpoint('config_initialize_end');
    finalizeStartupProfile(config.getSessionId());
    this.tellUnanswered();
    if (problem !== undefined) {
      this.change({ credentialsProblem: problem });
      this.openCredentials();
    }
    this.change({ phase: 'ready' });
    this.followSchedules();
  }

  private async showResumed(resumed: ResumedSessionData): Promise<void> {
    const { session, loadHistory, request } = this.options;
    const { buildResumedHistoryItems } = await import('../history/resumedHistory.ts');
    const { collapseOnResume = false, collapsePreviewCount } =
      session.settings.merged.ui?.history ?? {};
    const all = buildResumedHistoryItems(resumed, session.config);
    const unfolded = applyCollapsePolicyAndSummary(all, collapseOnResume, collapsePreviewCount);
    const items = this.canScroll ? unfolded : keepNewestItems(unfolded);
    await prepareCodeColors(items);
    loadHistory(items, findHiddenItems(all, items));
    const text = takeWaitingPrompts(session.config, resumed);
    if (text) request({ type: 'restore_prompt', text });
  }

  private openCredentials(): void {
    this.change({ isConnecting: true });
    this.options.request({ type: 'open_dialog', request: { dialog: 'auth' } });
  }

  private change(facts: Partial<SessionStartState>): void {
    this.state.set({ ...this.state.get(), ...facts });
  }
}

/** What is missing before a model can be asked; nothing when the session is signed in. */
async function findCredentialsProblem(config: Config): Promise<string | undefined> {
  try {
    await config.refreshAuth(requireAuthType(config), true);
    return undefined;
  } catch (error) {
    return getErrorMessage(error);
  }
}

/** The model, its key or another provider may have been set up since the last look. */
function findRemainingProblem({
  config,
  args,
}: Pick<StartingSession, 'config' | 'args'>): Promise<string | undefined> {
  const models = config.getModelsConfig();
  models.startWith(resolveCliGenerationConfig({ argv: args, settings: models.getModelSettings() }));
  return findCredentialsProblem(config);
}

/** Everything is printed at once, and colours that come later would miss what has left the screen. */
async function prepareCodeColors(items: readonly HistoryItem[]): Promise<void> {
  const hasCode = items.some(
    item => item.type === 'vururi' && /^[ \t]*(?:```|~~~)/m.test(item.text),
  );
  if (!hasCode) return;
  const { loadHighlighter } = await import('../markdown/codeHighlighting.ts');
  // Without it the code is only plain.
  await loadHighlighter().catch(() => {});
}

const logger = createDebugLogger('STARTUP');
