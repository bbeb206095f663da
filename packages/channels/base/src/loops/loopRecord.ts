/*
 * Gives the shape of a loop and a guard that accepts an unknown value only when its fields have
 * the right types. The guard checks types and not meaning, so any string passes as a cron
 * expression or a time, and extra fields are let through.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { isSessionTarget, type SessionTarget } from '../routing/sessionTarget.ts';

/** A prompt that a chat has ordered for certain times. All times in it are ISO 8601. */
export interface ChannelLoop {
  id: string;
  channelName: string;
  /** Where it runs and answers. */
  target: SessionTarget;
  cwd: string;
  cron: string;
  prompt: string;
  label?: string;
  /** False: it runs once. */
  recurring: boolean;
  enabled: boolean;
  createdBy: string;
  createdAt: string;
  lastFiredAt?: string;
  lastFinishedAt?: string;
  lastResultPreview?: string;
  lastStatus?: 'ok' | 'error';
  lastError?: string;
  consecutiveFailures: number;
  /** There while it runs. */
  runningSince?: string;
  runCount?: number;
}

export function isChannelLoop(value: unknown): value is ChannelLoop {
  if (!isRecord(value)) return false;
  // An optional field may be absent or undefined, but null fails, since its typeof is 'object'. So
  // a value without runCount passes, while one without consecutiveFailures is refused.
  const has = (type: string, isOptional: boolean, names: readonly string[]) =>
    names.every(name => typeof value[name] === type || (isOptional && value[name] === undefined));
  return (
    has('string', false, [
      'id',
      'channelName',
      'cwd',
      'cron',
      'prompt',
      'createdBy',
      'createdAt',
    ]) &&
    has('boolean', false, ['recurring', 'enabled']) &&
    has('number', false, ['consecutiveFailures']) &&
    has('string', true, [
      'label',
      'lastFiredAt',
      'lastFinishedAt',
      'lastResultPreview',
      'lastError',
      'runningSince',
    ]) &&
    has('number', true, ['runCount']) &&
    [undefined, 'ok', 'error'].includes(value['lastStatus'] as undefined) &&
    isSessionTarget(value['target'])
  );
}
