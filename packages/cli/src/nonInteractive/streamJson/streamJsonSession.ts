import type { Readable } from 'node:stream';
import type { Config } from '@tarn-code/core/config/config';
import type { InitializeOptions } from '@tarn-code/core/config/lifecycle';
import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { showWarnings } from '@tarn-code/core/engine/conversation/startSession';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { registerCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { settleChatRecording } from '@tarn-code/core/sessions/recording/settleChatRecording';
import type {
  MonitorNotificationMeta,
  MonitorRegistry,
} from '@tarn-code/core/shell/background/monitorRegistry';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isStdoutClosed, writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { tidyUpBesides } from '../../housekeeping/tidyUpBesides.ts';
import {
  keepStdoutForProtocol,
  reportChatRecordingFailureToAdapter,
} from '../../programOutput/createOutputAdapter.ts';
import type { CLIUserMessage } from '../../programOutput/outputMessages.ts';
import { StreamJsonOutputAdapter } from '../../programOutput/streamJsonOutputAdapter.ts';
import { finalizeStartupProfile, profileCheckpoint } from '../../runtime/startupProfiler.ts';
import { classifyLastTurn } from '../../slashCommands/registry/lastTurn.ts';
import { describeError, extractErrorCode, toExitStatus } from '../errorExits.ts';
import { type RunOptions, runNonInteractive } from '../runNonInteractive.ts';
import { signIn, startHeadlessSession } from '../sessionStart.ts';
import { type ContinuationAnswer, ControlContext } from './controlContext.ts';
import { ControlDispatcher } from './controlDispatcher.ts';
import { ControlService } from './controlService.ts';
import {
  extractUserMessageText,
  type InputMessage,
  isControlRequest,
  StreamJsonInputReader,
} from './inputReader.ts';

/** Lets a program drive the session over standard input and output. Gives the exit status. */
export async function runNonInteractiveStreamJson(
  config: Config,
  promptText: string,
  settings: LoadedSettings,
): Promise<number> {
  keepStdoutForProtocol();
  const content = promptText.trim();
  const initialPrompt: CLIUserMessage | undefined = content
    ? {
        type: 'user',
        session_id: config.getSessionId(),
        parent_tool_use_id: null,
        message: { role: 'user', content },
      }
    : undefined;
  const session = new Session(config, initialPrompt, settings);
  try {
    return await session.run();
  } finally {
    await settleChatRecording(config, { finalize: true });
    session.dispose();
  }
}

type MonitorNotification = { task_id: string; tool_use_id?: string; status: string };

type MonitorStart = { task_id: string; tool_use_id?: string; description: string };

/** One conversation with a program: its prompts one after the other, its requests at any time. */
export class Session {
  private readonly config: Config;
  private readonly settings: LoadedSettings;
  private readonly sessionId: string;
  private readonly initialPrompt: CLIUserMessage | undefined;
  private readonly inputReader: StreamJsonInputReader;
  private readonly outputAdapter: StreamJsonOutputAdapter;
  private readonly conversation: Conversation;
  private readonly sessionAbortController = new AbortController();
  private readonly releases: Array<() => void> = [];

  // There when the first message was a control request
  private dispatcher: ControlDispatcher | undefined;
  private controlService: ControlService | undefined;

  private initializationPromise: Promise<void> | undefined;
  private initializationError: unknown;

  private readonly userMessageQueue: InputMessage[] = [];
  private readonly monitorStartedQueue: MonitorStart[] = [];
  private readonly monitorQueue: MonitorNotification[] = [];
  private pendingContinueTurn = false;
  private processingPromise: Promise<void> | undefined;
  private activeTurnAbortController: AbortController | undefined;
  private isShuttingDown = false;

  constructor(
    config: Config,
    initialPrompt: CLIUserMessage | undefined,
    settings: LoadedSettings,
    input?: Readable,
  ) {
    this.config = config;
    this.settings = settings;
    this.sessionId = config.getSessionId();
    this.conversation = new Conversation({ config, audience: 'program' });
    this.initialPrompt = initialPrompt;
    this.inputReader = new StreamJsonInputReader(input);
    this.outputAdapter = new StreamJsonOutputAdapter(config, {
      includePartialMessages: config.getIncludePartialMessages(),
    });
    this.releases.push(
      config.onChatRecordingFailure(failure =>
        reportChatRecordingFailureToAdapter(this.outputAdapter, failure),
      ),
      // The clean-up that follows waits for the transcript and ends the process.
      registerSignalHandler(() => {
        this.abort();
        return false;
      }),
    );
  }

  /** Reads the input to its end, and completes what it asked for. */
  async run(): Promise<number> {
    let failure: { error: unknown } | undefined;
    let isFirst = true;
    const handle = (message: InputMessage) => {
      if (isFirst) this.handleFirstMessage(message);
      else this.handleMessage(message);
      isFirst = false;
    };
    try {
      if (this.initialPrompt) handle({ ...this.initialPrompt });
      for await (const message of this.inputReader.read()) handle(message);
    } catch (error) {
      log.error('The input ends here:', error);
      failure = { error };
    }
    this.dispatcher?.markInputClosed();
    this.endWithReader();
    if (failure) {
      // Behind the results of what was asked before.
      await this.drainAll();
      await this.emitErrorResult(failure.error);
    }
    await this.waitForAllPendingWork();
    await this.outputAdapter.waitForOutput();
    if (this.initializationError === undefined) return failure ? 1 : 0;
    return toExitStatus(extractErrorCode(this.initializationError));
  }

  dispose(): void {
    this.isShuttingDown = true;
    this.stopMonitorCallbacks();
    this.dispatcher?.shutdown();
    for (const release of this.releases.splice(0)) release();
  }

  /** A program that neither asks nor reads any more has died. Its work must not go on unseen. */
  private endWithReader(): void {
    const end = () => this.abort();
    if (isStdoutClosed()) end();
    process.stdout.once('close', end);
    this.releases.push(() => process.stdout.off('close', end));
  }

  private abort(): void {
    this.isShuttingDown = true;
    this.activeTurnAbortController?.abort();
    this.sessionAbortController.abort();
  }

  // Messages

  /** Decides for good whether the program speaks the control protocol. */
  private handleFirstMessage(message: InputMessage): void {
    if (message.type !== 'control_request') {
      // Nobody is there who could be asked: calls that need it are refused at once.
      this.config.shouldAvoidPermissionPrompts = true;
      if (message.type === 'user') this.enqueueUserMessage(message);
      return;
    }
    this.ensureControlSystem();
    if (isInitialize(message)) this.initializeSdkMode(message);
    else log.debug('Only "initialize" can be the first control request; this one is dropped.');
  }

  private handleMessage(message: InputMessage): void {
    const { dispatcher } = this;
    switch (message.type) {
      case 'user':
        this.enqueueUserMessage(message);
        break;
      case 'control_request':
        if (!dispatcher) log.debug('Control system not enabled');
        else if (isInitialize(message)) this.initializeSdkMode(message);
        else void dispatcher.dispatch(message);
        break;
      case 'control_response':
        dispatcher?.handleControlResponse(message);
        break;
      case 'control_cancel': {
        const { request_id: requestId } = message;
        dispatcher?.handleCancel(requestId === undefined ? undefined : String(requestId));
        break;
      }
      default:
        log.debug('A message of an unknown type is ignored:', message.type);
    }
  }

  private ensureControlSystem(): void {
    const context = new ControlContext({
      config: this.config,
      streamJson: this.outputAdapter,
      sessionId: this.sessionId,
      abortSignal: this.sessionAbortController.signal,
      getActiveTurnAbortSignal: () => this.activeTurnAbortController?.signal,
      settings: this.settings,
      permissionMode: this.config.getApprovalMode(),
      onInterrupt: () => this.activeTurnAbortController?.abort(),
      onContinueLastTurn: () => this.continueLastTurn(),
    });
    this.dispatcher = new ControlDispatcher(context);
    this.controlService = new ControlService(this.dispatcher);
  }

  // The start of the session

  /** The request can bring tool servers, so it is answered before the session starts. */
  private initializeSdkMode(message: InputMessage): void {
    const answered = this.dispatcher?.dispatch(message);
    this.ensureInitialized(answered).catch(() => {});
  }

  /** Who calls while the session starts waits for the same outcome. */
  private ensureInitialized(after?: Promise<void>): Promise<void> {
    this.initializationPromise ??= this.initialize(after);
    return this.initializationPromise;
  }

  private async initialize(after?: Promise<void>): Promise<void> {
    await after;
    try {
      await this.ensureConfigInitialized();
    } catch (error) {
      log.error('The session could not start:', error);
      this.initializationError = error;
      writeStderrLine(describeError(error, this.config));
      throw error;
    }
  }

  private async ensureConfigInitialized(): Promise<void> {
    const { config } = this;
    const sendSdkMcpMessage = this.controlService?.createSendSdkMcpMessage();
    const options: InitializeOptions = sendSdkMcpMessage ? { sendSdkMcpMessage } : {};
    await signIn(config);
    await startHeadlessSession(config, this.conversation, options);
    tidyUpBesides(config, this.settings);
    // Before the services of the session end: the running turn still needs them for its result.
    this.releases.push(
      registerCleanup(() => {
        this.abort();
        return this.drainAll();
      }),
    );
    profileCheckpoint('session_ready');
    finalizeStartupProfile(this.sessionId);
    this.startMonitorCallbacks(config.getMonitorRegistry());
    this.releases.push(this.conversation.inbox.subscribe(() => this.ensureProcessingStarted()));
  }

  // Turns

  private enqueueUserMessage(message: InputMessage): void {
    this.userMessageQueue.push(message);
    this.ensureProcessingStarted();
  }

  private ensureProcessingStarted(): void {
    if (this.processingPromise || this.isShuttingDown || !this.hasQueuedWork()) return;
    this.processingPromise = this.drain()
      .catch(error => log.error('The queue was left early:', error))
      .finally(() => {
        this.processingPromise = undefined;
        this.ensureProcessingStarted();
      });
  }

  private hasQueuedWork(): boolean {
    const queues = [this.userMessageQueue, this.monitorStartedQueue, this.monitorQueue];
    return (
      this.pendingContinueTurn ||
      queues.some(queue => queue.length > 0) ||
      this.conversation.inbox.hasGoalTurn()
    );
  }

  private async drain(): Promise<void> {
    while (this.hasQueuedWork() && !this.isShuttingDown) {
      this.tellMonitorEvents();
      if (this.pendingContinueTurn) {
        this.pendingContinueTurn = false;
        await this.runTurn('', { continueLastTurn: true });
        continue;
      }
      const message = this.userMessageQueue.shift();
      if (message) await this.processUserMessage(message);
      else await this.goOnWithGoal();
    }
  }

  private async goOnWithGoal(): Promise<void> {
    const news = this.conversation.inbox.takeGoalTurn();
    if (news.length > 0) await this.runTurn('', { news });
  }

  private async processUserMessage(message: InputMessage): Promise<void> {
    const text = extractUserMessageText(message);
    if (text) await this.runTurn(text);
    else log.debug('A user message without text is skipped.');
  }

  /** Whatever becomes of it, the program reads one result. */
  private async runTurn(
    text: string,
    opening: Partial<Pick<RunOptions, 'continueLastTurn' | 'news'>> = {},
  ): Promise<void> {
    // From here on an interrupt counts, also while the session still starts.
    const abortController = new AbortController();
    this.activeTurnAbortController = abortController;
    try {
      await this.ensureInitialized();
    } catch (error) {
      this.activeTurnAbortController = undefined;
      return this.emitErrorResult(describeError(error, this.config));
    }
    try {
      await runNonInteractive(this.config, this.settings, text, this.conversation.nextPromptId(), {
        adapter: this.outputAdapter,
        conversation: this.conversation,
        abortController,
        recoverableCancellation: true,
        ...opening,
        ...(this.controlService && { controlService: this.controlService }),
      });
    } catch (error) {
      log.error('A turn has failed:', error);
    } finally {
      this.activeTurnAbortController = undefined;
      showWarnings(this.config, writeStderrLine);
    }
  }

  private async continueLastTurn(): Promise<ContinuationAnswer> {
    await this.ensureInitialized();
    const interruption = this.activeTurnAbortController ? 'none' : classifyLastTurn(this.config);
    const accepted = interruption !== 'none';
    if (accepted) {
      this.pendingContinueTurn = true;
      this.ensureProcessingStarted();
    }
    return { accepted, interruption };
  }

  private async emitErrorResult(
    error: unknown,
    numTurns = 0,
    durationMs = 0,
    apiDurationMs = 0,
  ): Promise<void> {
    await settleChatRecording(this.config);
    const errorMessage = typeof error === 'string' ? error : getErrorMessage(error);
    this.outputAdapter.emitResult({
      isError: true,
      errorMessage,
      numTurns,
      durationMs,
      apiDurationMs,
    });
  }

  // Monitors

  private startMonitorCallbacks(monitors: MonitorRegistry | undefined): void {
    monitors?.setRegisterCallback(({ monitorId, toolUseId, description }) => {
      if (this.isShuttingDown) return;
      this.monitorStartedQueue.push({ task_id: monitorId, tool_use_id: toolUseId, description });
      this.ensureProcessingStarted();
    });
    monitors?.setNotificationCallback((displayText, modelText, meta) => {
      if (this.isShuttingDown || isLate(monitors, meta)) return;
      const { monitorId, toolUseId, status } = meta;
      this.monitorQueue.push({ task_id: monitorId, tool_use_id: toolUseId, status });
      const interim = status === 'running';
      this.conversation.inbox.add({
        kind: 'monitor',
        taskId: monitorId,
        displayText,
        modelText,
        interim,
      });
      this.ensureProcessingStarted();
    });
  }

  private stopMonitorCallbacks(): void {
    const monitors = this.config.getMonitorRegistry();
    monitors?.setRegisterCallback();
    monitors?.setNotificationCallback();
  }

  private tellMonitorEvents(): void {
    for (const started of this.monitorStartedQueue.splice(0)) {
      this.outputAdapter.emitSystemMessage('task_started', started);
    }
    for (const notification of this.monitorQueue.splice(0)) {
      this.outputAdapter.emitSystemMessage('task_notification', notification);
    }
  }

  // The end

  private async waitForAllPendingWork(): Promise<void> {
    await this.initializationPromise?.catch(error =>
      log.error('Initialization error during shutdown', error),
    );
    await this.dispatcher?.waitForPendingIncomingRequests();
    await this.drainAll();
    if (!this.pendingContinueTurn) return;
    this.pendingContinueTurn = false;
    await this.emitErrorResult('Continuation abandoned: session shut down before it ran');
  }

  private async drainAll(): Promise<void> {
    while (this.processingPromise) await this.processingPromise;
  }
}

function isInitialize(message: InputMessage): boolean {
  return isControlRequest(message) && message.request.subtype === 'initialize';
}

/** Events of a monitor that has been stopped meanwhile interest nobody. */
function isLate(
  monitors: MonitorRegistry,
  { monitorId, status }: MonitorNotificationMeta,
): boolean {
  return status === 'running' && monitors.get(monitorId)?.status !== 'running';
}

const log = createDebugLogger('STREAM_JSON');
