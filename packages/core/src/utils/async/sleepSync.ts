/** Blocks the thread without using the processor. For the synchronous twins of waiting functions. */
export function sleepSync(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
