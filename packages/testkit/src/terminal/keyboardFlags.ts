/**
 * The stacks of the kitty keyboard protocol. Each of the two screens has its own, so a program that
 * leaves the alternate screen before it pops its flags leaves them behind.
 */
export class KeyboardFlags {
  readonly #stacks = { normal: [0], alternate: [0] };
  readonly #screen: () => 'normal' | 'alternate';

  constructor(screen: () => 'normal' | 'alternate') {
    this.#screen = screen;
  }

  get current(): number {
    return this.#stack.at(-1) ?? 0;
  }

  push(flags: number): void {
    this.#stack.push(flags);
  }

  pop(count: number): void {
    this.#stack.length = Math.max(0, this.#stack.length - count);
    if (this.#stack.length === 0) this.#stack.push(0);
  }

  /** Mode 1 replaces the flags, 2 adds these, 3 takes these away. */
  set(flags: number, mode: number): void {
    const changed = { 1: flags, 2: this.current | flags, 3: this.current & ~flags }[mode];
    if (changed !== undefined) this.#stack[this.#stack.length - 1] = changed;
  }

  /** Whether either screen would still send keys in another way than at the start. */
  isChanged(): boolean {
    return Object.values(this.#stacks).some(stack => stack.length > 1 || stack[0] !== 0);
  }

  get #stack(): number[] {
    return this.#stacks[this.#screen()];
  }
}
