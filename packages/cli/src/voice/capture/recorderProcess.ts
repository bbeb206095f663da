/** Recorders are programs that write what they hear to their standard output. */
import { type ChildProcess, spawn } from 'node:child_process';
import { tmpdir } from 'node:os';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';

export interface RecorderListener {
  /** One channel, signed 16 bit, 16,000 samples a second; always whole samples. */
  onAudio: (audio: Uint8Array) => void;
  /** It has ended by itself, as when the microphone is unplugged. */
  onEnd: () => void;
}

export interface VoiceRecorder {
  /** Comes back with the first audio; fails when there is none. */
  start: (listener: RecorderListener) => Promise<void>;
  /** What was heard until now is still told before it comes back. */
  stop: () => Promise<void>;
  microphoneStatus?: () => Promise<MicrophoneStatus>;
}

export type MicrophoneStatus = 'granted' | 'denied' | 'prompt';

export interface RecorderCommand {
  program: string;
  args: readonly string[];
}

/** `findCommand` fails where the program doesn't exist. */
export function createProcessRecorder(
  findCommand: () => RecorderCommand | Promise<RecorderCommand>,
): VoiceRecorder {
  let child: ChildProcess | undefined;
  let isStopped = false;
  return {
    async start({ onAudio, onEnd }) {
      const { program, args } = await findCommand();
      if (isStopped) throw new Error('The recording was stopped.');
      const recorder = spawn(program, [...args], {
        // The pipe to its input tells the recorder when this process is gone.
        stdio: ['pipe', 'pipe', 'ignore'],
        env: scrubChildEnvironment(process.env),
        cwd: tmpdir(),
        windowsHide: true,
      });
      child = recorder;
      const forget = registerSyncCleanup(() => recorder.kill('SIGKILL'));
      recorder.stdin.on('error', () => {});
      const alignAudio = createSampleAligner();
      let hasAudio = false;
      await new Promise<void>((resolve, reject) => {
        const timer = setTimeout(() => {
          recorder.kill('SIGKILL');
          reject(new Error(`${program} gave no sound.`));
        }, FIRST_AUDIO_MS);
        recorder.stdout.on('data', (data: Buffer) => {
          clearTimeout(timer);
          hasAudio = true;
          resolve();
          const audio = alignAudio(data);
          if (audio.length > 0) onAudio(audio);
        });
        recorder.once('error', reject);
        recorder.once('close', () => {
          clearTimeout(timer);
          forget();
          reject(new Error(`${program} ended without a sound.`));
          if (hasAudio && !isStopped) onEnd();
        });
      });
    },
    async stop() {
      isStopped = true;
      if (!child || child.exitCode !== null || child.signalCode !== null) return;
      const recorder = child;
      const ended = new Promise<void>(resolve => recorder.once('close', () => resolve()));
      recorder.kill();
      const timer = setTimeout(() => recorder.kill('SIGKILL'), LONGEST_END_MS);
      await ended;
      clearTimeout(timer);
    },
  };
}

/** A piece of the output may end in the middle of a sample. */
function createSampleAligner(): (data: Buffer) => Uint8Array {
  let rest = Buffer.alloc(0);
  return data => {
    const bytes = rest.length > 0 ? Buffer.concat([rest, data]) : data;
    const end = bytes.length - (bytes.length % 2);
    rest = Buffer.from(bytes.subarray(end));
    return bytes.subarray(0, end);
  };
}

const FIRST_AUDIO_MS = 1000;
const LONGEST_END_MS = 500;
