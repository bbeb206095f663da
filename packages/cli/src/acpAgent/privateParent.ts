import { timingSafeEqual } from 'node:crypto';
import { DAEMON_META_KEYS, PARENT_CAPABILITY_ENV } from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { InvocationContext } from '@tarn-code/core/runtime/asyncContexts';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { internalError, invalidParams } from './requestErrors.ts';

/**
 * A daemon that starts the agent as its own child may ask for more than an editor. It proves itself
 * by a secret that only it and the agent know.
 */
export class PrivateParent {
  readonly isExpected: boolean;
  isTrusted = false;
  private readonly secret: string;

  constructor(env: NodeJS.ProcessEnv = process.env) {
    this.secret = env[PARENT_CAPABILITY_ENV] ?? '';
    this.isExpected = this.secret !== '';
    // Commands of the agent inherit what stands there.
    delete env[PARENT_CAPABILITY_ENV];
  }

  /** Called with the `_meta` of `initialize`. */
  prove(meta: unknown): void {
    if (!this.isExpected) return;
    const given = Buffer.from(readText(meta, DAEMON_META_KEYS.parentCapability) ?? '');
    const secret = Buffer.from(this.secret);
    this.isTrusted = given.length === secret.length && timingSafeEqual(given, secret);
    if (!this.isTrusted) throw invalidParams('The private ACP parent could not prove itself.');
  }

  assertReady(): void {
    if (this.isExpected && !this.isTrusted) {
      throw invalidParams('Private ACP parent is not initialized');
    }
  }

  /** Only a parent that has proved itself may speak for others. */
  readInvocation({ _meta }: { _meta?: unknown }): InvocationContext | undefined {
    const given = readMember(_meta, DAEMON_META_KEYS.invocation);
    const sessionId = readText(given, 'sessionId');
    if (!this.isTrusted || sessionId === undefined) return undefined;
    const promptId = readText(given, 'promptId');
    const originatorClientId = readText(given, 'originatorClientId');
    return {
      sessionId,
      ...(promptId !== undefined && { promptId }),
      ...(originatorClientId !== undefined && { originatorClientId }),
    };
  }

  /** For a session that has to be ready by a given time. Other clients have no such say. */
  createDeadline(key: string, value: unknown): Deadline | undefined {
    if (value === undefined || value === null || !this.isTrusted) return undefined;
    const refuse = (what: string) =>
      invalidParams(`\`_meta["${key}"]\` ${what}`, {
        errorKind: 'invalid_session_initialization_deadline',
      });
    if (typeof value !== 'number' || !Number.isSafeInteger(value) || value <= 0) {
      throw refuse('must be a positive safe integer');
    }
    const remaining = value - Date.now();
    if (remaining > LONGEST_TIMER_MS) throw refuse('exceeds the supported timer range');
    const controller = new AbortController();
    const abort = () =>
      controller.abort(
        internalError('Session initialization deadline exceeded', {
          errorKind: SESSION_INITIALIZATION_TIMEOUT_ERROR_KIND,
        }),
      );
    if (remaining <= 0) abort();
    const timer = setTimeout(abort, Math.max(remaining, 0)).unref();
    return { signal: controller.signal, dispose: () => clearTimeout(timer) };
  }
}

export interface Deadline {
  signal: AbortSignal;
  dispose: () => void;
}

export const SESSION_INITIALIZATION_TIMEOUT_ERROR_KIND = 'init_timeout';
const LONGEST_TIMER_MS = 2 ** 31 - 1;
