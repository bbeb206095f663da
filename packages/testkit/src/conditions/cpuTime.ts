/**
 * How long this process has computed, in milliseconds. A test that says how much work something may be
 * goes by this: a clock runs on while other programs have the machine.
 */
export function getCpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1_000;
}
