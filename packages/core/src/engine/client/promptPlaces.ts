import type { Content } from '../content/contentTypes.ts';

/** Where in the history the prompts of this conversation have begun, each with the reminders for it. */
export class PromptPlaces {
  /** What stood before them: places change when older entries go. */
  private readonly entriesBefore = new Map<string, Content>();

  note(promptId: string, history: readonly Content[]): void {
    const last = history.at(-1);
    if (last) this.entriesBefore.set(promptId, last);
  }

  /** Nothing when the history no longer shows it. */
  find(promptId: string, history: readonly Content[]): number | undefined {
    const entry = this.entriesBefore.get(promptId);
    const place = entry ? history.lastIndexOf(entry) : -1;
    return place < 0 ? undefined : place + 1;
  }

  /** For a history that tells of old prompts in another way. */
  forget(): void {
    this.entriesBefore.clear();
  }
}
