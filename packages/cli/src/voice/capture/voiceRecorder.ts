/*
 * Builds one recorder out of several candidates and hides from the caller which of them works.
 * Starting tries the candidates in order, and one that fails is stopped before the next is
 * created. Stopping ends the current candidate and keeps later ones from being tried. On macOS the
 * result can also tell the microphone permission.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';
import { createNativeAudioRecorder } from './nativeCapture.ts';
import {
  createProcessRecorder,
  type MicrophoneStatus,
  type VoiceRecorder,
} from './recorderProcess.ts';

type CreateRecorder = () => VoiceRecorder;

export interface VoiceRecorderOptions {
  platform?: NodeJS.Platform;
  createNative?: CreateRecorder;
  createSox?: CreateRecorder;
  createArecord?: CreateRecorder;
}

/** The recorder of this machine: the first that gives a sound. */
export function createVoiceRecorder({
  platform = process.platform,
  createNative = createNativeAudioRecorder,
  createSox = createSoxRecorder,
  createArecord = createArecordRecorder,
}: VoiceRecorderOptions = {}): VoiceRecorder {
  // The order is the preference: native, then sox, then arecord, which is tried on Linux only.
  const factories = [createNative, createSox, ...(platform === 'linux' ? [createArecord] : [])];
  const recorder = createFallbackRecorder(factories, platform);
  return platform === 'darwin' ? { ...recorder, microphoneStatus } : recorder;
}

function createFallbackRecorder(
  factories: readonly CreateRecorder[],
  platform: NodeJS.Platform,
): VoiceRecorder {
  let current: VoiceRecorder | undefined;
  let isStopped = false;
  return {
    async start(listener) {
      for (const create of factories) {
        // A stop between two attempts makes start come back without an error, although no audio
        // has come.
        if (isStopped) return;
        current = create();
        try {
          // Without the await, a failed start would leave this function at once and the next
          // candidate would never be tried.
          return await current.start(listener);
        } catch (error) {
          debugLogger.debug('[voice] this recorder gives nothing:', error);
          await current.stop();
        }
      }
      if (!isStopped) throw new Error(describeMissingRecorder(platform));
    },
    async stop() {
      // Set before the wait, so that a start whose candidate fails because of this stop doesn't go
      // on to the next.
      isStopped = true;
      await current?.stop();
    },
  };
}

function describeMissingRecorder(platform: NodeJS.Platform): string {
  return platform === 'linux'
    ? 'No microphone was found. Is one connected? Or install "sox" or "arecord" (package alsa-utils).'
    : 'No microphone was found. Is one connected? Or install "sox".';
}

function createSoxRecorder(): VoiceRecorder {
  // The program is looked up at start, not here. If it isn't installed, that start fails and the
  // next candidate gets its turn.
  return createProcessRecorder(() => ({
    program: findProgram('sox'),
    // It works in blocks, which are a quarter of a second long when nothing is said.
    args: `-q --buffer 2048 -d -t raw ${SOX_FORMAT} -`.split(' '),
  }));
}

function createArecordRecorder(): VoiceRecorder {
  return createProcessRecorder(() => ({
    program: findProgram('arecord'),
    args: '-q -t raw -f S16_LE -r 16000 -c 1 --buffer-time=100000 -'.split(' '),
  }));
}

/**
 * This must match what RecorderListener promises: 16,000 samples of 2 bytes make 32,000 bytes a
 * second, so a buffer of 2048 bytes holds 64 ms.
 */
const SOX_FORMAT = '-r 16000 -c 1 -b 16 -e signed-integer -L';

function findProgram(name: string): string {
  const program = findExecutable(name);
  if (!program) throw new Error(`${name} is not installed.`);
  return program;
}

/** Only macOS tells whether this terminal may listen. */
async function microphoneStatus(): Promise<MicrophoneStatus> {
  const { stdout } = await promisify(execFile)(
    'osascript',
    [
      '-l',
      'JavaScript',
      '-e',
      'ObjC.import("AVFoundation"); $.AVCaptureDevice.authorizationStatusForMediaType("soun")',
    ],
    { timeout: 3000 },
  );
  const status = stdout.trim();
  // "0" gives prompt and "3" gives granted; other output, even none, counts as denied. A failed or
  // timed-out command rejects instead.
  if (status === '0') return 'prompt';
  return status === '3' ? 'granted' : 'denied';
}

const debugLogger = createDebugLogger('VOICE');
