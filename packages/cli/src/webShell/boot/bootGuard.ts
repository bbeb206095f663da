/**
 * Runs before anything else of the page is there. When the page can't start, because a script of it is missing or
 * fails, the user sees a sentence and a way out instead of nothing.
 */
export function installBootGuard(graceMs = GRACE_MS): void {
  const errors: string[] = [];
  let observer: MutationObserver | undefined;
  const timer = setTimeout(() => show('This page does not start.'), graceMs);

  function installObserver(): void {
    document.removeEventListener('DOMContentLoaded', installObserver);
    if (observer) return;
    const root = findRoot();
    if (!root) {
      // The page can't be drawn into what isn't there yet, so nothing is missed.
      document.addEventListener('DOMContentLoaded', installObserver);
      return;
    }
    if (isMounted()) {
      uninstall();
      return;
    }
    observer = new MutationObserver(() => isMounted() && uninstall());
    observer.observe(root, { childList: true });
  }

  function uninstall(): void {
    clearTimeout(timer);
    observer?.disconnect();
    document.removeEventListener('DOMContentLoaded', installObserver);
    removeEventListener('error', onError, true);
    removeEventListener('unhandledrejection', onRejection);
    errors.length = 0;
  }

  function onError(event: Event): void {
    const source = readSource(event.target);
    const text = ('message' in event && String(event.message)) || 'unknown error';
    const message = source ? `${text} (${source})` : text;
    pushError(message);
    if (!source || isMounted()) return;
    show(
      `A required resource failed to load: ${message}. This usually happens right after a dev-server or daemon restart — reload the page.`,
    );
  }

  function onRejection({ reason }: PromiseRejectionEvent): void {
    pushError(String(reason));
  }

  function pushError(message: string): void {
    if (errors.length < MAX_ERRORS) errors.push(message);
  }

  /** Made by hand: nothing of the page can be relied on here. */
  function show(text: string): void {
    document.getElementById(PANEL_ID)?.remove();
    const panel = document.createElement('div');
    panel.id = PANEL_ID;
    panel.setAttribute('role', 'alert');
    const list = document.createElement('pre');
    list.textContent = errors.filter(error => !text.includes(error)).join('\n');
    const button = document.createElement('button');
    button.textContent = 'Reload';
    button.onclick = () => location.reload();
    const sentence = document.createElement('p');
    sentence.textContent = text;
    panel.append(sentence, ...(list.textContent ? [list] : []), button);
    document.body.append(panel);
  }

  addEventListener('error', onError, true);
  addEventListener('unhandledrejection', onRejection);
  installObserver();
}

/** Once the page has drawn anything, it looks after its errors itself. */
function isMounted(): boolean {
  const isThere = Boolean(findRoot()?.firstChild);
  if (isThere) document.getElementById(PANEL_ID)?.remove();
  return isThere;
}

function findRoot(): HTMLElement | null {
  return document.getElementById('root');
}

/** The address of a script or style sheet that was not found. Scripts inside of the page have none. */
function readSource(target: EventTarget | null): string {
  if (target instanceof HTMLScriptElement) return target.src;
  return target instanceof HTMLLinkElement ? target.href : '';
}

const PANEL_ID = 'boot-problem';
const GRACE_MS = 10_000;
const MAX_ERRORS = 20;
