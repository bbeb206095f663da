import { isDeepStrictEqual } from 'node:util';
import type { PromptRequest, PromptResponse } from '@agentclientprotocol/sdk';
import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { followCallAgents } from '@tarn-code/core/agents/runtime/callAgents';
import type { Config } from '@tarn-code/core/config/config';
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { fireNotificationHook } from '@tarn-code/core/hooks/notificationHook';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  type InvocationContext,
  runWithInvocationContext,
  sessionIdContext,
} from '@tarn-code/core/runtime/asyncContexts';
import { createUsage } from '@tarn-code/core/sessions/replay/replayState';
import type { EmitterContext } from '@tarn-code/core/sessions/updates/baseEmitter';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { runInEnvironment } from '../../config/environment/ownEnvironment.ts';
import { describeFailedServers } from '../../config/mcpServers/waitingServers.ts';
import { runInRuntimeFolder } from '../../config/runtimeFolder.ts';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { findModelCommand } from '../../slashCommands/registry/modelCommands.ts';
import type { AcpClient } from '../acpClient.ts';
import { CallApprovals } from '../permissions/callApprovals.ts';
import type { PermissionQueue } from '../permissions/permissionRequests.ts';
import { findPersistencePolicy } from '../permissions/persistencePolicy.ts';
import { invalidParams, toRequestError } from '../requestErrors.ts';
import { getOpenQuestions } from '../restore/replayHistory.ts';
import { MessageEmitter } from '../updates/messageEmitter.ts';
import { SubAgentTracker } from '../updates/subAgentTracker.ts';
import { UpdateQueue } from '../updates/updateQueue.ts';
import { AutomaticTurns } from './automatic/automaticTurns.ts';
import { BackgroundNotifications } from './automatic/backgroundNotifications.ts';
import { GoalCards } from './automatic/goalCards.ts';
import { StopContinuation } from './automatic/stopContinuation.ts';
import { buildAvailableCommandsSnapshot, type CommandsSnapshot } from './availableCommands.ts';
import { FollowupSuggestions } from './daemon/followupSuggestions.ts';
import { LiveConversation } from './daemon/liveConversation.ts';
import type { ManagedConversation } from './daemon/managedConversation.ts';
import { MidTurnMessages } from './daemon/midTurnMessages.ts';
import { Requesters } from './daemon/requesters.ts';
import { loadRewriteConfig, MessageRewriteMiddleware } from './messageRewriter.ts';
import { PromptCalls } from './promptCalls.ts';
import { dropPrompt, runPromptTurn } from './promptTurn.ts';
import { SessionChoices } from './sessionChoices.ts';
import { SessionGates } from './sessionGates.ts';

export interface SessionHost {
  client: AcpClient;
  /** Shared by all sessions of the client. */
  createPermissionQueue: () => PermissionQueue;
  /** Told when the session may have begun or ended something. */
  activeWork: { note(): void };
}

/** One conversation with a client. Its config, tools and transcript are its own. */
export class Session {
  readonly id: string;
  readonly openedAt = Date.now();
  readonly config: Config;
  readonly settings: LoadedSettings;
  readonly client: AcpClient;
  readonly conversation: Conversation;
  readonly gates: SessionGates;
  readonly context: EmitterContext;
  readonly messages: MessageEmitter;
  readonly approvals: CallApprovals;
  readonly notifications: BackgroundNotifications;
  readonly continuation: StopContinuation;
  readonly midTurnMessages: MidTurnMessages;
  readonly goalCards: GoalCards;
  readonly choices: SessionChoices;
  readonly liveConversation: LiveConversation;
  readonly requesters = new Requesters();
  /** There for a session whose folder the daemon looks after. */
  managedConversation: ManagedConversation | undefined;
  readonly noteActivity: () => void;
  messageRewriter: MessageRewriteMiddleware | undefined;
  /** That in which the session was made. */
  private readonly environment = process.env;
  private readonly updates: UpdateQueue;
  private readonly automaticTurns: AutomaticTurns;
  private prompts: Promise<unknown> = Promise.resolve();
  private readonly promptCalls = new PromptCalls();
  private readonly suggestions = new FollowupSuggestions(this);
  private toldCommands: CommandsSnapshot | undefined;
  private commandLooks = 0;
  private newestLook = 0;

  constructor(id: string, config: Config, settings: LoadedSettings, host: SessionHost) {
    const { client, activeWork } = host;
    const queue = host.createPermissionQueue();
    this.id = id;
    this.config = config;
    this.settings = settings;
    this.client = client;
    config.modelCommandFinder = name => findModelCommand(config, settings, name);
    this.conversation = new Conversation({ config, audience: 'user' });
    this.updates = new UpdateQueue(id, update => client.sendUpdate(id, update));
    this.context = {
      sessionId: id,
      config,
      usage: createUsage(),
      sendUpdate: update => this.sendUpdate(update),
    };
    this.messages = new MessageEmitter(this.context);
    this.approvals = new CallApprovals({
      config,
      client,
      queue,
      context: this.context,
      findRequester: () => this.requesters.getCurrent(),
      findPersistencePolicy: () => findPersistencePolicy(this),
      notify: (message, type) => this.fireNotificationHook(message, type),
    });
    this.noteActivity = () => activeWork.note();
    this.notifications = new BackgroundNotifications(this);
    this.continuation = new StopContinuation(this);
    this.midTurnMessages = new MidTurnMessages(this);
    this.goalCards = new GoalCards(this);
    this.choices = new SessionChoices(id, config, client, isAboutPlan => {
      if (isAboutPlan) this.notePlanModeChange();
      void this.approvals.approveForMode();
    });
    this.liveConversation = new LiveConversation(this);
    this.automaticTurns = new AutomaticTurns(this);
    this.gates = new SessionGates({
      onChange: this.noteActivity,
      onFree: this.startNextAutomaticTurn,
    });
  }

  /** Logs, figures, variables and files of what happens inside belong to this session. */
  run<Result>(work: () => Result): Result {
    const { config, settings, environment } = this;
    return runInEnvironment(environment, () =>
      runInRuntimeFolder(settings.merged, config.getTargetDir(), () =>
        sessionIdContext.run(config.getSessionId(), work),
      ),
    );
  }

  sendUpdate(update: SessionUpdate): Promise<void> {
    return this.updates.send(update);
  }

  waitForUpdates(): Promise<void> {
    return this.updates.waitUntilSent();
  }

  // Turns

  /** Fails when no turn may begin now. The answer may change while the transcript is asked. */
  async assertCanStartTurn(): Promise<void> {
    this.gates.assertOpen();
    await this.managedConversation?.assertReady();
    await this.config.assertCanStartTurn().catch(error => {
      throw toRequestError(error);
    });
    await this.managedConversation?.assertReady();
    this.gates.assertOpen();
  }

  /** A prompt that comes while another one is still ending waits for it, unless it is cancelled. */
  prompt(
    request: PromptRequest,
    controller: AbortController,
    invocation?: InvocationContext,
  ): Promise<PromptResponse> {
    if (invocation && invocation.sessionId !== this.config.getSessionId()) {
      throw invalidParams('Invocation context session does not match the active session');
    }
    const { signal } = controller;
    this.promptCalls.add(controller, invocation?.promptId);
    const dropped = createDeferred<PromptResponse>();
    const drop = () => dropped.resolve({ stopReason: 'cancelled' });
    if (signal.aborted) drop();
    else signal.addEventListener('abort', drop, { once: true });
    const turn = this.prompts.then(async () => {
      if (signal.aborted) return dropPrompt(this.config, request, invocation);
      await this.assertCanStartTurn();
      return this.gates.runTurn('prompt', controller, () =>
        runWithInvocationContext(invocation, async () => {
          await this.gates.waitForNews(signal);
          // From now on the turn itself answers: what it has done so far is to be kept.
          signal.removeEventListener('abort', drop);
          this.promptCalls.noteStart(controller);
          this.updates.beginMessage();
          this.suggestions.dismiss();
          this.continuation.begin();
          return runPromptTurn(this, request, signal, invocation);
        }),
      );
    });
    this.prompts = turn.then(
      ({ stopReason }) => {
        if (stopReason !== 'end_turn' || this.hasWaitingPrompt()) return;
        void this.run(() => this.suggestions.propose(invocation?.promptId));
      },
      () => {},
    );
    return Promise.race([turn, dropped.promise]).finally(() => {
      this.promptCalls.delete(controller);
      this.startNextAutomaticTurn();
    });
  }

  /** Also those prompts that still wait for their turn. */
  cancel(): void {
    this.promptCalls.abort();
    for (const { controller } of this.gates.turns) controller.abort();
  }

  /** One that runs or waits, by the id of the daemon. Whether there was such a prompt. */
  cancelPrompt(promptId: string | undefined): boolean {
    return this.promptCalls.abort(promptId);
  }

  /** Also one that was only just sent. News wait for it. */
  hasPrompt(): boolean {
    return this.promptCalls.find() !== undefined;
  }

  hasWaitingPrompt(): boolean {
    return this.promptCalls.hasWaiting();
  }

  findRunningPrompt(promptId?: string): object | undefined {
    return this.promptCalls.find(promptId);
  }

  /** Results and goals that nobody has asked about lead to turns of their own from now on. */
  startAutomaticTurns(): void {
    const stopAsking = this.approvals.followAgents(this.automaticTurns.signal);
    this.config.addOwnedResource({ name: 'questions of agents', release: stopAsking });
    const followers = {
      messages: this.midTurnMessages.follow(),
      goals: this.goalCards.follow(),
      agents: followCallAgents(this.config, agent => new SubAgentTracker(this.context, agent)),
    };
    for (const [name, release] of Object.entries(followers)) {
      this.config.addOwnedResource({ name, release });
    }
    this.notifications.resume();
    this.automaticTurns.follow();
  }

  readonly startNextAutomaticTurn = (): void => this.automaticTurns.start();

  /** The question that stood open when the session was left. */
  async askAgain(): Promise<void> {
    if (getOpenQuestions(this).length === 0) return;
    const continuation = { [SESSION_META_KEYS.continuation]: true };
    const request = { sessionId: this.id, prompt: [], _meta: continuation };
    const { stopReason, _meta } = await this.prompt(request, new AbortController());
    this.client.notify(NOTIFY_METHODS.endTurn, {
      sessionId: this.id,
      reason: stopReason,
      source: 'restored_question',
      _meta,
    });
  }

  restoreHistory(history: readonly Content[]): void {
    if (this.gates.isClosing() || this.gates.hasActiveTurn()) {
      throw invalidParams('Cannot restore history while a prompt is running');
    }
    this.config.getLlmClient()?.setHistory(structuredClone([...history]));
    this.noteHistoryChange();
  }

  /** What was known of the conversation may not be true any more. */
  noteHistoryChange(): void {
    this.config.setSessionWorkflowPlanRevision(undefined);
    this.choices.noteHistoryChange();
    this.continuation.begin();
  }

  /** Which todo items count is open again, and none are to be carried out while a plan is made. */
  private notePlanModeChange(): void {
    this.config.setSessionWorkflowPlanRevision(undefined);
    if (this.config.getApprovalMode() === 'plan') this.continuation.begin();
  }

  async reloadModelProvidersFromDisk(): Promise<void> {
    const { settings, config } = this;
    const scopes = [SettingScope.User, SettingScope.Workspace];
    if (!settings.reloadScopesFromDiskAtomically(scopes)) {
      throw new Error('Unable to reload model-provider settings from disk.');
    }
    const { modelProviders, providerProtocol } = settings.merged;
    await config.reloadModelProvidersConfig(modelProviders, providerProtocol);
    await this.choices.tellOwnChanges();
  }

  /** A question that nobody can answer any more was not declined. It is asked again after a restore. */
  leaveQuestionOpen(): void {
    if (this.gates.hasActiveTurn() && getOpenQuestions(this).length > 0) {
      this.config.getChatRecordingService()?.stop();
      // Or the model would be told at once that there was no answer.
      this.cancel();
    }
  }

  dispose(): void {
    this.leaveQuestionOpen();
    this.gates.disposed = true;
    this.suggestions.dismiss();
    this.cancel();
    this.automaticTurns.stop();
  }

  // What the client is told

  async sendAvailableCommandsUpdate(): Promise<void> {
    // Those of a folder that may be another one by now are not to be read.
    if (this.managedConversation?.isHeld) return;
    const look = ++this.commandLooks;
    const commands = await buildAvailableCommandsSnapshot(this.config);
    // A look that began later knows more.
    if (look < this.newestLook) return;
    this.newestLook = look;
    // To look for commands can itself be taken for a change of them.
    if (isDeepStrictEqual(commands, this.toldCommands)) return;
    this.toldCommands = commands;
    const { availableCommands, ...skills } = commands;
    await this.client.sendUpdate(this.id, {
      sessionUpdate: 'available_commands_update',
      availableCommands,
      ...(skills.availableSkills && { _meta: { ...skills } }),
    });
  }

  async tellFailedToolServers(): Promise<void> {
    await this.config.waitForMcpReady();
    const failure = describeFailedServers(this.config);
    if (!failure || this.gates.disposed) return;
    // Also for the log of whoever has started the agent.
    writeStderrLine(failure);
    await this.messages.emitNotice(failure, 'warning');
  }

  /** After the history was shown: what was said then is not said anew. */
  installRewriter(): void {
    const rewrite = loadRewriteConfig(this.settings.merged);
    if (!rewrite?.enabled) return;
    logger.info('Message rewrite middleware enabled');
    this.messageRewriter = new MessageRewriteMiddleware(this.config, rewrite, update =>
      this.sendUpdate(update),
    );
  }

  // Hooks

  /** Nobody waits for the hook; its sequence is for the terminal of the client. */
  fireNotificationHook(message: string, type: string, title?: string): void {
    if (!this.config.hasHooksForEvent('Notification')) return;
    void fireNotificationHook(this.config.getMessageBus(), message, type, title).then(
      ({ terminalSequence }) => {
        if (!terminalSequence) return;
        this.client.notify(NOTIFY_METHODS.terminalSequence, {
          v: NOTIFICATION_VERSION,
          sessionId: this.id,
          terminalSequence,
        });
      },
    );
  }
}

const logger = createDebugLogger('ACP');
