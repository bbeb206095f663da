/**
 * Waits for the work only so long, and fails with the given error after that. The work itself goes on: who
 * begins something that has to be stopped stops it.
 */
export async function withTimeLimit<Result>(
  work: Promise<Result>,
  limitMs: number,
  makeError: () => Error,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const isLate = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(makeError()), limitMs).unref();
  });
  try {
    return await Promise.race([work, isLate]);
  } finally {
    clearTimeout(timer);
  }
}
