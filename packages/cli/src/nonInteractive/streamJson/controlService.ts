/*
 * Passes calls on to the permission and tool server controllers of one dispatcher, and keeps no
 * state of its own.
 */
import type { SendSdkMcpMessage } from '@tarn-code/core/config/lifecycle';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import type { ApprovalService } from '../runNonInteractive.ts';
import type { ControlDispatcher } from './controlDispatcher.ts';

/** What the rest of a session needs of the program that drives it. */
export class ControlService implements ApprovalService {
  private readonly dispatcher: ControlDispatcher;

  constructor(dispatcher: ControlDispatcher) {
    this.dispatcher = dispatcher;
  }

  /**
   * To be fetched anew for each turn, as the callback keeps the abort signal of the turn active at
   * this call.
   */
  getToolCallUpdateCallback(): (calls: readonly ToolCall[]) => void {
    return this.dispatcher.permissionController.getToolCallUpdateCallback();
  }

  createSendSdkMcpMessage(): SendSdkMcpMessage {
    return this.dispatcher.sdkMcpController.createSendSdkMcpMessage();
  }
}
