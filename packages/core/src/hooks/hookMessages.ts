import { createDebugLogger } from '../log/debugLogger.ts';
import { truncateCodePoints } from '../utils/text/formatters.ts';
import { sanitizeLine, sanitizeTerminalText } from '../utils/text/sanitizeText.ts';
import {
  getHookId,
  type HookConfig,
  type HookExecutionResult,
  type HookMessage,
  type HookOutput,
} from './hookTypes.ts';
import { isCancelled } from './runners/hookRunner.ts';

export type HookMessageListener = (message: HookMessage) => void;

/** Brings what hooks say to the front ends. */
export class HookMessages {
  private readonly listeners = new Set<HookMessageListener>();
  /** Hooks already run while a session starts, when no front end can listen yet. */
  private early: HookMessage[] = [];
  /** The hooks at work that say what they do. Several may be, and front ends have one line for them. */
  private readonly busy: HookConfig[] = [];

  subscribe(listener: HookMessageListener): () => void {
    this.listeners.add(listener);
    for (const message of this.early.splice(0)) deliver(message, listener);
    return () => this.listeners.delete(listener);
  }

  readonly send = (message: HookMessage): void => {
    const { text, hookName } = message;
    const clean: HookMessage = {
      ...message,
      text: sanitizeTerminalText(text).trimEnd(),
      ...(hookName !== undefined && { hookName: toShortName(hookName) }),
    };
    for (const listener of this.listeners) deliver(clean, listener);
    const isForLater = this.listeners.size === 0 && clean.type !== 'status';
    if (isForLater && this.early.length < MAX_EARLY_MESSAGES) this.early.push(clean);
  };

  reportStart(hook: HookConfig, event: HookMessage['event']): void {
    if (!hook.statusMessage) return;
    this.busy.push(hook);
    this.sendOf(hook, event, 'status', hook.statusMessage);
  }

  reportEnd(hook: HookConfig, result: HookExecutionResult): void {
    const { error, output, eventName } = result;
    if (hook.statusMessage) {
      this.busy.splice(this.busy.indexOf(hook), 1);
      this.sendOf(hook, eventName, 'status', this.busy.at(-1)?.statusMessage ?? '');
    }
    if (output?.systemMessage && !output.suppressOutput) {
      this.sendOf(hook, eventName, 'system', output.systemMessage);
    }
    // Else the agent would go on after its answer, and the user would not know why.
    if (eventName === 'Stop' && hook.type !== 'function' && output && isRefusal(output)) {
      const reason = output.stopReason || output.reason;
      if (reason) this.sendOf(hook, eventName, 'info', `Stop hook feedback: ${reason}`);
    }
    // A user who cancelled knows it.
    if (!error || isCancelled(result)) return;
    const name = toShortName(getHookId(hook));
    const text = `The hook "${name}" has judged nothing, and the work goes on without it: ${error.message}`;
    this.sendOf(hook, eventName, 'error', text);
  }

  private sendOf(
    hook: HookConfig,
    event: HookMessage['event'],
    type: HookMessage['type'],
    text: string,
  ): void {
    this.send({ type, text, hookName: getHookId(hook), event });
  }
}

function isRefusal({ decision, continue: mayGoOn }: HookOutput): boolean {
  return (decision === 'block' || decision === 'deny') && mayGoOn !== false;
}

/** What goes wrong on a screen must not keep a hook from judging. */
function deliver(message: HookMessage, listener: HookMessageListener): void {
  try {
    listener(message);
  } catch (error) {
    log.warn('A message of a hook could not be shown:', error);
  }
}

/** A hook without a name goes by its command, which may be a whole script. */
function toShortName(name: string): string {
  return truncateCodePoints(sanitizeLine(name), MAX_NAME_LENGTH);
}

const MAX_NAME_LENGTH = 80;
const MAX_EARLY_MESSAGES = 100;
const log = createDebugLogger('HOOKS');
