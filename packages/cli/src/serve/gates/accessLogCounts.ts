/** Requests that were answered without a line in the log. */
export interface SuppressedCounts {
  suppressed: number;
  status2xx: number;
  status3xx: number;
  status4xx: number;
  status5xx: number;
  statusOther: number;
}

export function createSuppressedCounts(): SuppressedCounts {
  return { suppressed: 0, status2xx: 0, status3xx: 0, status4xx: 0, status5xx: 0, statusOther: 0 };
}

export function countSuppressed(counts: SuppressedCounts, status: number): void {
  counts.suppressed++;
  // The whole hundreds pick the class: 204 gives 2 and status2xx, while 101 gives 1, which has no
  // entry and falls to statusOther. So suppressed stays the sum of the other five.
  counts[CLASSES[Math.floor(status / 100)] ?? 'statusOther']++;
}

const CLASSES: Readonly<Record<number, keyof SuppressedCounts>> = {
  2: 'status2xx',
  3: 'status3xx',
  4: 'status4xx',
  5: 'status5xx',
};
