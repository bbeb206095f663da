// Runs beside the page, in the browser's thread for sound, and is loaded as a file of its own: the page allows no
// other scripts. It gives 16-bit samples, a tenth of a second at a time.

const SAMPLES = 1_600;

class SpeechProcessor extends AudioWorkletProcessor {
  samples = new Int16Array(SAMPLES);
  count = 0;

  /** @param {Float32Array[][]} inputs */
  process(inputs) {
    for (const value of inputs[0]?.[0] ?? []) {
      this.samples[this.count++] = Math.max(-1, Math.min(1, value)) * 0x7fff;
      if (this.count < SAMPLES) continue;
      this.port.postMessage(this.samples.buffer, [this.samples.buffer]);
      this.samples = new Int16Array(SAMPLES);
      this.count = 0;
    }
    return true;
  }
}

registerProcessor('speech', SpeechProcessor);
