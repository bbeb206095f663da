/*
 * Carries control requests in both directions between the session and the program that drives it.
 * A request from the program goes through dispatch to the controller for its subtype, which
 * registers it back here for a timer and an abort signal; its result or error is sent under the
 * same id. A request to the program goes out through sendRequest and waits in a second map until
 * handleControlResponse, a timeout, an abort or a closing settles it. Once input is closed or
 * shutdown has run, sendRequest refuses new requests.
 */
import { randomUUID } from 'node:crypto';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ControlContext } from './controlContext.ts';
import type {
  BaseController,
  ControlRequests,
  IncomingRequest,
  OutgoingRequestOptions,
} from './controllers/baseController.ts';
import { PermissionController } from './controllers/permissionController.ts';
import { SdkMcpController } from './controllers/sdkMcpController.ts';
import { SystemController } from './controllers/systemController.ts';
import { isControlRequest } from './inputReader.ts';

/**
 * One request that is being handled. Aborting it makes its handling fail, but the entry stays
 * until release or shutdown takes it out.
 */
interface PendingIncomingRequest {
  abortController: AbortController;
  timer: NodeJS.Timeout;
}

interface PendingOutgoingRequest {
  resolve: (response: Record<string, unknown>) => void;
  reject: (error: Error) => void;
}

/** Routes the requests of the driving program to their handlers, and its answers to who has asked. */
export class ControlDispatcher implements ControlRequests {
  readonly systemController: SystemController;
  readonly permissionController: PermissionController;
  readonly sdkMcpController: SdkMcpController;

  private readonly context: ControlContext;
  private readonly pendingIncomingRequests = new Map<string, PendingIncomingRequest>();
  private readonly pendingOutgoingRequests = new Map<string, PendingOutgoingRequest>();
  /**
   * Kept as one function value, since removeEventListener only takes out the very function that
   * was added.
   */
  private readonly onSessionEnd = () => this.shutdown();
  private isShutDown = false;

  constructor(context: ControlContext) {
    this.context = context;
    this.systemController = new SystemController(context, this, 'SystemController');
    this.permissionController = new PermissionController(context, this, 'PermissionController');
    this.sdkMcpController = new SdkMcpController(context, this, 'SdkMcpController');
    context.abortSignal.addEventListener('abort', this.onSessionEnd, { once: true });
  }

  /** Answers a request exactly once, and never fails. */
  async dispatch(message: Record<string, unknown>): Promise<void> {
    // Read ahead of the check, so that a malformed request can still be answered under the id it
    // gave.
    const requestId = String(message['request_id'] ?? '');
    try {
      if (!isControlRequest(message)) throw new Error('Malformed control request');
      const { request } = message;
      const controller = this.getControllerForRequest(request.subtype);
      this.sendSuccessResponse(requestId, await controller.handleRequest(request, requestId));
    } catch (error) {
      // Compared by identity: the abort reason set in shutdown comes back unchanged as the
      // rejection of handleRequest.
      if (error === SHUTDOWN) return;
      this.sendErrorResponse(requestId, error instanceof Error ? error.message : String(error));
    }
  }

  getControllerForRequest(subtype: string): BaseController {
    // SystemController switches on its subtypes again, so a new one needs a case in both places.
    // In dispatch, the throw for an unknown one becomes an error response.
    switch (subtype) {
      case 'initialize':
      case 'interrupt':
      case 'continue_last_turn':
      case 'set_model':
      case 'set_effort':
      case 'supported_commands':
      case 'get_context_usage':
      case 'get_available_models':
      case 'get_usage_info':
        return this.systemController;
      case 'can_use_tool':
      case 'set_permission_mode':
        return this.permissionController;
      case 'mcp_server_status':
        return this.sdkMcpController;
      default:
        throw new Error(`Unknown control request subtype: ${subtype}`);
    }
  }

  handleControlResponse({ response }: Record<string, unknown>): void {
    const requestId = isRecord(response) ? response['request_id'] : undefined;
    const pending =
      typeof requestId === 'string' ? this.pendingOutgoingRequests.get(requestId) : undefined;
    // A late answer ends here, for example one that comes after a timeout has removed its entry.
    if (!isRecord(response) || !pending) {
      log.debug('A response to no pending request is ignored:', requestId);
      return;
    }
    if (response['subtype'] === 'success') pending.resolve(response);
    else pending.reject(new Error(readError(response['error'])));
  }

  /** Without an id, all requests of the program are cancelled. */
  handleCancel(requestId?: string): void {
    // An unknown or finished id does nothing. The entry of a running request is left for release
    // to delete once its handling has failed.
    if (requestId !== undefined) {
      this.pendingIncomingRequests.get(requestId)?.abortController.abort(REQUEST_CANCELLED);
      return;
    }
    for (const { abortController } of this.pendingIncomingRequests.values()) {
      abortController.abort(ALL_CANCELLED);
    }
  }

  /**
   * Only outgoing requests fail, since no answer to them can be read any more. Incoming ones go on
   * and can still be answered.
   */
  markInputClosed(): void {
    if (this.context.inputClosed) return;
    this.context.inputClosed = true;
    this.failOutgoing('Input closed');
  }

  shutdown(): void {
    if (this.isShutDown) return;
    // Set ahead of the aborts and cleanups, so that a repeated call does nothing.
    this.isShutDown = true;
    this.context.abortSignal.removeEventListener('abort', this.onSessionEnd);
    for (const { abortController, timer } of this.pendingIncomingRequests.values()) {
      clearTimeout(timer);
      abortController.abort(SHUTDOWN);
    }
    this.pendingIncomingRequests.clear();
    this.failOutgoing('Dispatcher shutdown');
    this.systemController.cleanup();
    this.permissionController.cleanup();
    this.sdkMcpController.cleanup();
  }

  /**
   * Polls until the map is empty, or gives up with a warning. The default of 30 seconds is shorter
   * than the 60 an incoming request may take, so a request can outlast the wait.
   */
  async waitForPendingIncomingRequests(pollMs = 50, timeoutMs = 30_000): Promise<void> {
    const deadline = Date.now() + timeoutMs;
    while (this.pendingIncomingRequests.size > 0) {
      if (Date.now() > deadline) {
        log.warn(`${this.pendingIncomingRequests.size} control requests are still pending.`);
        return;
      }
      await new Promise(resolve => setTimeout(resolve, pollMs));
    }
  }

  getPendingIncomingRequestCount(): number {
    return this.pendingIncomingRequests.size;
  }

  sendSuccessResponse(requestId: string, payload: object): void {
    this.context.streamJson.emitControlSuccess(requestId, payload);
  }

  sendErrorResponse(requestId: string, message: string): void {
    this.context.streamJson.emitControlError(requestId, message);
  }

  // For the controllers

  registerIncomingRequest(requestId: string): IncomingRequest {
    const abortController = new AbortController();
    // An overdue request fails in the same way as a cancelled one, through the signal that
    // handleRequest races against its handler.
    const timer = setTimeout(() => abortController.abort(TIMED_OUT), INCOMING_TIMEOUT_MS);
    const pending = { abortController, timer };
    this.pendingIncomingRequests.set(requestId, pending);
    return {
      signal: abortController.signal,
      release: () => {
        clearTimeout(timer);
        // The program may have used the id again.
        if (this.pendingIncomingRequests.get(requestId) === pending) {
          this.pendingIncomingRequests.delete(requestId);
        }
      },
    };
  }

  async sendRequest({
    timeoutMs,
    signal,
    write,
  }: OutgoingRequestOptions): Promise<Record<string, unknown>> {
    if (this.isShutDown) throw new Error('Dispatcher shutdown');
    if (this.context.inputClosed) throw new Error('Input closed');
    // An aborted signal fires no further event, so the listener below would never hear of it.
    if (signal?.aborted) throw new Error('Request aborted');
    const requestId = randomUUID();
    let timer: NodeJS.Timeout | undefined;
    let giveUp = () => {};
    try {
      return await new Promise((resolve, reject) => {
        // The entry must exist before write runs, or a prompt answer would find no one waiting.
        this.pendingOutgoingRequests.set(requestId, { resolve, reject });
        timer = setTimeout(() => reject(TIMED_OUT), timeoutMs);
        giveUp = () => reject(new Error('Request aborted'));
        signal?.addEventListener('abort', giveUp, { once: true });
        // A throw from write rejects the promise too, so the finally block still removes the
        // entry, the timer and the listener.
        write(requestId);
      });
    } finally {
      this.pendingOutgoingRequests.delete(requestId);
      clearTimeout(timer);
      signal?.removeEventListener('abort', giveUp);
    }
  }

  private failOutgoing(reason: string): void {
    for (const { reject } of this.pendingOutgoingRequests.values()) reject(new Error(reason));
    this.pendingOutgoingRequests.clear();
  }
}

/**
 * An error may be plain text or a record with a message: { message: 'denied' } gives 'denied',
 * while the number 5 gives 'Unknown error'.
 */
function readError(error: unknown): string {
  if (typeof error === 'string') return error;
  const message = isRecord(error) ? error['message'] : undefined;
  return typeof message === 'string' ? message : 'Unknown error';
}

const INCOMING_TIMEOUT_MS = 60_000;
const REQUEST_CANCELLED = new Error('Request cancelled');
const ALL_CANCELLED = new Error('All requests cancelled');
const TIMED_OUT = new Error('Request timed out');
/** The one end of a request that is not answered. */
const SHUTDOWN = new Error('Dispatcher shutdown');

const log = createDebugLogger('STREAM_JSON');
