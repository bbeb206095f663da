let expected: unknown;

/** For the end of a connection: what is on its way then fails with this, and that is no fault. */
export function expectRejections(reason: Error): void {
  expected = reason;
}

export function isExpectedRejection(reason: unknown): boolean {
  return expected !== undefined && reason === expected;
}
