import { randomUUID } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import type {
  FunctionHookCallback,
  FunctionHookConfig,
  HookConfig,
  HookEventName,
} from './hookTypes.ts';

export interface SessionHookEntry {
  hookId: string;
  eventName: HookEventName;
  matcher: string;
  config: HookConfig;
  sequential?: boolean;
  /** The folder of the skill that brought the hook. */
  skillRoot?: string;
  /** Runs only in a folder that the user trusts. */
  trustGated?: true;
  /** The id of the agent that brought the hook: it runs for no other one. */
  agentScope?: string;
}

export interface FunctionHookOptions
  extends Pick<
    FunctionHookConfig,
    'id' | 'name' | 'description' | 'timeout' | 'statusMessage' | 'onHookSuccess'
  > {
  skillRoot?: string;
}

export type SessionHookOptions = Pick<
  SessionHookEntry,
  'sequential' | 'skillRoot' | 'trustGated' | 'agentScope'
>;

/** Hooks that live as long as a session: those of the program's own features, and of skills. */
export class SessionHooksManager {
  private readonly sessions = new Map<string, Map<HookEventName, SessionHookEntry[]>>();

  addFunctionHook(
    sessionId: string,
    eventName: HookEventName,
    matcher: string,
    callback: FunctionHookCallback,
    errorMessage: string,
    { id: hookId = createHookId(), skillRoot, ...fields }: FunctionHookOptions = {},
  ): string {
    const config: FunctionHookConfig = {
      type: 'function',
      id: hookId,
      ...fields,
      callback,
      errorMessage,
    };
    const place = { hookId, eventName, matcher, config };
    this.add(sessionId, { ...place, ...(skillRoot !== undefined && { skillRoot }) });
    log.debug(`Added function hook ${hookId} for session ${sessionId} on event ${eventName}`);
    return hookId;
  }

  addSessionHook(
    sessionId: string,
    eventName: HookEventName,
    matcher: string,
    config: Exclude<HookConfig, FunctionHookConfig>,
    options: SessionHookOptions = {},
  ): string {
    const hookId = createHookId();
    this.add(sessionId, { hookId, eventName, matcher, config, ...options });
    log.debug(`Added session hook ${hookId} for session ${sessionId} on event ${eventName}`);
    return hookId;
  }

  getHooksForEvent(sessionId: string, eventName: HookEventName): readonly SessionHookEntry[] {
    return this.sessions.get(sessionId)?.get(eventName) ?? [];
  }

  /** Without a session id: whether any session has one. */
  hasHooksForEvent(eventName: HookEventName, sessionId?: string): boolean {
    const ids = sessionId === undefined ? [...this.sessions.keys()] : [sessionId];
    return ids.some(id => this.getHooksForEvent(id, eventName).length > 0);
  }

  removeFunctionHook(sessionId: string, eventName: HookEventName, hookId: string): boolean {
    const hooks = this.sessions.get(sessionId)?.get(eventName);
    const index = hooks?.findIndex(hook => hook.hookId === hookId) ?? -1;
    if (!hooks || index < 0) return false;
    // A firing that is under way keeps the list it has.
    this.sessions.get(sessionId)?.set(eventName, hooks.toSpliced(index, 1));
    log.debug(`Removed hook ${hookId} from session ${sessionId} on event ${eventName}`);
    return true;
  }

  removeHook(sessionId: string, hookId: string): boolean {
    const events = [...(this.sessions.get(sessionId)?.keys() ?? [])];
    return events.some(eventName => this.removeFunctionHook(sessionId, eventName, hookId));
  }

  /** The session goes on in another project. Agents keep theirs, since they stay. */
  forgetProjectHooks(sessionId: string): void {
    const events = this.sessions.get(sessionId);
    for (const [eventName, hooks] of events ?? []) {
      const isLeft = ({ trustGated, agentScope }: SessionHookEntry) => !trustGated || agentScope;
      events?.set(eventName, hooks.filter(isLeft));
    }
  }

  private add(sessionId: string, entry: SessionHookEntry): void {
    const events = this.sessions.get(sessionId) ?? new Map<HookEventName, SessionHookEntry[]>();
    events.set(entry.eventName, [...(events.get(entry.eventName) ?? []), entry]);
    this.sessions.set(sessionId, events);
  }
}

function createHookId(): string {
  return `session_hook_${randomUUID()}`;
}

const log = createDebugLogger('HOOKS');
