import { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { readMember } from '@tarn-code/core/utils/json/members';

/**
 * The cards that look as if the agent worked, on the disk. A service that was killed leaves them so, and the
 * next one takes them away.
 */
export class OpenCards {
  private readonly store: CursorStore<{ ids: string[] }>;
  private readonly ids = new Set<string>();

  constructor(path: string) {
    this.store = new CursorStore(path, stored => {
      const ids = readMember(stored, 'ids');
      return Array.isArray(ids) ? { ids: ids.filter(id => typeof id === 'string') } : undefined;
    });
  }

  /** Of the service before this one. */
  takeLeft(): string[] {
    const left = this.store.read()?.ids ?? [];
    if (left.length > 0) this.store.write({ ids: [...this.ids] });
    return left;
  }

  add(id: string): void {
    this.ids.add(id);
    this.store.write({ ids: [...this.ids] });
  }

  remove(id: string | undefined): void {
    if (id !== undefined && this.ids.delete(id)) this.store.write({ ids: [...this.ids] });
  }
}
