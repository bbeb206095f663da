import type { DropNotice } from './peerMessaging.ts';

/** The first drop is told at once; those of the next minute together, when it is over. */
export function createDropNotices(emit: (notice: DropNotice) => void): () => void {
  let count = 0;
  let timer: NodeJS.Timeout | undefined;
  const wait = () => {
    timer = setTimeout(() => {
      timer = undefined;
      if (count === 0) return;
      emit({ count });
      count = 0;
      wait();
    }, NOTICE_INTERVAL_MS).unref();
  };
  return () => {
    if (timer) {
      count++;
      return;
    }
    emit({ count: 1 });
    wait();
  };
}

const NOTICE_INTERVAL_MS = 60_000;
