/** By its id a finding is known in later rounds: `R2-7` is the seventh of the second round, `D2-1` was deferred. */

export const LEDGER_MAX_ID = 16;
/** Ids name no later round. */
export const LEDGER_MAX_ROUND = 999;

const LEDGER_ID = /^[RD]([1-9]\d{0,2})-[1-9]\d*$/;

export function isLedgerId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= LEDGER_MAX_ID && LEDGER_ID.test(value);
}

/** The round in which the finding was first raised. */
export function birthRound(id: string): number | undefined {
  const digits = isLedgerId(id) ? LEDGER_ID.exec(id)?.[1] : undefined;
  return digits === undefined ? undefined : Number(digits);
}

export function createLedgerId(kind: 'R' | 'D', round: number, number: number): string {
  return `${kind}${Math.min(round, LEDGER_MAX_ROUND)}-${number}`;
}
