import { Changes } from '../parts/changes.ts';

/** What the page shows. Reload, "Back" and a link that was sent to the phone lead to the same place. */
export interface Place {
  /** Without one, a new conversation. */
  readonly sessionId?: string | undefined;
  /** The list of sessions or a panel, which lies over the conversation where there is little room. */
  readonly open?: string | undefined;
}

export class Address extends Changes {
  place: Place = readPlace();

  constructor() {
    super();
    addEventListener('popstate', () => this.show(readPlace()));
  }

  /** "Back" returns to where the user was, unless this only corrects the address. */
  go(wanted: Place, { replaces = false } = {}): void {
    // A panel that has a place of its own stays open.
    const stays = isWide() && !('open' in wanted);
    const place = stays ? { ...wanted, open: this.place.open } : wanted;
    const path = place.sessionId ? `/session/${encodeURIComponent(place.sessionId)}` : '/';
    const state = { open: place.open };
    const leavesCover = !isWide() && this.place.open !== undefined && place.open === undefined;
    if (replaces || leavesCover) history.replaceState(state, '', path);
    else history.pushState(state, '', path);
    this.show(place);
  }

  /** Opens what lies over the conversation, and closes it again. */
  toggle(open: string): void {
    const { sessionId, open: current } = this.place;
    if (current === open) this.close();
    else this.go({ sessionId, open }, { replaces: isWide() || current !== undefined });
  }

  showPanel(name: string): void {
    if (this.place.open !== name) this.toggle(name);
  }

  /** Where there is room they always stand there. */
  showSessions(): void {
    if (!isWide()) this.showPanel('sessions');
  }

  close(): void {
    const { sessionId, open } = this.place;
    if (open === undefined) return;
    if (isWide()) this.go({ sessionId, open: undefined }, { replaces: true });
    // What lies over the conversation is a step of its own, which "Back" takes back, too.
    else history.back();
  }

  private show(place: Place): void {
    this.place = place;
    this.announce();
  }
}

/** There is room beside the conversation. The style sheet has the same width. */
function isWide(): boolean {
  return matchMedia('(min-width: 900px)').matches;
}

function readPlace(): Place {
  const id = /^\/session\/([^/]+)\/?$/.exec(location.pathname)?.[1];
  const open = history.state?.open;
  return {
    sessionId: id === undefined ? undefined : decodeId(id),
    open: typeof open === 'string' ? open : undefined,
  };
}

function decodeId(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    // Typed by hand. There is no such session, and the page says so.
    return id;
  }
}
