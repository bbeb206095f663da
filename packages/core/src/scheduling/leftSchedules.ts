/**
 * Schedules that are not durable end with their session, also when the program is killed. Who resumes the
 * session has to know, since the conversation still says that they come.
 */
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { cutText } from '../utils/text/formatters.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import { describeSchedule, nextFireTime } from './cronExpression.ts';
import { readLoopMarker } from './loopMarkers.ts';
import { clampWakeupSeconds } from './wakeups.ts';

export interface LeftSchedule {
  id: string;
  /** "every 10 minutes: Look at the build" */
  description: string;
}

type ScannedRecord = Pick<ChatRecord, 'message' | 'systemPayload' | 'timestamp'>;

/** Those that would still have come when the conversation was left. */
export function findLeftSchedules(records: readonly ScannedRecord[]): LeftSchedule[] {
  const calls = new Map<string, Record<string, unknown>>();
  const left = new Map<string, Schedule>();
  for (const { message, systemPayload, timestamp } of records) {
    for (const id of findToldIds(systemPayload)) left.delete(id);
    const [, stopped = ''] = STOPPED.exec(String(readMember(systemPayload, 'rawCommand'))) ?? [];
    left.delete(stopped);
    for (const { functionCall, functionResponse } of message?.parts ?? []) {
      if (functionCall?.id) calls.set(functionCall.id, functionCall.args ?? {});
      const args = calls.get(functionResponse?.id ?? '');
      const output = String(functionResponse?.response?.['output'] ?? '');
      const [, created, cancelled = ''] = CHANGED.exec(output) ?? [];
      left.delete(cancelled);
      const schedule = created && args && readSchedule(args, Date.parse(timestamp));
      if (!schedule) continue;
      // A new wakeup takes the place of one with the same prompt.
      for (const [id, { wakeup }] of left)
        if (wakeup && wakeup === schedule.wakeup) left.delete(id);
      left.set(created, schedule);
    }
  }
  const leftAt = Date.parse(records.at(-1)?.timestamp ?? '');
  return [...left]
    .filter(([, { lastAt }]) => lastAt > leftAt)
    .slice(-MAX_SCHEDULES)
    .map(([id, { description }]) => ({ id, description }));
}

/** What the transcript has of one that was stopped, whoever did it. */
export function toStopCommand(id: string): string {
  return `/tasks stop ${id}`;
}

const STOPPED = /^\/tasks stop (\S+)$/;

export function describeLeftSchedules(schedules: readonly LeftSchedule[]): string {
  const lines = schedules.map(({ id, description }) => `- schedule ${id}, ${description}`);
  return `These schedules ended when the session was left, and no longer come:\n${lines.join('\n')}\nThe user knows it. Create again what he still wants.`;
}

interface Schedule {
  description: string;
  /** When it comes for the last time. */
  lastAt: number;
  /** The prompt of a loop that paces itself. */
  wakeup?: string;
}

const CHANGED =
  /^(?:(?:Job|Wakeup) ([0-9a-f]{8}) (?:is scheduled:|comes in )|Task ([0-9a-f]{8}) is cancelled)/;
const TOLD = /^- schedule ([0-9a-f]{8}), /gm;
const MAX_SCHEDULES = 10;

/** An earlier resume has told of these. */
function findToldIds(payload: unknown): string[] {
  const texts = readMember(payload, 'texts');
  if (!Array.isArray(texts)) return [];
  return texts.flatMap(text => [...String(text).matchAll(TOLD)].map(([, id = '']) => id));
}

/** Nothing for one that outlives the session. */
function readSchedule(args: Record<string, unknown>, madeAt: number): Schedule | undefined {
  const { cron, prompt, name, recurring = true, durable, delay_seconds: delay } = args;
  const title = readLoopMarker(String(prompt)) ? 'the loop goes on' : prompt;
  const what = cutText(sanitizeLine(String(name ?? title)), MAX_PROMPT_CHARS);
  if (typeof delay === 'number') {
    const lastAt = madeAt + clampWakeupSeconds(delay) * 1_000;
    return { description: `at its own pace: ${what}`, lastAt, wakeup: String(prompt) };
  }
  if (typeof cron !== 'string' || durable === true) return undefined;
  return {
    description: `${describeSchedule(cron, recurring === true)}: ${what}`,
    lastAt:
      recurring === true
        ? Number.POSITIVE_INFINITY
        : nextFireTime(cron, new Date(madeAt)).getTime(),
  };
}

const MAX_PROMPT_CHARS = 80;
