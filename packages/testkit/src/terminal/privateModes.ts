/** Switches of the terminal that a program sets with `CSI ? n h` and should have set back at its end. */
const MODE_NAMES: Record<number, string> = {
  1: 'application cursor keys',
  7: 'line wrapping off',
  9: 'mouse',
  25: 'cursor hidden',
  47: 'alternate screen',
  1000: 'mouse',
  1002: 'mouse',
  1003: 'mouse',
  1004: 'focus reports',
  1006: 'mouse encoding',
  1047: 'alternate screen',
  1049: 'alternate screen',
  2004: 'bracketed paste',
  2026: 'synchronized output',
  2031: 'colour scheme reports',
};

const ON_AT_START = [7, 25];

export class PrivateModes {
  readonly #on = new Set(ON_AT_START);

  set(modes: number[], on: boolean): void {
    for (const mode of modes) {
      if (on) this.#on.add(mode);
      else this.#on.delete(mode);
    }
  }

  has(...modes: number[]): boolean {
    return modes.some(mode => this.#on.has(mode));
  }

  reset(): void {
    this.#on.clear();
    this.set(ON_AT_START, true);
  }

  /** The names of everything that is not as it was at the start. */
  changed(): string[] {
    const switchedOff = ON_AT_START.filter(mode => !this.#on.has(mode));
    const switchedOn = [...this.#on].filter(mode => !ON_AT_START.includes(mode));
    const names = [...switchedOff, ...switchedOn].map(mode => MODE_NAMES[mode] ?? `mode ${mode}`);
    return [...new Set(names)];
  }
}
