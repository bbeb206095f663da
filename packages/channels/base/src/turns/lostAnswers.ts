/**
 * Repeats what a chat could not be told, until its platform can be reached again. Gives whether it was told at
 * last.
 */
export async function tellLater(
  tell: () => Promise<void>,
  isWanted: () => boolean,
): Promise<boolean> {
  for (const waitMs of WAITS_MS) {
    await new Promise(resolve => setTimeout(resolve, waitMs).unref());
    if (!isWanted()) return false;
    try {
      await tell();
      return true;
    } catch {
      // The next time, perhaps.
    }
  }
  return false;
}

const MINUTE_MS = 60_000;
/** For most of a day. Then it is left to the next start of the service. */
const WAITS_MS = [0.5, 1, 5, 15, 60, 180, 360, 720].map(minutes => minutes * MINUTE_MS);
