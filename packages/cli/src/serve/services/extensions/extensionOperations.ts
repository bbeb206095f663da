/** What clients see of work on extensions: it takes minutes, and may have questions. */
import { randomUUID } from 'node:crypto';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

export interface CommitWarning {
  workspaceCwd: string;
  code?: string;
  error: string;
}

export type ExtensionQuestion =
  | { type: 'setting'; name: string; description: string; isSensitive: boolean }
  | { type: 'plugin'; choices: ReadonlyArray<{ name: string; description?: string }> };

export interface ExtensionOperation {
  operationId: string;
  kind: string;
  name?: string;
  status:
    | 'queued'
    | 'running'
    | 'waiting_for_input'
    | 'succeeded'
    | 'succeeded_with_warnings'
    | 'failed';
  phase?: 'preparing' | 'committing' | 'refreshing';
  createdAt: string;
  updatedAt: string;
  /**
   * Present while the operation waits; its id must come back with the answer, so that a late
   * answer cannot hit a newer question.
   */
  interaction?: ExtensionQuestion & { id: string };
  error?: string;
  warnings?: CommitWarning[];
  result?: unknown;
}

export type InteractionAnswer = { value: string } | { choice: string } | { cancelled: true };

/**
 * The inner half of a question: the promise that the work awaits and the timer that ends it. It
 * shares its id with `interaction` in the public record.
 */
interface PendingInteraction {
  id: string;
  resolve: (answer: InteractionAnswer) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
}

/** The records of a daemon. They are gone with it: what was installed lies in the store. */
export class ExtensionOperations {
  /**
   * A Map keeps the order of insertion, so the records run from oldest to newest. dropOldRecords
   * relies on this.
   */
  private readonly records = new Map<string, ExtensionOperation>();
  private readonly interactions = new Map<string, PendingInteraction>();
  /**
   * Operations that were replaced while no question of theirs was open. The mark waits here for
   * their next ask, or until forget removes it.
   */
  private readonly superseded = new Set<string>();
  private readonly interactionLimitMs: number;

  constructor(interactionLimitMs = INTERACTION_LIMIT_MS) {
    this.interactionLimitMs = interactionLimitMs;
  }

  create(kind: string, name: string | undefined): ExtensionOperation {
    const createdAt = new Date().toISOString();
    const operation: ExtensionOperation = {
      operationId: randomUUID(),
      kind,
      ...(name !== undefined && { name }),
      status: 'queued',
      createdAt,
      updatedAt: createdAt,
    };
    this.records.set(operation.operationId, operation);
    // The new record is still queued, so this cannot drop it.
    this.dropOldRecords();
    return operation;
  }

  get(operationId: string): ExtensionOperation {
    const operation = this.records.get(operationId);
    if (operation) return operation;
    throw new ServeError(`Extension operation "${operationId}" not found`, {
      status: 404,
      code: 'extension_operation_not_found',
    });
  }

  /** A final status is final, whatever the work behind it still does. */
  update(operationId: string, patch: Partial<ExtensionOperation>): void {
    const operation = this.records.get(operationId);
    // A late result therefore cannot bring back an operation that has timed out, been superseded
    // or been cancelled.
    if (!operation || isTerminal(operation)) return;
    Object.assign(operation, patch, { updatedAt: new Date().toISOString() });
    // Object.assign copies undefined as a value. Removing the key makes `phase: undefined` in a
    // patch mean that the record has no phase any more.
    for (const [key, value] of Object.entries(patch)) {
      if (value === undefined) Reflect.deleteProperty(operation, key);
    }
  }

  /**
   * Goes through update, so the first failure keeps its text and later ones change nothing.
   */
  fail(operationId: string, error: unknown): void {
    this.update(operationId, {
      status: 'failed',
      phase: undefined,
      interaction: undefined,
      error: sanitizeOperationText(getErrorMessage(error)),
    });
  }

  /** Waits until a client has answered. What was answered stands in no record. */
  async ask(operationId: string, question: ExtensionQuestion): Promise<InteractionAnswer> {
    // delete returns true only when the mark was there, so the check also uses it up. The error
    // ends the work at the point where it would have needed an answer.
    if (this.superseded.delete(operationId)) throw new Error(SUPERSEDED);
    const operation = this.records.get(operationId);
    if (operation && isTerminal(operation))
      throw new Error('Extension operation already completed');
    const id = randomUUID();
    return await new Promise<InteractionAnswer>((resolve, reject) => {
      // The entry goes first, so an answer that comes later gets a 409. The record fails before
      // the promise rejects, and so keeps the reason for the timeout. By default this happens
      // after 10 * 60,000 ms, ten minutes.
      const timer = setTimeout(() => {
        const error = new Error('Extension interaction timed out');
        this.interactions.delete(operationId);
        this.fail(operationId, error);
        reject(error);
      }, this.interactionLimitMs).unref();
      this.interactions.set(operationId, { id, resolve, reject, timer });
      this.update(operationId, {
        status: 'waiting_for_input',
        phase: undefined,
        interaction: { id, ...question },
      });
    });
  }

  answer(operationId: string, interactionId: string, answer: InteractionAnswer): void {
    // Called for its error: an unknown operation gives 404, a known one without this question 409.
    this.get(operationId);
    const pending = this.interactions.get(operationId);
    if (pending?.id !== interactionId) {
      throw new ServeError('Nothing waits for this answer any more', {
        status: 409,
        code: 'extension_interaction_not_pending',
      });
    }
    // Timer and entry go before the work resumes, so a second answer to the same question is
    // refused and no timeout can follow.
    this.endInteraction(operationId, pending);
    this.update(operationId, { status: 'running', phase: 'preparing', interaction: undefined });
    pending.resolve(answer);
  }

  /** The user has begun anew: nobody will answer the old question. */
  supersede(operationId: string): void {
    const operation = this.records.get(operationId);
    if (!operation || isTerminal(operation)) return;
    const pending = this.interactions.get(operationId);
    // Without an open question the work goes on for now. It fails only if it asks something, and
    // can still succeed if it does not.
    if (!pending) {
      this.superseded.add(operationId);
      return;
    }
    this.endInteraction(operationId, pending);
    this.fail(operationId, new Error(SUPERSEDED));
    pending.reject(new Error(SUPERSEDED));
  }

  cancelAll(reason: string): void {
    // Goes over a copy, since endInteraction deletes from the map.
    for (const [operationId, pending] of [...this.interactions]) {
      this.endInteraction(operationId, pending);
      pending.reject(new Error(reason));
    }
    // Covers the queued and running ones too; finished records stay as they are, because update
    // passes them over.
    for (const { operationId } of [...this.records.values()]) this.fail(operationId, reason);
  }

  forget(operationId: string): void {
    this.superseded.delete(operationId);
  }

  get runningCount(): number {
    // Queued and waiting operations count as well.
    return [...this.records.values()].filter(operation => !isTerminal(operation)).length;
  }

  private endInteraction(operationId: string, { timer }: PendingInteraction): void {
    clearTimeout(timer);
    this.interactions.delete(operationId);
  }

  private dropOldRecords(): void {
    const finished = [...this.records.values()].filter(isTerminal);
    const oldest = Date.now() - KEPT_MS;
    for (const [index, { operationId, updatedAt }] of finished.entries()) {
      // Of 103 finished records, index 2 gives 101 > 100 and goes, index 3 gives 100 and stays:
      // the three oldest are dropped. Age counts from the last update, which for a finished record
      // is the moment it ended.
      const isTooMany = finished.length - index > MAX_KEPT;
      if (isTooMany || Date.parse(updatedAt) < oldest) this.records.delete(operationId);
    }
  }
}

export function sanitizeOperationText(text: string): string {
  // Hides before it cuts: a key that the limit had split in two might no longer be recognised.
  return hideUsedKeys(redactLogCredentials(text)).slice(0, MAX_TEXT);
}

function isTerminal({ status }: ExtensionOperation): boolean {
  return status === 'failed' || status === 'succeeded' || status === 'succeeded_with_warnings';
}

const SUPERSEDED = 'Extension installation superseded by a new install request';
const INTERACTION_LIMIT_MS = 10 * 60_000;
const MAX_KEPT = 100;
const KEPT_MS = 30 * 60_000;
const MAX_TEXT = 500;
