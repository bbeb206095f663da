/** Whether the user can talk with the agent, and the tools that the agent has for it. */
import type { LiveHandlers } from '@tarn-code/acp-bridge/client/agentServices';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { conversationRuntime } from '../conversations/conversationRuntime.ts';
import type { LiveHostCoordinator } from './host/liveHostCoordinator.ts';

export class LiveSwitch {
  isEnabled = false;
  private isSealed = false;
  /** Where the agent of a call finds its tools. */
  private bound: LiveHandlers | undefined;
  private changes: Promise<void> = Promise.resolve();
  private readonly daemon: ServeDaemon;
  private readonly host: LiveHostCoordinator;
  private readonly handlers: LiveHandlers;

  constructor(daemon: ServeDaemon, host: LiveHostCoordinator, handlers: LiveHandlers) {
    this.daemon = daemon;
    this.host = host;
    this.handlers = handlers;
  }

  /** As the settings say when the daemon starts. What is missing then is tried again with each call. */
  start(isEnabled: boolean): void {
    this.isEnabled = isEnabled;
    if (isEnabled) this.bindLiveRuntimeHandlers().catch(() => {});
  }

  /** One change after the other. One that fails leaves everything as it was. */
  setLiveVoiceEnabled(isEnabled: boolean): Promise<void> {
    const change = this.changes.then(async () => {
      if (this.isEnabled === isEnabled) return;
      if (isEnabled) {
        await this.bindLiveRuntimeHandlers();
        this.isEnabled = true;
        return;
      }
      this.isEnabled = false;
      try {
        await this.host.deactivate();
      } catch (error) {
        this.isEnabled = true;
        throw error;
      }
      this.unbind();
    });
    this.changes = change.catch(() => {});
    return change;
  }

  /** Fails when another daemon of the user serves the conversations. */
  async bindLiveRuntimeHandlers(): Promise<void> {
    if (this.bound) return;
    this.host.setVuzovudReadiness({ state: 'checking', message: CHECKING });
    try {
      const conversations = conversationRuntime(this.daemon);
      await conversations.ensure();
      if (this.isSealed) throw new Error('Live Voice is shutting down.');
      this.bound = Object.assign(conversations.live, this.handlers);
      this.host.setVuzovudReadiness({ state: 'ready', message: '' });
    } catch (error) {
      this.host.setVuzovudReadiness({ state: 'unavailable', message: getErrorMessage(error) });
      throw error;
    }
  }

  seal(): void {
    this.isSealed = true;
    this.unbind();
  }

  /** Or the agent would speak into a call that is over. */
  private unbind(): void {
    for (const name of Object.keys(this.handlers) as Array<keyof LiveHandlers>) {
      delete this.bound?.[name];
    }
    this.bound = undefined;
    this.host.setVuzovudReadiness({ state: 'unavailable', message: UNAVAILABLE });
  }
}

const CHECKING = 'Checking the dedicated Live Vuzovud channel.';
const UNAVAILABLE = 'The Live Vuzovud channel is unavailable.';
