/**
 * How tall the entries of a long list are, and where each of them begins. Neither a new height nor a
 * question costs more with the length of the list worth speaking of: sums over ranges are kept in a
 * binary indexed tree.
 */
export class HeightTable {
  private readonly keys: string[] = [];
  private readonly places = new Map<string, number>();
  private readonly heights: number[] = [];
  /** Counted from 1: the sum of as many heights up to there as its lowest bit says. */
  private readonly sums: number[] = [0];
  private readonly measured = new Map<string, number>();

  get length(): number {
    return this.heights.length;
  }

  get totalHeight(): number {
    return this.getOffset(this.length);
  }

  /** Takes over a list of which only the end has changed. */
  update(
    count: number,
    getKey: (index: number) => string,
    estimate: (index: number) => number,
  ): void {
    let same = Math.min(this.length, count);
    while (same > 0 && this.keys[same - 1] !== getKey(same - 1)) same--;
    for (const key of this.keys.splice(same)) this.places.delete(key);
    this.heights.length = same;
    this.sums.length = same + 1;
    for (let index = same; index < count; index++) {
      const key = getKey(index);
      this.keys.push(key);
      this.places.set(key, index);
      this.append(this.measured.get(key) ?? estimate(index));
    }
  }

  /** For a list that is drawn in another width. */
  clear(): void {
    this.measured.clear();
    this.update(0, String, Number);
  }

  getHeight(index: number): number {
    return this.heights[index] ?? 0;
  }

  setHeight(key: string, height: number): void {
    this.measured.set(key, height);
    const index = this.places.get(key);
    if (index === undefined) return;
    const change = height - this.getHeight(index);
    if (change === 0) return;
    this.heights[index] = height;
    for (let place = index + 1; place < this.sums.length; place += lowestBit(place)) {
      this.sums[place]! += change;
    }
  }

  /** The first row of an entry, counted from the top of the list. */
  getOffset(index: number): number {
    let sum = 0;
    for (let place = Math.min(index, this.length); place > 0; place -= lowestBit(place)) {
      sum += this.sums[place] ?? 0;
    }
    return sum;
  }

  /** The entry that a row belongs to, and which row of it that is. */
  findRow(row: number): { index: number; offset: number } {
    let place = 0;
    let rest = Math.max(0, row);
    for (let step = 2 ** Math.floor(Math.log2(this.length || 1)); step > 0; step >>= 1) {
      const sum = this.sums[place + step];
      if (sum === undefined || sum > rest) continue;
      place += step;
      rest -= sum;
    }
    if (place < this.length) return { index: place, offset: rest };
    const last = Math.max(0, this.length - 1);
    return { index: last, offset: this.getHeight(last) };
  }

  private append(height: number): void {
    this.heights.push(height);
    const place = this.sums.length;
    let sum = height;
    for (let step = 1; step < lowestBit(place); step <<= 1) sum += this.sums[place - step] ?? 0;
    this.sums.push(sum);
  }
}

function lowestBit(place: number): number {
  return place & -place;
}
