/** The share of the machine that a process has used between two samples of `process.cpuUsage`, from 0 to 100. */
export function computeCpuPercent(
  previous: NodeJS.CpuUsage | undefined,
  current: NodeJS.CpuUsage | undefined,
  elapsedMs: number,
  coreCount: number,
): number {
  if (!previous || !current || !(elapsedMs > 0) || !(coreCount > 0)) return 0;
  const usedMicroseconds = current.user - previous.user + (current.system - previous.system);
  const percent = (usedMicroseconds / (elapsedMs * 1_000) / coreCount) * 100;
  return Math.min(100, Math.max(0, percent));
}
