/**
 * Writes what the microphone hears to the standard output, until it is ended. The library writes its
 * troubles straight to the standard error: in a process of its own they don't reach the user's screen.
 */
import { PvRecorder } from '@picovoice/pvrecorder-node';

/** A thirtieth of a second. */
const FRAME_SAMPLES = 512;

const recorder = new PvRecorder(FRAME_SAMPLES);
process.stdout.on('error', () => process.exit());
process.on('SIGTERM', () => process.exit());
// The program that has started this one is gone.
process.stdin.on('end', () => process.exit()).resume();
recorder.start();
for (;;) {
  const { buffer, byteOffset, byteLength } = await recorder.read();
  process.stdout.write(Buffer.from(buffer, byteOffset, byteLength));
}
