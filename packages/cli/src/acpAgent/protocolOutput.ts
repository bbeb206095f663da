/**
 * Takes standard output for the protocol. Whatever else prints there from now on, a library or
 * `console.log`, goes to standard error, or the client could not read its agent any more.
 */
export function takeStandardOutput(): WritableStream<Uint8Array> {
  output ??= redirectOutput();
  return output;
}

let output: WritableStream<Uint8Array> | undefined;

function redirectOutput(): WritableStream<Uint8Array> {
  const { stdout, stderr } = process;
  const write = stdout.write.bind(stdout);
  Object.assign(stdout, { write: stderr.write.bind(stderr) });
  // When the client is gone, the write that fails says so. That must not end the process halfway.
  stdout.on('error', () => {});
  return new WritableStream({
    write: chunk =>
      new Promise((resolve, reject) => {
        write(chunk, error => (error ? reject(error) : resolve()));
      }),
  });
}
