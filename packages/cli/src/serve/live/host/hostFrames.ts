/** What the companion program on the user's machine and the daemon say to each other. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { HostStatus } from './liveStatus.ts';

export const LIVE_HOST_PROTOCOL_VERSION = 1;
export const LIVE_HOST_BUNDLE_ID = 'code.tarn.live-host';

const PERMISSIONS = ['microphone', 'accessibility', 'screenRecording'] as const;
const PERMISSION_STATES = ['granted', 'denied', 'not_determined', 'restricted'] as const;
const SELF_CHECKS = ['audioInput', 'audioOutput', 'globalShortcut', 'vuzovud'] as const;

export interface HostHello {
  type: 'host.hello';
  protocolVersion: number;
  hostVersion: string;
  bundleId: string;
  instanceNonce: string;
  permissions: Record<(typeof PERMISSIONS)[number], (typeof PERMISSION_STATES)[number]>;
  selfChecks: Record<(typeof SELF_CHECKS)[number], boolean>;
}

export interface HostAction {
  type: 'host.action';
  action: 'toggle' | 'new' | 'stop' | 'mute';
  epoch?: number;
  inputMuted?: boolean;
  outputMuted?: boolean;
}

/** The answer to a request of the daemon. */
export interface HostResult {
  type: 'host.shortcut_result' | 'host.screen_context_result';
  requestId: string;
  success: boolean;
  error: string;
  /** All of it, as it came. */
  fields: Readonly<Record<string, unknown>>;
}

export type HostFrame =
  | HostHello
  | HostAction
  | HostResult
  | { type: 'host.pong'; pingId: string }
  | { type: 'host.playback_started' | 'host.playback_completed' };

export type DaemonFrame =
  | {
      type: 'host.welcome';
      protocolVersion: number;
      daemonInstanceNonce: string;
      heartbeatIntervalMs: number;
      epoch: number;
      status: HostStatus;
    }
  | { type: 'host.ping'; pingId: string }
  | { type: 'host.set_shortcut'; requestId: string; shortcut: string }
  | { type: 'host.capture_screen_context'; requestId: string; epoch: number }
  | { type: 'host.state'; epoch: number; status: HostStatus }
  | { type: 'host.clear_output'; epoch: number }
  | { type: 'host.error'; code: string; message: string };

/** Nothing for what is no frame of the protocol. */
export function parseHostMessage(text: string): HostFrame | undefined {
  const frame = parseJson(text);
  if (!isRecord(frame)) return undefined;
  const { type } = frame;
  switch (type) {
    case 'host.hello':
      return parseHello(frame);
    case 'host.action':
      return parseAction(frame);
    case 'host.pong':
      return isBounded(frame['pingId']) ? { type, pingId: frame['pingId'] } : undefined;
    case 'host.playback_started':
    case 'host.playback_completed':
      return { type };
    case 'host.shortcut_result':
    case 'host.screen_context_result': {
      const { requestId, success, error = '' } = frame;
      const isResult = isBounded(requestId) && typeof success === 'boolean';
      if (!isResult || typeof error !== 'string') return undefined;
      return { type, requestId, success, error: error.slice(0, MAX_TEXT_LENGTH), fields: frame };
    }
    default:
      return undefined;
  }
}

function parseHello(frame: Record<string, unknown>): HostHello | undefined {
  const { protocolVersion, hostVersion, bundleId, instanceNonce } = frame;
  const permissions = readAll(frame['permissions'], PERMISSIONS, value =>
    PERMISSION_STATES.find(state => state === value),
  );
  const selfChecks = readAll(frame['selfChecks'], SELF_CHECKS, value =>
    typeof value === 'boolean' ? value : undefined,
  );
  const hasVersion = typeof hostVersion === 'string' && hostVersion.length <= MAX_VERSION_LENGTH;
  if (!isWholeNumber(protocolVersion) || !hasVersion || !permissions || !selfChecks) {
    return undefined;
  }
  if (!isBounded(bundleId) || !isBounded(instanceNonce)) return undefined;
  const identity = { protocolVersion, hostVersion, bundleId, instanceNonce };
  return { type: 'host.hello', ...identity, permissions, selfChecks };
}

function parseAction(frame: Record<string, unknown>): HostAction | undefined {
  const action = ACTIONS.find(name => name === frame['action']);
  const { epoch, inputMuted, outputMuted } = frame;
  if (!action || (epoch !== undefined && !isWholeNumber(epoch))) return undefined;
  const parsed: HostAction = { type: 'host.action', action, ...(epoch !== undefined && { epoch }) };
  if (action !== 'mute') return parsed;
  const mute = parseMute({ inputMuted, outputMuted });
  return mute && { ...parsed, ...mute };
}

export interface MuteChange {
  inputMuted?: boolean;
  outputMuted?: boolean;
}

/** Nothing unless at least one of them is said, and plainly. */
export function parseMute(given: unknown): MuteChange | undefined {
  const change: MuteChange = {};
  for (const name of ['inputMuted', 'outputMuted'] as const) {
    const value = readMember(given, name);
    if (value === undefined) continue;
    if (typeof value !== 'boolean') return undefined;
    change[name] = value;
  }
  return Object.keys(change).length > 0 ? change : undefined;
}

function readAll<Name extends string, Value>(
  given: unknown,
  names: readonly Name[],
  read: (value: unknown) => Value | undefined,
): Record<Name, Value> | undefined {
  const entries: Array<[Name, Value]> = [];
  for (const name of names) {
    const value = read(readMember(given, name));
    if (value === undefined) return undefined;
    entries.push([name, value]);
  }
  return Object.fromEntries(entries) as Record<Name, Value>;
}

export interface InputAudio {
  epoch: number;
  pcm16: Buffer;
}

/** Eight bytes of epoch, then samples of 16 bit. */
export function parseInputAudio(frame: Buffer): InputAudio | undefined {
  const length = frame.length - LIVE_INPUT_AUDIO_EPOCH_BYTES;
  if (length <= 0 || length % 2 !== 0 || frame.length > MAX_HOST_AUDIO_WIRE_BYTES) return undefined;
  const epoch = frame.readBigUInt64BE();
  if (epoch > BigInt(Number.MAX_SAFE_INTEGER)) return undefined;
  // The socket may use its memory again.
  return { epoch: Number(epoch), pcm16: Buffer.from(frame.subarray(LIVE_INPUT_AUDIO_EPOCH_BYTES)) };
}

export function isOutputAudio(pcm16: Uint8Array): boolean {
  return pcm16.length > 0 && pcm16.length % 2 === 0 && pcm16.length <= MAX_DAEMON_AUDIO_BYTES;
}

/** What the host has seen on the screen; its members are judged where the agent gets them. */
export function readScreenResult({ fields }: HostResult): Record<string, string> {
  const names = ['appName', 'windowTitle', 'accessibilityText', 'screenshotPath'];
  return Object.fromEntries(
    names.flatMap(name => {
      const text = readText(fields, name);
      return text ? [[name, text]] : [];
    }),
  );
}

const isWholeNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
const isBounded = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= MAX_TEXT_LENGTH;

const ACTIONS = ['toggle', 'new', 'stop', 'mute'] as const;
const MAX_VERSION_LENGTH = 64;
const MAX_TEXT_LENGTH = 256;
const LIVE_INPUT_AUDIO_EPOCH_BYTES = 8;
export const MAX_HOST_TEXT_BYTES = 512 * 1024;
const MAX_HOST_AUDIO_WIRE_BYTES = 64 * 1024;
const MAX_DAEMON_AUDIO_BYTES = 256 * 1024;
