/**
 * Takes standard output for the protocol. Whatever else prints there from now on, a library or
 * `console.log`, goes to standard error, or the client could not read its agent any more.
 */
export function takeStandardOutput(): WritableStream<Uint8Array> {
  const { stdout, stderr } = process;
  const write = stdout.write.bind(stdout);
  Object.assign(stdout, { write: stderr.write.bind(stderr) });
  return new WritableStream({
    write: chunk =>
      new Promise((resolve, reject) => {
        write(chunk, error => (error ? reject(error) : resolve()));
      }),
  });
}
