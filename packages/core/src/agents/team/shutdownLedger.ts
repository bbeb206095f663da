/** Counts the requests to end and the answers to them, so that none is answered twice or forgotten. */
import { createDebugLogger } from '../../log/debugLogger.ts';

export interface ShutdownToken {
  /** A marker stands for a request that was put into the inbox without a word to the ledger. */
  kind: 'request' | 'marker';
  /** The answers that use it at the moment. */
  reservations: number;
  consumed: boolean;
}

export interface ShutdownLedger {
  outstandingTokens: ShutdownToken[];
  responsesInFlight: number;
  /** Requests that are being written. */
  inFlightWrites: number;
}

export interface ShutdownReservation {
  token: ShutdownToken;
  ledger: ShutdownLedger;
}

/** One ledger for each teammate that was asked to end. */
export class ShutdownLedgers {
  private readonly ledgers = new Map<string, ShutdownLedger>();

  /** Such a teammate gets no more tasks. */
  hasShutdownWork(name: string): boolean {
    return this.ledgers.has(name);
  }

  /** Writes a request. It counts from the first moment, and not at all when it can't be written. */
  async request(name: string, write: () => Promise<void>): Promise<void> {
    const ledger = this.open(name);
    ledger.inFlightWrites++;
    try {
      await write();
      ledger.outstandingTokens.push({ kind: 'request', reservations: 0, consumed: false });
    } finally {
      ledger.inFlightWrites--;
      this.cleanupShutdownLedger(name, ledger);
    }
  }

  markShutdownRequested(name: string): void {
    const { outstandingTokens } = this.open(name);
    if (outstandingTokens.some(({ consumed }) => !consumed)) return;
    outstandingTokens.push({ kind: 'marker', reservations: 0, consumed: false });
  }

  reserveShutdownResponse(name: string): ShutdownReservation | undefined {
    const ledger = this.ledgers.get(name);
    const open = ledger?.outstandingTokens.filter(({ consumed }) => !consumed) ?? [];
    const token = open.find(({ reservations }) => reservations === 0) ?? open[0];
    if (!ledger || !token) return undefined;
    token.reservations++;
    ledger.responsesInFlight++;
    return { token, ledger };
  }

  /** Tells whether this answer was the one that the request has waited for. */
  settleShutdownResponse(
    name: string,
    { token, ledger }: ShutdownReservation,
    succeeded: boolean,
  ): boolean {
    if (this.ledgers.get(name) !== ledger) return false;
    ledger.responsesInFlight--;
    token.reservations--;
    const consumedToken = succeeded && !token.consumed;
    if (consumedToken) token.consumed = true;
    logger.debug(
      `shutdown[${name}]: settled response (succeeded=${succeeded}, consumedToken=${consumedToken}, responsesInFlight=${ledger.responsesInFlight})`,
    );
    this.cleanupShutdownLedger(name, ledger);
    return consumedToken;
  }

  cleanupShutdownLedger(name: string, ledger: ShutdownLedger): void {
    ledger.outstandingTokens = ledger.outstandingTokens.filter(
      ({ consumed, reservations }) => !consumed || reservations > 0,
    );
    const isOpen =
      ledger.inFlightWrites > 0 ||
      ledger.outstandingTokens.length > 0 ||
      ledger.responsesInFlight > 0;
    if (isOpen || this.ledgers.get(name) !== ledger) return;
    this.ledgers.delete(name);
    logger.debug(`shutdown[${name}]: ledger drained and removed`);
  }

  /** A teammate that has ended answers no request any more. */
  forget(name: string): void {
    this.ledgers.delete(name);
  }

  private open(name: string): ShutdownLedger {
    const known = this.ledgers.get(name);
    if (known) return known;
    const ledger = { outstandingTokens: [], responsesInFlight: 0, inFlightWrites: 0 };
    this.ledgers.set(name, ledger);
    return ledger;
  }
}

const logger = createDebugLogger('AGENT_TEAM');
