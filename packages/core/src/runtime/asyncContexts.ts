import { AsyncLocalStorage } from 'node:async_hooks';
import type { RuntimeContentGeneratorView } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import type { DebugSession } from '../log/debugLogger.ts';
import type { InputModalities } from '../models/modelModalities.ts';

/** Where the runtime files of the current flow go; without `dir`, the per-user folder. */
export interface RuntimeBase {
  dir?: string;
  /** A pinned base also wins over `TARN_RUNTIME_DIR`. */
  pinned: boolean;
}

/** The daemon request on whose behalf a turn runs. */
export interface InvocationContext {
  sessionId: string;
  promptId?: string;
  originatorClientId?: string;
}

export interface SubagentIdentity {
  id: string;
  type: string;
  taskName?: string;
}

export interface TeamIdentity {
  teamName: string;
  memberName: string;
  isLeader: boolean;
  /** The leader has to approve its plan before it changes anything. */
  isPlanFirst?: boolean;
}

export interface GoalTurnIdentity {
  goalId: string;
  revision: number;
  turnId: string;
}

function createStores() {
  return {
    sessionId: new AsyncLocalStorage<string>(),
    debugSession: new AsyncLocalStorage<DebugSession | false>(),
    runtimeBase: new AsyncLocalStorage<RuntimeBase>(),
    promptId: new AsyncLocalStorage<string>(),
    todoWorkChain: new AsyncLocalStorage<string>(),
    runtimeContentGenerator: new AsyncLocalStorage<RuntimeContentGeneratorView | undefined>(),
    turnModalities: new AsyncLocalStorage<InputModalities | undefined>(),
    invocation: new AsyncLocalStorage<InvocationContext | undefined>(),
    subagentName: new AsyncLocalStorage<string>(),
    subagentIdentity: new AsyncLocalStorage<SubagentIdentity>(),
    forkExecution: new AsyncLocalStorage<boolean>(),
    unseenWork: new AsyncLocalStorage<boolean>(),
    team: new AsyncLocalStorage<TeamIdentity | undefined>(),
    modelAttempt: new AsyncLocalStorage<number>(),
    requestCapture: new AsyncLocalStorage<(wireRequest: object) => void>(),
    goalTurn: new AsyncLocalStorage<GoalTurnIdentity>(),
    heldClaims: new AsyncLocalStorage<ReadonlyMap<string, symbol>>(),
  };
}

// Two bundles in one process each carry a copy of this file. With a store per copy, one of them
// would read empty stores that the other has filled.
const STORES = Symbol.for('tarn.asyncContexts');
const shared: typeof globalThis & { [STORES]?: Partial<ReturnType<typeof createStores>> } =
  globalThis;
const stores = { ...createStores(), ...shared[STORES] };
shared[STORES] = stores;

/** The engine session id, read by the log, by spans and by session-scoped requests. */
export const sessionIdContext = stores.sessionId;

/** The session whose log the flow writes to; `false` silences the flow. */
export const debugSessionContext = stores.debugSession;

export const runtimeBaseContext = stores.runtimeBase;

export const promptIdContext = stores.promptId;

/** The turn of a goal for which a tool works. */
export const goalTurnContext = stores.goalTurn;

/** The runs of workflows that this flow is changing, with the sign of each claim. */
export const heldClaimsContext = stores.heldClaims;

export const todoWorkChainContext = stores.todoWorkChain;

/** Name of the subagent whose work sends the current model request. */
export const subagentNameContext = stores.subagentName;

export const subagentIdentityContext = stores.subagentIdentity;

/** Which attempt at the same model request is running, from 1 on. */
export const modelAttemptContext = stores.modelAttempt;

/** Gets each model request of the flow as it goes over the wire. */
export const requestCaptureContext = stores.requestCapture;

/** Runs a subagent or fork on a generator and model of its own; `undefined`: the session's. */
export function runWithRuntimeContentGenerator<T>(
  view: RuntimeContentGeneratorView | undefined,
  fn: () => T,
): T {
  return stores.turnModalities.run(undefined, () => stores.runtimeContentGenerator.run(view, fn));
}

export function getRuntimeContentGenerator(): RuntimeContentGeneratorView | undefined {
  return stores.runtimeContentGenerator.getStore();
}

/** What the model takes that answers this turn, when it is not the one of the session or agent. */
export const turnModalitiesContext = stores.turnModalities;

/** With `undefined`, a turn that no daemon request asked for sees none, not its starter's. */
export function runWithInvocationContext<T>(
  context: InvocationContext | undefined,
  fn: () => T,
): T {
  return stores.invocation.run(context, fn);
}

export function getInvocationContext(): InvocationContext | undefined {
  return stores.invocation.getStore();
}

export function runInForkExecution<T>(fn: () => T): T {
  return stores.forkExecution.run(true, fn);
}

export function isInForkExecution(): boolean {
  return stores.forkExecution.getStore() ?? false;
}

/** For what the system does beside the user's session: of its figures and records it has a part only in the cost. */
export function runUnseen<T>(fn: () => T): T {
  return stores.unseenWork.run(true, fn);
}

export function isUnseen(): boolean {
  return stores.unseenWork.getStore() ?? false;
}

/** With `undefined` for those who work for a member, and are none themselves. */
export function runWithTeamIdentity<T>(identity: TeamIdentity | undefined, fn: () => T): T {
  return stores.team.run(identity, fn);
}

/** A member of a team other than its leader. */
export function isTeammate(): boolean {
  return stores.team.getStore()?.isLeader === false;
}

export function getTeamIdentity(): TeamIdentity | undefined {
  return stores.team.getStore();
}
