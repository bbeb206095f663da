/** Keeps the audio of a call in files, for those who look for a fault of their line and have asked for it. */
import { createHash, type Hash } from 'node:crypto';
import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

/** The microphone, or what the model speaks. */
export type CaptureSource = 'daemon-input' | 'provider-output';

export class LiveAudioCapture {
  private readonly path: string;
  private readonly file: number;
  private readonly hash: Hash = createHash('sha256');
  private bytes = 0;

  constructor(path: string) {
    this.path = path;
    this.file = openSync(path, 'wx', 0o600);
  }

  write(pcm16: Uint8Array): void {
    this.bytes += pcm16.length;
    this.hash.update(pcm16);
    try {
      writeSync(this.file, pcm16);
    } catch {
      // A full disk ends no call.
    }
  }

  close(reason: string): void {
    closeSync(this.file);
    const { path, bytes } = this;
    logger.debug('audio capture closed', { path, reason, bytes, sha256: this.hash.digest('hex') });
  }
}

export function openLiveAudioCapture(
  source: CaptureSource,
  identifier: string,
): LiveAudioCapture | undefined {
  const { TARN_LIVE_DIAGNOSTICS, TARN_LIVE_DIAGNOSTICS_DIR = '' } = process.env;
  if (TARN_LIVE_DIAGNOSTICS !== '1' || !TARN_LIVE_DIAGNOSTICS_DIR.trim()) return undefined;
  const safeIdentifier = identifier.replace(/[^\w-]/g, '_');
  try {
    mkdirSync(TARN_LIVE_DIAGNOSTICS_DIR, { recursive: true, mode: 0o700 });
    const name = `${source}-${Date.now()}-${safeIdentifier}.pcm`;
    return new LiveAudioCapture(join(TARN_LIVE_DIAGNOSTICS_DIR, name));
  } catch {
    return undefined;
  }
}

const logger = createDebugLogger('LIVE');
