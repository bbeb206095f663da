/*
 * Runs a whole session that another program drives by lines of JSON on standard input, with the
 * answers going out through one output adapter. Lines are handled without waiting for their work:
 * user messages go into the turn queue and control requests to the dispatcher, so a request can be
 * taken while a turn runs. The first message decides whether there is a dispatcher at all. The
 * start of the session is one shared promise, begun by an accepted "initialize" or by the first
 * turn. When the input ends, open work is finished before the exit status is worked out.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { InitializeOptions } from '@tarn-code/core/config/lifecycle';
import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { registerCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { settleChatRecording } from '@tarn-code/core/sessions/recording/settleChatRecording';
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
import { describeError, extractErrorCode, toExitStatus } from '../errorExits.ts';
import { signIn, startHeadlessSession } from '../sessionStart.ts';
import { ControlContext } from './controlContext.ts';
import { ControlDispatcher } from './controlDispatcher.ts';
import { ControlService } from './controlService.ts';
import { type InputMessage, isControlRequest, StreamJsonInputReader } from './inputReader.ts';
import { TurnQueue } from './turnQueue.ts';

/** Lets a program drive the session over standard input and output. Gives the exit status. */
export async function runNonInteractiveStreamJson(
  config: Config,
  promptText: string,
  settings: LoadedSettings,
): Promise<number> {
  keepStdoutForProtocol();
  const content = promptText.trim();
  // A blank prompt counts as none, so the first line of the input then decides about the control
  // protocol.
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
    // The await matters: without it the finally block would settle the recording and dispose while
    // the session still runs.
    return await session.run();
  } finally {
    await settleChatRecording(config, { finalize: true });
    session.dispose();
  }
}

/** One conversation with a program: its prompts one after the other, its requests at any time. */
export class Session {
  private readonly config: Config;
  private readonly settings: LoadedSettings;
  private readonly sessionId: string;
  private readonly initialPrompt: CLIUserMessage | undefined;
  private readonly inputReader = new StreamJsonInputReader();
  private readonly outputAdapter: StreamJsonOutputAdapter;
  private readonly conversation: Conversation;
  private readonly turns: TurnQueue;
  private readonly sessionAbortController = new AbortController();
  /**
   * Undoes what was registered on config, process and stdout; dispose runs each entry once.
   */
  private readonly releases: Array<() => void> = [];

  // There when the first message was a control request
  private dispatcher: ControlDispatcher | undefined;
  private controlService: ControlService | undefined;

  /**
   * Set once and kept, also after a failure, so the session is started at most one time.
   */
  private initializationPromise: Promise<void> | undefined;
  private initializationError: unknown;

  constructor(config: Config, initialPrompt: CLIUserMessage | undefined, settings: LoadedSettings) {
    this.config = config;
    this.settings = settings;
    this.sessionId = config.getSessionId();
    this.conversation = new Conversation({ config, audience: 'program' });
    this.initialPrompt = initialPrompt;
    this.outputAdapter = new StreamJsonOutputAdapter(config, {
      includePartialMessages: config.getIncludePartialMessages(),
    });
    this.turns = new TurnQueue({
      config,
      settings,
      conversation: this.conversation,
      adapter: this.outputAdapter,
      // Functions instead of values, because the control service doesn't exist yet here and
      // appears with the first accepted "initialize".
      ensureInitialized: () => this.ensureInitialized(),
      getControlService: () => this.controlService,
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
    // Stays false while control requests other than "initialize" are refused, so a later
    // "initialize" or user message can still decide.
    let isDecided = false;
    const handle = (message: InputMessage) => {
      if (isDecided) this.handleMessage(message);
      else isDecided = this.handleFirstMessage(message);
    };
    try {
      // A prompt from the command line is the first message. Being of type "user", it turns the
      // control protocol off: an "initialize" that follows on the input is refused.
      if (this.initialPrompt) handle({ ...this.initialPrompt });
      for await (const message of this.inputReader.read()) handle(message);
    } catch (error) {
      log.error('The input ends here:', error);
      // Wrapped in an object, so that even a thrown undefined would count as a failure.
      failure = { error };
    }
    this.dispatcher?.markInputClosed();
    this.endWithReader();
    if (failure) {
      // Behind the results of what was asked before.
      await this.turns.drainAll();
      await this.turns.emitErrorResult(failure.error);
    }
    await this.waitForAllPendingWork();
    await this.outputAdapter.waitForOutput();
    // A failed start outranks bad input. With a good start the status is 1 after an input line
    // that could not be read and 0 otherwise; a turn that failed doesn't change it.
    if (this.initializationError === undefined) return failure ? 1 : 0;
    return toExitStatus(extractErrorCode(this.initializationError));
  }

  dispose(): void {
    this.turns.close();
    this.dispatcher?.shutdown();
    for (const release of this.releases.splice(0)) release();
  }

  /** A program that neither asks nor reads any more has died. Its work must not go on unseen. */
  private endWithReader(): void {
    const end = () => this.abort();
    // The stream may have closed while input was still being read, and its "close" event doesn't
    // come again, so the state is checked before listening.
    if (isStdoutClosed()) end();
    process.stdout.once('close', end);
    this.releases.push(() => process.stdout.off('close', end));
  }

  private abort(): void {
    // Interrupting ends just the turn that runs. Without closing the queue, its loop would go on
    // to the next message.
    this.turns.close();
    this.turns.interrupt();
    this.sessionAbortController.abort();
  }

  // Messages

  /**
   * Decides for good whether the program speaks the control protocol. False when the message doesn't
   * tell: who has not begun with "initialize" may not answer questions about tool calls either.
   */
  private handleFirstMessage(message: InputMessage): boolean {
    if (message.type === 'control_request') {
      if (!isInitialize(message)) {
        this.refuseControlRequest(message);
        return false;
      }
      // The dispatcher must exist before the request is handed to it in the next step.
      this.ensureControlSystem();
      this.initializeSdkMode(message);
      return true;
    }
    // Nobody is there who could be asked: calls that need it are refused at once.
    this.config.shouldAvoidPermissionPrompts = true;
    // A first message of another type, such as "control_response", is dropped, yet it settles the
    // matter as well.
    if (message.type === 'user') this.turns.enqueueUserMessage(message);
    return true;
  }

  private refuseControlRequest({ request_id: requestId }: InputMessage): void {
    const reason =
      'The control protocol is off: its first message must be the request "initialize".';
    this.outputAdapter.emitControlError(String(requestId ?? ''), reason);
  }

  private handleMessage(message: InputMessage): void {
    const { dispatcher } = this;
    switch (message.type) {
      case 'user':
        this.turns.enqueueUserMessage(message);
        break;
      case 'control_request':
        // A repeated "initialize" is dispatched and answered again but doesn't start the session
        // again, as the first promise is kept. Other requests are not awaited, so reading goes on
        // while they are worked on.
        if (!dispatcher) this.refuseControlRequest(message);
        else if (isInitialize(message)) this.initializeSdkMode(message);
        else void dispatcher.dispatch(message);
        break;
      case 'control_response':
        dispatcher?.handleControlResponse(message);
        break;
      case 'control_cancel': {
        const { request_id: requestId } = message;
        // A missing id is passed on as undefined; String would turn it into the text "undefined".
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
      // Asked anew at each call, since every turn has its own abort controller.
      getActiveTurnAbortSignal: () => this.turns.getAbortSignal(),
      settings: this.settings,
      permissionMode: this.config.getApprovalMode(),
      onInterrupt: () => this.turns.interrupt(),
      onContinueLastTurn: () => this.turns.continueLastTurn(),
    });
    this.dispatcher = new ControlDispatcher(context);
    this.controlService = new ControlService(this.dispatcher);
  }

  // The start of the session

  /** The request can bring tool servers, so it is answered before the session starts. */
  private initializeSdkMode(message: InputMessage): void {
    const answered = this.dispatcher?.dispatch(message);
    // Nobody awaits this promise, so its rejection is swallowed here. A failure while starting has
    // been stored and written to stderr by then, and turns that wait on the same promise still see
    // it.
    this.ensureInitialized(answered).catch(() => {});
  }

  /** Who calls while the session starts waits for the same outcome. */
  private ensureInitialized(after?: Promise<void>): Promise<void> {
    // Only the first caller's "after" has an effect. A user message right behind "initialize"
    // therefore waits for the answer to that request too, although its turn passes nothing.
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
      // Thrown on, so that each waiting turn fails and reports an error result of its own.
      throw error;
    }
  }

  private async ensureConfigInitialized(): Promise<void> {
    const { config } = this;
    // Undefined without the control protocol; the session then starts without a way to send
    // messages to tool servers of the program.
    const sendSdkMcpMessage = this.controlService?.createSendSdkMcpMessage();
    const options: InitializeOptions = sendSdkMcpMessage ? { sendSdkMcpMessage } : {};
    await signIn(config);
    await startHeadlessSession(config, this.conversation, options);
    tidyUpBesides(config, this.settings);
    // Before the services of the session end: the running turn still needs them for its result.
    this.releases.push(
      registerCleanup(() => {
        // Aborting comes first, otherwise draining would work through the whole queue before the
        // process can end.
        this.abort();
        return this.turns.drainAll();
      }),
    );
    profileCheckpoint('session_ready');
    finalizeStartupProfile(this.sessionId);
    // Turns that begin by themselves are let in last, when the session has started.
    this.releases.push(this.turns.followNews());
  }

  // The end

  private async waitForAllPendingWork(): Promise<void> {
    // The order counts. Requests may wait for the start, and a request can still queue a turn, so
    // the turns are drained after both. A continuation that is left over then can't run any more
    // and gets its error result.
    await this.initializationPromise?.catch(error =>
      log.error('Initialization error during shutdown', error),
    );
    await this.dispatcher?.waitForPendingIncomingRequests();
    await this.turns.drainAll();
    await this.turns.abandonContinuation();
  }
}

function isInitialize(message: InputMessage): boolean {
  // The envelope is checked too: an "initialize" without a string as request_id is not taken for
  // one.
  return isControlRequest(message) && message.request.subtype === 'initialize';
}

const log = createDebugLogger('STREAM_JSON');
