import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import {
  type ChannelBridge,
  SessionGoneError,
  SessionHeldError,
  type SessionOptions,
} from '../bridge/channelBridge.ts';
import type { ChannelConfig } from '../config/channelConfig.ts';
import type { Route, RoutesFile } from './routesFile.ts';
import { isSameConversation, makeDistinctRoutingKey, makeRoutingKey } from './routingKeys.ts';
import type { SessionTarget } from './sessionTarget.ts';

export interface SessionRouterOptions {
  bridge: ChannelBridge;
  getConfig: (channelName: string) => RoutedChannel;
  /** Without one, nothing is remembered. */
  file?: RoutesFile;
  /** Whether its conversations go on after an orderly end, too. */
  isLasting?: (channelName: string) => boolean;
  /** Whether its session has files of its own. */
  isIsolated?: (target: SessionTarget) => boolean;
  /** Of a session that another program has open. Nothing when there is no talk to go on with. */
  copySession?: (
    sessionId: string,
    cwd: string,
    channelName: string,
  ) => Promise<string | undefined>;
}

type RoutedChannel = Pick<ChannelConfig, 'sessionScope' | 'cwd' | 'approvalMode'>;

export interface ResolvedSession {
  sessionId: string;
  /** The earlier talk of the chat is lost. */
  isFresh: boolean;
}

/** Finds the session of a conversation, and makes or loads it once, however many messages ask for it. */
export class SessionRouter {
  private bridge: ChannelBridge;
  private isDisposed = false;
  private readonly options: SessionRouterOptions;
  /** The one used last stands last. */
  private readonly routes: Map<string, Route>;
  private readonly targets = new Map<string, SessionTarget>();
  /** Open at the agent. */
  private readonly live = new Map<string, number>();
  private readonly operations = new Map<string, RouteOperation>();
  /** Sessions that are just being closed, since they were quiet. */
  private readonly closing = new Map<string, Promise<boolean>>();
  /** Sessions that have died while one of these was being made. */
  private readonly loadWindows = new Set<Set<string>>();

  constructor(options: SessionRouterOptions) {
    this.options = options;
    this.bridge = options.bridge;
    this.routes = options.file?.read() ?? new Map();
    for (const { sessionId, target } of this.routes.values()) this.targets.set(sessionId, target);
    options.bridge.on('sessionDied', this.onSessionDied);
  }

  /** The session in which the message of a chat is answered. */
  async resolveSession(target: SessionTarget): Promise<ResolvedSession> {
    const key = this.findKey(target);
    const running = this.operations.get(key);
    if (running && !running.isRestoring) return running.promise;
    if (running) {
      // What can't be restored, the message begins anew.
      await running.promise.catch(() => {});
      return this.resolveSession(target);
    }
    const route = this.routes.get(key);
    const closing = route && this.closing.get(route.sessionId);
    if (closing) {
      await closing;
      return this.resolveSession(target);
    }
    if (route && this.live.has(route.sessionId)) {
      this.live.set(route.sessionId, Date.now());
      this.routes.delete(key);
      this.routes.set(key, route);
      return { sessionId: route.sessionId, isFresh: false };
    }
    return this.start(key, target, route);
  }

  /** The record itself: whoever compares two of them learns whether the route has changed. */
  getTarget(sessionId: string): SessionTarget | undefined {
    return this.targets.get(sessionId);
  }

  getSession(target: SessionTarget): string | undefined {
    return this.routes.get(this.findKey(target))?.sessionId;
  }

  /** The next message of the conversation begins anew. Gives the session that it had. */
  removeSession(target: SessionTarget): string | undefined {
    const key = this.findKey(target);
    this.operations.delete(key);
    const sessionId = this.routes.get(key)?.sessionId;
    if (sessionId !== undefined) this.forget(key, sessionId);
    return sessionId;
  }

  /** Closes a session in which nothing goes on. Its next message loads it again. */
  async rest(target: SessionTarget): Promise<void> {
    const sessionId = this.getSession(target);
    if (sessionId !== undefined && this.live.has(sessionId)) await this.closeQuietly(sessionId);
  }

  /** Later sessions go there. Those of the old one are loaded when they are needed. */
  setBridge(bridge: ChannelBridge): void {
    if (bridge === this.bridge) return;
    this.bridge.off('sessionDied', this.onSessionDied);
    this.bridge = bridge;
    bridge.on('sessionDied', this.onSessionDied);
    this.live.clear();
    this.operations.clear();
  }

  /**
   * Loads what was used last before the rest. A message meanwhile doesn't wait for the others. What is gone stays
   * as it is: its next message begins anew, and its chat learns of that.
   */
  async restoreSessions(): Promise<void> {
    const { bridge } = this;
    const waiting = [...this.routes.values()].reverse().slice(0, MAX_RESTORED);
    const work = async () => {
      const isWanted = () => bridge === this.bridge && !this.isDisposed;
      for (let route = waiting.shift(); route && isWanted(); route = waiting.shift()) {
        await this.restore(route).catch(error => {
          if (this.isDisposed) return;
          log(`Session ${route?.sessionId} could not be loaded: ${getErrorMessage(error)}`);
        });
      }
    };
    await Promise.all(Array.from({ length: RESTORED_AT_ONCE }, work));
  }

  /** Each open session costs the agent memory. The route stays, and loading one again takes a moment. */
  async closeQuietSessions(idleMs: number): Promise<void> {
    for (const [sessionId, usedAt] of [...this.live]) {
      if (Date.now() - usedAt >= idleMs) await this.closeQuietly(sessionId);
    }
  }

  /**
   * After an orderly end the chats begin anew, unless their sessions live on elsewhere. Named tasks and some
   * channels go on.
   */
  dispose({ keepsRoutes = false } = {}): void {
    this.isDisposed = true;
    this.bridge.off('sessionDied', this.onSessionDied);
    this.operations.clear();
    if (keepsRoutes) return;
    const { file, isLasting } = this.options;
    const lasting = [...this.routes].filter(
      ([, { target }]) => target.taskName !== undefined || isLasting?.(target.channelName),
    );
    if (lasting.length > 0) file?.write(new Map(lasting));
    else file?.remove();
  }

  private async closeQuietly(sessionId: string): Promise<void> {
    const close = this.bridge.closeIfIdle?.(sessionId).catch(() => false) ?? Promise.resolve(false);
    this.closing.set(sessionId, close);
    if (await close) this.live.delete(sessionId);
    this.closing.delete(sessionId);
  }

  private async restore(route: Route): Promise<void> {
    // Others open such a session, too, and there is room for few. Its next message loads it.
    if ((await this.bridge.isLive?.(route.sessionId)) === false) return;
    const key = this.findKey(route.target);
    const isWanted =
      this.routes.get(key) === route && !this.live.has(route.sessionId) && this.isInPlace(route);
    if (isWanted && !this.operations.has(key)) await this.start(key, route.target, route, true);
  }

  private start(
    key: string,
    target: SessionTarget,
    route: Route | undefined,
    isRestoring = false,
  ): Promise<ResolvedSession> {
    const operation: RouteOperation = {
      target,
      isRestoring,
      promise: Promise.resolve().then(() => this.open(key, target, route, operation)),
    };
    this.operations.set(key, operation);
    const end = () => {
      if (this.operations.get(key) === operation) this.operations.delete(key);
    };
    operation.promise.then(end, end);
    return operation.promise;
  }

  private async open(
    key: string,
    target: SessionTarget,
    route: Route | undefined,
    operation: RouteOperation,
  ): Promise<ResolvedSession> {
    const { bridge } = this;
    const { cwd, approvalMode } = this.options.getConfig(target.channelName);
    const options: SessionOptions = {
      sourceId: target.channelName,
      ...(approvalMode && { approvalMode }),
      ...(this.options.isIsolated?.(target) && { worktree: true }),
    };
    const died = new Set<string>();
    this.loadWindows.add(died);
    try {
      const known = route && this.isInPlace(route) ? route : undefined;
      const loaded = known && (await this.load(known, options, operation));
      const sessionId =
        loaded ?? (await createLiveSession(bridge, { cwd, options, died, operation, key }));
      if (this.operations.get(key) !== operation || bridge !== this.bridge) {
        bridge.discardSession(sessionId, operation).catch(() => {});
        throw new Error('The conversation was begun anew meanwhile.');
      }
      if (route && route.sessionId !== sessionId) this.forget(key, route.sessionId);
      const isKept = route !== undefined && loaded === route.sessionId;
      const kept = isKept ? route : { sessionId, target, cwd: loaded ? known.cwd : cwd };
      this.routes.delete(key);
      this.routes.set(key, kept);
      this.targets.set(sessionId, kept.target);
      this.live.set(sessionId, Date.now());
      if (kept !== route) this.options.file?.write(this.routes);
      return { sessionId, isFresh: route !== undefined && loaded === undefined };
    } finally {
      this.loadWindows.delete(died);
    }
  }

  /** The operator may have given the channel another folder since. The chat must not go on in the old one. */
  private isInPlace({ cwd, target }: Route): boolean {
    const wanted = this.options.getConfig(target.channelName).cwd;
    return cwd === wanted || getRealPath(cwd) === getRealPath(wanted);
  }

  /** Nothing when the talk can't go on. */
  private async load(
    route: Route,
    options: SessionOptions,
    operation: RouteOperation,
  ): Promise<string | undefined> {
    const { bridge } = this;
    const { sessionId, cwd, target } = route;
    try {
      return await bridge.loadSession(sessionId, cwd, options, operation);
    } catch (error) {
      const isHeld = error instanceof SessionHeldError;
      if (operation.isRestoring || !(isHeld || error instanceof SessionGoneError)) throw error;
      const next = isHeld ? (error.successor ?? (await this.copy(route, options))) : undefined;
      if (next !== undefined) return bridge.loadSession(next, cwd, options, operation);
      if (target.taskName === undefined) return undefined;
      // Its member counts on what was said there, and can reset it.
      throw new Error(
        `Could not load task "${target.taskName}". No replacement session was created.`,
      );
    }
  }

  /** That of a session with files of its own would work on those of the project. */
  private async copy(
    { sessionId, cwd, target }: Route,
    { worktree }: SessionOptions,
  ): Promise<string | undefined> {
    return worktree ? undefined : this.options.copySession?.(sessionId, cwd, target.channelName);
  }

  private forget(key: string, sessionId: string): void {
    this.routes.delete(key);
    this.targets.delete(sessionId);
    this.live.delete(sessionId);
    this.options.file?.write(this.routes);
  }

  private findKey(target: SessionTarget): string {
    const { sessionScope } = this.options.getConfig(target.channelName);
    const key = makeRoutingKey(target, sessionScope);
    const distinctKey = makeDistinctRoutingKey(target, sessionScope);
    // Once it has one, it keeps it.
    if (this.routes.has(distinctKey)) return distinctKey;
    const holder = this.operations.get(key)?.target ?? this.routes.get(key)?.target;
    return !holder || isSameConversation(holder, target, sessionScope) ? key : distinctKey;
  }

  /** The next message loads it again. */
  private readonly onSessionDied = ({ sessionId }: { sessionId: string }): void => {
    this.live.delete(sessionId);
    for (const died of this.loadWindows) died.add(sessionId);
  };
}

/** It is also the token by which the bridge knows who has asked for a session. */
interface RouteOperation {
  target: SessionTarget;
  /** Nobody has written yet. */
  isRestoring: boolean;
  promise: Promise<ResolvedSession>;
}

async function createLiveSession(
  bridge: ChannelBridge,
  {
    cwd,
    options,
    died,
    operation,
    key,
  }: {
    cwd: string;
    options: SessionOptions;
    died: ReadonlySet<string>;
    operation: RouteOperation;
    key: string;
  },
): Promise<string> {
  let sessionId = '';
  for (let attempt = 0; attempt < CREATE_ATTEMPTS; attempt++) {
    sessionId = await bridge.newSession(cwd, options, operation);
    if (!sessionId) throw new Error('Invalid session ID from bridge');
    if (!died.has(sessionId)) return sessionId;
  }
  const attempts = `${CREATE_ATTEMPTS}/${CREATE_ATTEMPTS}`;
  throw new Error(
    `Session ${sessionId} died before routing completed (${attempts} attempts, key ${key})`,
  );
}

function log(text: string): void {
  writeStderrLineSafe(`[SessionRouter] ${sanitizeLogText(text, 700)}`);
}

const CREATE_ATTEMPTS = 2;
const RESTORED_AT_ONCE = 4;
/** The others are loaded by their next message. An agent can't hold all chats of a year. */
const MAX_RESTORED = 40;
