/*
 * Text and an exit that come before a listener are stored, and `attach` replays them, text first.
 * Later ones go straight through, and a promise from the listener pauses the source until it
 * settles.
 */
import type { PromotedListeners, ShellExit } from './executionTypes.ts';

/**
 * Hands on what a command does after it went to the background. Its listener comes a
 * moment later than the first of it.
 */
export class PromotedOutput {
  private readonly source: { pause(): void; resume(): void };
  private waiting = '';
  private exit: ShellExit | undefined;
  private listeners: PromotedListeners | undefined;

  constructor(source: { pause(): void; resume(): void }) {
    this.source = source;
  }

  write(text: string): void {
    if (!text) return;
    if (!this.listeners) {
      this.waiting += text;
      return;
    }
    const taken = this.listeners.onOutput(text);
    if (!taken) return;
    this.source.pause();
    const resume = () => this.source.resume();
    // A rejected promise resumes too, or the source would stay paused.
    taken.then(resume, resume);
  }

  settle(exit: ShellExit): void {
    if (this.exit) return;
    this.exit = exit;
    this.deliverExit();
  }

  attach(listeners: PromotedListeners): () => void {
    this.listeners = listeners;
    const { waiting } = this;
    this.waiting = '';
    this.write(waiting);
    this.deliverExit();
    return () => {
      // A late call must not remove a listener attached since.
      if (this.listeners === listeners) this.listeners = undefined;
    };
  }

  private deliverExit(): void {
    const { listeners, exit } = this;
    if (!listeners || !exit) return;
    // Cleared first, so no output reaches this listener after its exit.
    this.listeners = undefined;
    listeners.onExit(exit);
  }
}
