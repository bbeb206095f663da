// Shows where the time of a start goes. Off unless the environment asks for it.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getHomeDir, TARN_DIR } from '@tarn-code/core/config/storage/homeFolder';
import { setStartupEventRecorder } from '@tarn-code/core/runtime/startupEvents';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { isServeFastPathArgv } from './launcherArguments.ts';
import type { SessionStartProfiler } from './sessionStartProfiler.ts';

/**
 * Its timestamp is the raw clock, while an event already counts from `t0`. The report brings both
 * to the same zero.
 */
interface Checkpoint {
  name: string;
  timestamp: number;
  heapUsedMb?: number;
}

export interface StartupEvent {
  name: string;
  /** Since profiling started. */
  atMs: number;
  attributes: Record<string, unknown>;
}

interface ProfilerState {
  enabled: boolean;
  outerProcess: boolean;
  captureHeap: boolean;
  finalized: boolean;
  interactiveMode: boolean;
  /**
   * How long the process had run before profiling began. The total doesn't include it.
   */
  processUptimeAtT0Ms: number;
  t0: number;
  checkpoints: Checkpoint[];
  events: StartupEvent[];
  eventsTruncated: boolean;
}

export interface StartupReport {
  timestamp: string;
  sessionId: string;
  interactiveMode: boolean;
  outerProcess: boolean;
  processUptimeAtT0Ms: number;
  totalMs: number;
  phases: Array<{ name: string; startMs: number; durationMs: number; heapUsedMb?: number }>;
  events: StartupEvent[];
  eventsTruncated: boolean;
  derivedPhases: Record<string, number>;
  nodeVersion: string;
  platform: string;
  arch: string;
}

let state = createState();
/** Times the same start for another file. */
let sessionStart: SessionStartProfiler | undefined;

function createState(): ProfilerState {
  return {
    enabled: false,
    outerProcess: false,
    captureHeap: false,
    finalized: false,
    interactiveMode: false,
    processUptimeAtT0Ms: 0,
    t0: 0,
    checkpoints: [],
    events: [],
    eventsTruncated: false,
  };
}

/**
 * Starts from an empty state, so an interactive mode set earlier is lost. The session profiler
 * being followed is kept.
 */
export function initStartupProfiler(): void {
  state = createState();
  // Before the early returns, so that a call that leaves profiling off also detaches the recorder
  // of an earlier one.
  setStartupEventRecorder(undefined);
  const isOn = (name: string) => process.env[name] === '1';
  if (!isOn('TARN_CODE_PROFILE_STARTUP')) return;
  const isServe = isServeFastPathArgv(process.argv.slice(2));
  // Any non-empty `SANDBOX` counts. A serve process is treated the same way, so it needs no second
  // switch.
  const isInner = Boolean(process.env['SANDBOX']) || isServe;
  if (!isInner && !isOn('TARN_CODE_PROFILE_STARTUP_OUTER')) return;

  state.enabled = true;
  state.outerProcess = !isInner;
  state.captureHeap = !isOn('TARN_CODE_PROFILE_STARTUP_NO_HEAP');
  state.processUptimeAtT0Ms = round(process.uptime() * 1_000);
  state.t0 = performance.now();
  setStartupEventRecorder(recordStartupEvent);
}

export function setStartupInteractiveMode(isInteractive: boolean): void {
  state.interactiveMode = isInteractive;
}

export function followSessionStart(profiler: SessionStartProfiler): void {
  sessionStart = profiler;
}

export function profileCheckpoint(name: string): void {
  // Passed on before the check: the two profilers are switched on separately, and the other one
  // needs its marks even when this one is off.
  sessionStart?.mark(name);
  if (!state.enabled) return;
  state.checkpoints.push({
    name,
    timestamp: performance.now(),
    ...(state.captureHeap && { heapUsedMb: round(process.memoryUsage().heapUsed / 1_048_576) }),
  });
}

export function recordStartupEvent(name: string, attributes: Record<string, unknown> = {}): void {
  if (!state.enabled) return;
  // Events beyond the first 500 are dropped, and the report only says that some are lacking.
  if (state.events.length >= MAX_EVENTS) {
    state.eventsTruncated = true;
    return;
  }
  state.events.push({ name, atMs: round(performance.now() - state.t0), attributes });
}

const MAX_EVENTS = 500;

export function getStartupReport(): StartupReport | undefined {
  const { enabled, checkpoints, events, t0 } = state;
  if (!enabled || checkpoints.length + events.length === 0) return undefined;
  // A phase bears the name of the checkpoint that ends it. With `t0` at 100 and checkpoints at 130
  // and 180, the first starts at 0 and lasts 30, the second starts at 30 and lasts 50.
  const phases = checkpoints.map(({ name, timestamp, heapUsedMb }, index) => {
    const start = checkpoints[index - 1]?.timestamp ?? t0;
    return {
      name,
      startMs: round(start - t0),
      durationMs: round(timestamp - start),
      ...(heapUsedMb !== undefined && { heapUsedMb }),
    };
  });
  // The total ends at the last checkpoint, even if events came later; with events alone it runs
  // until now. The session is filled in by `finalizeStartupProfile`.
  return {
    timestamp: new Date().toISOString(),
    sessionId: 'unknown',
    interactiveMode: state.interactiveMode,
    outerProcess: state.outerProcess,
    processUptimeAtT0Ms: state.processUptimeAtT0Ms,
    totalMs: round((checkpoints.at(-1)?.timestamp ?? performance.now()) - t0),
    phases,
    events: [...events],
    eventsTruncated: state.eventsTruncated,
    derivedPhases: derivePhases(),
    nodeVersion: process.version,
    platform: process.platform,
    arch: process.arch,
  };
}

/** The time between each `x_start` and its `x_end`, and between the start and the end of each prefetch. */
function derivePhases(): Record<string, number> {
  const phases: Record<string, number> = {};
  const { checkpoints, events } = state;
  for (const { name, timestamp } of checkpoints) {
    if (!name.endsWith('_end')) continue;
    const phase = name.slice(0, -'_end'.length);
    // With `config_start` at 130 and `config_end` at 180, `config` is 50. An end without a start
    // is left out. If names repeat, the time runs from the first start to the last end.
    const start = checkpoints.find(checkpoint => checkpoint.name === `${phase}_start`);
    if (start) phases[phase] = round(timestamp - start.timestamp);
  }
  for (const { name, atMs, attributes } of events) {
    // A failed prefetch took time too, so it is measured like a completed one.
    if (name !== 'startup_prefetch_completed' && name !== 'startup_prefetch_failed') continue;
    const started = events.find(
      event =>
        event.name === 'startup_prefetch_started' &&
        event.attributes['name'] === attributes['name'],
    );
    // The prefix keeps a prefetch from overwriting a checkpoint phase of the same name.
    if (started) phases[`prefetch_${attributes['name']}`] = round(atMs - started.atMs);
  }
  return phases;
}

/** Writes the report, once. The folder does not move with `TARN_HOME`, so that tools find it. */
export function finalizeStartupProfile(sessionId?: string): void {
  // Comes before the check below, so the session's record is written even when this profiler is
  // off. Later checkpoints no longer reach it.
  sessionStart?.finish('ready', sessionId);
  sessionStart = undefined;
  if (!state.enabled || state.finalized) return;
  // Set before anything can fail: neither an empty report nor a failed write leads to a second
  // attempt.
  state.finalized = true;
  const report = getStartupReport();
  if (!report) return;
  // An empty id leaves 'unknown' in place, which then also stands in the file name.
  if (sessionId) report.sessionId = sessionId;
  try {
    const folder = join(getHomeDir(), TARN_DIR, 'startup-perf');
    mkdirSync(folder, { recursive: true });
    const time = report.timestamp.replace(/[:.]/g, '-');
    // The prefix tells the outer process from the inner one, as both may write to this folder:
    // outer-2026-01-02T03-04-05-678Z-session-1.json.
    const name = `${report.outerProcess ? 'outer-' : ''}${time}-${report.sessionId}.json`;
    const path = join(folder, name);
    writeFileSync(path, JSON.stringify(report, null, 2));
    writeStderrLineSafe(`Startup profile written to: ${path}`);
  } catch {
    // A profile that can't be written costs a warning, not the start itself.
    writeStderrLineSafe('Warning: Failed to write startup profile report');
  }
}

function round(value: number): number {
  return Math.round(value * 100) / 100;
}
