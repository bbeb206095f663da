// Loaded before a program: after SIGUSR2 it does nothing any more, as in an endless loop, while a file is there.
const { existsSync } = require('node:fs');

const cell = new Int32Array(new SharedArrayBuffer(4));
process.on('SIGUSR2', () => {
  while (existsSync(process.env.HELD_UP_BY ?? '')) Atomics.wait(cell, 0, 0, 20);
});
