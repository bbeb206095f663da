/**
 * Sign-ins that a user finishes in a browser, with a code, while the daemon asks the provider whether that
 * has happened. The secrets of a flow are gone when it has ended.
 */
import { randomUUID } from 'node:crypto';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/**
 * What the registry needs from one sign-in service. If `begin` fails, no flow comes into being.
 * The signal given to it aborts when the registry is disposed of, the one given to `poll` when the
 * flow ends or the answer takes too long.
 */
export interface DeviceFlowProvider {
  begin(signal: AbortSignal): Promise<DeviceFlowCodes>;
  /** Throws when there was no answer: then it is asked again. */
  poll(secrets: DeviceFlowSecrets, signal: AbortSignal): Promise<DeviceFlowPoll>;
}

export interface DeviceFlowSecrets {
  deviceCode: string;
  pkceVerifier?: string;
}

interface DeviceFlowOffer {
  userCode: string;
  verificationUri: string;
  /** Has the code in it already. */
  verificationUriComplete?: string;
  /** This and all other times are milliseconds since 1970. */
  expiresAt: number;
  /**
   * A span, not a point in time. It is waited before the first poll too.
   */
  intervalMs: number;
}

export type DeviceFlowCodes = DeviceFlowSecrets & DeviceFlowOffer;

/**
 * The two words mean that the provider is asked again, the two objects lead to the end of the
 * flow. `poll` tells them apart by `typeof`, so a further word would count as pending.
 */
export type DeviceFlowPoll =
  | 'pending'
  | 'slow down'
  | { refused: string; hint?: string }
  /** The user has confirmed. Nothing is kept before this is called. */
  | { store: () => Promise<void> };

/**
 * Only 'pending' can change: `end` refuses a flow that has any other status.
 */
export type DeviceFlowStatus = 'pending' | 'authorized' | 'error' | 'cancelled' | 'expired';

/** The only form in which a flow leaves the registry. Code and address are there while it is pending. */
export interface DeviceFlowView extends Partial<DeviceFlowOffer> {
  deviceFlowId: string;
  providerId: string;
  status: DeviceFlowStatus;
  createdAt: number;
  initiatorClientId?: string;
  errorKind?: string;
  hint?: string;
  lastPolledAt?: number;
}

/**
 * The registry's own record. The type checker takes it for a DeviceFlowView although it holds
 * secrets and timers, so it has to go through `toPublicView` before it is handed out.
 */
interface DeviceFlow extends DeviceFlowView {
  offer: DeviceFlowOffer;
  secrets?: DeviceFlowSecrets | undefined;
  lastOriginatorClientId?: string;
  pollTimer?: NodeJS.Timeout;
  /**
   * Aborted at every end, not only at a cancel, to stop a poll that is under way.
   */
  cancelController: AbortController;
  /** While the credentials are being stored. */
  persisting?: Promise<void> | undefined;
  terminalAt?: number;
  /** Waits for the end. */
  watchers: Array<() => void>;
}

export type DeviceFlowEventKind = 'started' | 'throttled' | 'authorized' | 'failed' | 'cancelled';

export interface DeviceFlowAudit {
  deviceFlowId: string;
  providerId: string;
  clientId: string | undefined;
  status: DeviceFlowStatus | 'started';
  errorKind?: string;
  hint?: string;
}

export interface DeviceFlowDependencies {
  providers: Readonly<Record<string, DeviceFlowProvider>>;
  publish: (kind: DeviceFlowEventKind, data: object, originatorClientId?: string) => void;
  record: (entry: DeviceFlowAudit) => void;
}

export class DeviceFlowRegistry {
  private readonly dependencies: DeviceFlowDependencies;
  /**
   * Holds ended flows as well, until `sweep` forgets them, so being in here doesn't mean pending.
   */
  private readonly byId = new Map<string, DeviceFlow>();
  /** The pending one of each provider, also while its code is still asked for. */
  private readonly byProvider = new Map<string, Promise<DeviceFlow>>();
  private readonly sweeper: NodeJS.Timeout;
  /**
   * Aborted by `dispose`. After that no new flow is taken in, no poll is scheduled and no late
   * answer is kept.
   */
  private readonly life = new AbortController();

  constructor(dependencies: DeviceFlowDependencies) {
    this.dependencies = dependencies;
    // Unreferenced, like the poll timers, so that waiting for a user doesn't keep the process
    // alive.
    this.sweeper = setInterval(() => this.sweep(), SWEEP_MS).unref();
  }

  get providerIds(): string[] {
    return Object.keys(this.dependencies.providers);
  }

  /** Joins the flow of the provider that is under way already. */
  async start(
    providerId: string,
    clientId?: string,
  ): Promise<{ view: DeviceFlowView; attached: boolean }> {
    // No `await` stands between this look and the `set` below, so of two starts at the same time
    // the second finds the promise of the first. It shares a failure too: both reject when no code
    // can be had.
    const running = this.byProvider.get(providerId);
    if (running) {
      const flow = await running;
      this.recordTakeover(flow, clientId);
      return { view: toPublicView(flow), attached: true };
    }
    const begun = this.begin(providerId, clientId);
    this.byProvider.set(providerId, begun);
    try {
      return { view: toPublicView(await begun), attached: false };
    } catch (error) {
      // A rejected promise left here would be given to later starts, and the provider could not be
      // tried again.
      this.byProvider.delete(providerId);
      throw error;
    }
  }

  get(deviceFlowId: string): DeviceFlowView | undefined {
    const flow = this.byId.get(deviceFlowId);
    return flow && toPublicView(flow);
  }

  /**
   * A flow whose code is still being asked for is not in `byId` yet; one whose credentials are
   * being stored still counts as pending.
   */
  listPending(): DeviceFlowView[] {
    return [...this.byId.values()].filter(({ status }) => status === 'pending').map(toPublicView);
  }

  /** Gives how it stands afterwards: credentials that are being stored can't be called back. */
  async cancel(deviceFlowId: string, clientId?: string): Promise<DeviceFlowView | undefined> {
    const flow = this.byId.get(deviceFlowId);
    if (!flow) return undefined;
    // If the store succeeds, the flow is 'authorized' by now, `end` returns false and no
    // 'cancelled' is published. If it fails, the view says 'error'.
    await flow.persisting;
    if (this.end(flow, 'cancelled')) {
      this.dependencies.publish('cancelled', { deviceFlowId }, clientId);
      this.record(flow, clientId);
    }
    return toPublicView(flow);
  }

  /** Gives how a flow has ended. */
  async awaitEnd(deviceFlowId: string, signal: AbortSignal): Promise<DeviceFlowView | undefined> {
    const flow = this.byId.get(deviceFlowId);
    if (flow?.status === 'pending') {
      await waitForAbortable(new Promise<void>(resolve => flow.watchers.push(resolve)), signal);
    }
    return flow && toPublicView(flow);
  }

  async dispose(): Promise<void> {
    if (this.life.signal.aborted) return;
    // Comes before the waiting, so that a poll that answers meanwhile drops what it got instead of
    // storing it.
    this.life.abort();
    clearInterval(this.sweeper);
    const flows = [...this.byId.values()];
    // What is half stored would be neither signed in nor signed out.
    await Promise.all(flows.map(({ persisting }) => persisting));
    // Wakes those who wait in `awaitEnd`, but publishes and records nothing, unlike `cancel`. A
    // flow whose credentials have just been stored keeps 'authorized'.
    for (const flow of flows) this.end(flow, 'cancelled');
    this.byId.clear();
    this.byProvider.clear();
  }

  private async begin(providerId: string, clientId: string | undefined): Promise<DeviceFlow> {
    const provider = this.dependencies.providers[providerId];
    if (!provider) throw new UnsupportedDeviceFlowProviderError(providerId);
    let codes: DeviceFlowCodes;
    try {
      codes = await provider.begin(this.life.signal);
    } catch (error) {
      throw new DeviceFlowStartError(getErrorMessage(error));
    }
    // A provider may answer in spite of the abort. Its flow would enter `byId` after `dispose` has
    // cleared it, with no timer left to end it.
    this.life.signal.throwIfAborted();
    // What isn't named here goes into the offer, which clients see while the flow is pending. A
    // further secret has to be taken out by name as well.
    const { deviceCode, pkceVerifier, ...offer } = codes;
    const flow: DeviceFlow = {
      deviceFlowId: randomUUID(),
      providerId,
      status: 'pending',
      createdAt: Date.now(),
      ...(clientId !== undefined && { initiatorClientId: clientId }),
      offer,
      secrets: { deviceCode, ...(pkceVerifier !== undefined && { pkceVerifier }) },
      cancelController: new AbortController(),
      watchers: [],
    };
    const { deviceFlowId } = flow;
    this.byId.set(deviceFlowId, flow);
    const { expiresAt } = offer;
    this.dependencies.publish('started', { deviceFlowId, providerId, expiresAt }, clientId);
    this.dependencies.record({ deviceFlowId, providerId, clientId, status: 'started' });
    this.schedulePoll(flow, provider);
    return flow;
  }

  /**
   * Sets a timer for a single poll. `poll` comes back here only when its answer is in, so two
   * polls of one flow don't overlap.
   */
  private schedulePoll(flow: DeviceFlow, provider: DeviceFlowProvider): void {
    const { status, secrets, offer } = flow;
    if (status !== 'pending' || !secrets || this.life.signal.aborted) return;
    const poll = () => void this.poll(flow, secrets, provider);
    flow.pollTimer = setTimeout(poll, offer.intervalMs).unref();
  }

  private async poll(
    flow: DeviceFlow,
    secrets: DeviceFlowSecrets,
    provider: DeviceFlowProvider,
  ): Promise<void> {
    const { deviceFlowId, offer, cancelController } = flow;
    // Looked at before asking: with a code good for 60 000 ms and a poll every 1 000 ms, the one
    // due at 60 000 only ends the flow.
    if (Date.now() >= offer.expiresAt) return this.expireEntry(flow);
    // Fires at the end of the flow or after POLL_LIMIT_MS, whichever is first. A rejected poll
    // leaves the answer at 'pending', so a provider that hangs once is asked again.
    const signal = AbortSignal.any([cancelController.signal, AbortSignal.timeout(POLL_LIMIT_MS)]);
    let answer: DeviceFlowPoll = 'pending';
    try {
      answer = await waitForAbortable(provider.poll(secrets, signal), signal);
    } catch (error) {
      // The user may be at the page already: a network that fails for a moment must not undo it.
      logger.debug(`Flow ${deviceFlowId} got no answer: ${getErrorMessage(error)}`);
    }
    // Cancelled, expired or disposed of meanwhile: what was confirmed for it is not kept.
    if (flow.status !== 'pending' || this.life.signal.aborted) return;
    flow.lastPolledAt = Date.now();
    if (answer === 'slow down') {
      // Changes the flow's own offer, so the longer wait holds for later polls and shows in the
      // view: 1 000 becomes 6 000, and 11 000 after a second time.
      offer.intervalMs += SLOW_DOWN_MS;
      const { intervalMs } = offer;
      this.dependencies.publish('throttled', { deviceFlowId, intervalMs }, flow.initiatorClientId);
    }
    if (typeof answer === 'string') this.schedulePoll(flow, provider);
    else if ('refused' in answer) this.fail(flow, 'error', answer.refused, answer.hint);
    else await this.persist(flow, answer.store);
  }

  /**
   * The flow stays 'pending' until the store has settled. Meanwhile `persisting` makes `cancel`
   * and `dispose` wait and `sweep` pass it over.
   */
  private async persist(flow: DeviceFlow, store: () => Promise<void>): Promise<void> {
    const { deviceFlowId, providerId, initiatorClientId } = flow;
    // A store that rejects is turned into an ended flow here, so those who await `persisting`
    // don't get its error.
    const storing = store().then(
      () => {
        if (!this.end(flow, 'authorized')) return;
        this.dependencies.publish('authorized', { deviceFlowId, providerId }, initiatorClientId);
        this.record(flow, initiatorClientId);
      },
      error => this.fail(flow, 'error', 'persist_failed', getErrorMessage(error)),
    );
    flow.persisting = storing;
    await storing;
    flow.persisting = undefined;
  }

  /** Another client is shown a flow that it has not begun. */
  private recordTakeover(flow: DeviceFlow, clientId: string | undefined): void {
    const { deviceFlowId, providerId, initiatorClientId, lastOriginatorClientId } = flow;
    // Compares with the last joiner only: after a start by a, joins by b, b, c and b give three
    // entries.
    if (!clientId || clientId === initiatorClientId || clientId === lastOriginatorClientId) return;
    flow.lastOriginatorClientId = clientId;
    this.dependencies.record({
      deviceFlowId,
      providerId,
      clientId,
      status: 'started',
      hint: `take-over (per-provider singleton; original initiator=${initiatorClientId ?? '(none)'})`,
    });
  }

  private expireEntry(flow: DeviceFlow): void {
    this.fail(flow, 'expired', 'expired_token', 'device-flow expired without authorization');
  }

  private fail(
    flow: DeviceFlow,
    status: 'error' | 'expired',
    errorKind: string,
    hint?: string,
  ): void {
    const { deviceFlowId, initiatorClientId } = flow;
    // If the flow is over already, no second event and no second entry go out.
    if (!this.end(flow, status, { errorKind, ...(hint !== undefined && { hint }) })) return;
    const data = { deviceFlowId, errorKind, ...(hint !== undefined && { hint }) };
    this.dependencies.publish('failed', data, initiatorClientId);
    this.record(flow, initiatorClientId);
  }

  private record(flow: DeviceFlow, clientId: string | undefined): void {
    const { deviceFlowId, providerId, status, errorKind } = flow;
    this.dependencies.record({
      deviceFlowId,
      providerId,
      clientId,
      status,
      ...(errorKind !== undefined && { errorKind }),
    });
  }

  /** False when something else has ended it before. */
  private end(
    flow: DeviceFlow,
    status: DeviceFlowStatus,
    reason: Pick<DeviceFlowView, 'errorKind' | 'hint'> = {},
  ): boolean {
    // The status is checked and set without an `await` between, so of several attempts only the
    // first takes effect, and the others learn it from false.
    if (flow.status !== 'pending') return false;
    Object.assign(flow, reason, { status, terminalAt: Date.now() });
    clearTimeout(flow.pollTimer);
    flow.secrets = undefined;
    flow.cancelController.abort();
    // From here on `start` begins a new flow for this provider, with a new code.
    this.byProvider.delete(flow.providerId);
    for (const tell of flow.watchers.splice(0)) tell();
    return true;
  }

  /** Ends flows whose polls are stuck, and forgets those that have ended long ago. */
  private sweep(): void {
    const now = Date.now();
    for (const flow of [...this.byId.values()]) {
      // The user has confirmed in time, so the expiry no longer counts. Ending the flow here would
      // call it expired while its credentials are being kept.
      if (flow.persisting) continue;
      // A pending flow has no `terminalAt`; with `now` in its place its age is 0, so it is not
      // forgotten.
      const { status, offer, terminalAt = now } = flow;
      if (status === 'pending' && now >= offer.expiresAt) this.expireEntry(flow);
      else if (now - terminalAt >= TERMINAL_GRACE_MS) this.byId.delete(flow.deviceFlowId);
    }
  }
}

/**
 * Picks the fields by name, so one that is added to DeviceFlow stays inside until it is added here
 * too. The user's code goes with the offer as soon as the status is no longer 'pending'.
 */
function toPublicView(flow: DeviceFlow): DeviceFlowView {
  const { deviceFlowId, providerId, status, createdAt, offer } = flow;
  const { initiatorClientId, errorKind, hint, lastPolledAt } = flow;
  return {
    deviceFlowId,
    providerId,
    status,
    createdAt,
    ...(initiatorClientId !== undefined && { initiatorClientId }),
    ...(errorKind !== undefined && { errorKind }),
    ...(hint !== undefined && { hint }),
    ...(lastPolledAt !== undefined && { lastPolledAt }),
    ...(status === 'pending' && offer),
  };
}

class UnsupportedDeviceFlowProviderError extends ServeError {
  override readonly name = 'UnsupportedDeviceFlowProviderError';

  constructor(providerId: string) {
    super(
      `Unsupported device-flow provider (internal: declared but not registered): ${providerId}`,
      { status: 400, code: 'unsupported_provider' },
    );
  }
}

class DeviceFlowStartError extends ServeError {
  override readonly name = 'DeviceFlowStartError';

  constructor(reason: string) {
    super(`The sign-in could not begin: ${reason}`, { status: 502, code: 'sign_in_unavailable' });
  }
}

/**
 * With sweeps 30 seconds apart, an ended flow is forgotten about 5 to 5.5 minutes after its end.
 */
const SWEEP_MS = 30_000;
/** Clients may still ask how it has ended. */
const TERMINAL_GRACE_MS = 5 * 60_000;
const POLL_LIMIT_MS = 30_000;
const SLOW_DOWN_MS = 5_000;
const logger = createDebugLogger('OAUTH');
