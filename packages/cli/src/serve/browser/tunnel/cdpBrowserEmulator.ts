import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { readCdpError, type TabInfo } from './cdpReverseLink.ts';

export interface EmulatorCallbacks {
  /** To the adapter, which takes this for a browser. */
  send: (message: object) => void;
  attach: () => Promise<TabInfo>;
  command: (id: number, method: string, params: unknown) => Promise<unknown>;
}

interface CdpRequest {
  id: number;
  method: string;
  params: unknown;
  sessionId: string | undefined;
}

/**
 * Makes one tab look like a browser with one tab in it. What is about browser and tab is answered here, what is
 * about the page by the page.
 */
export class CdpBrowserEmulator {
  private readonly callbacks: EmulatorCallbacks;
  private tab: TabInfo = {};
  private readonly attachedPageSessions = new Set<string>();
  private nextPageSessionId = 1;

  constructor(callbacks: EmulatorCallbacks) {
    this.callbacks = callbacks;
  }

  setTabInfo(info: TabInfo): void {
    this.tab = { ...this.tab, ...info };
  }

  tabTargetInfo(): object {
    return this.describeTarget(TAB_TARGET_ID, 'tab');
  }

  pageTargetInfo(): object {
    return this.describeTarget(PAGE_TARGET_ID, 'page');
  }

  async handleMessage(message: unknown): Promise<void> {
    if (!isRecord(message)) return;
    const { id, params } = message;
    const method = readText(message, 'method');
    if (typeof id !== 'number' || method === undefined) return;
    const sessionId = readText(message, 'sessionId');
    const session = sessionId === undefined ? {} : { sessionId };
    try {
      const result = await this.answer({ id, method, params, sessionId });
      this.callbacks.send({ id, result: result ?? {}, ...session });
    } catch (error) {
      this.callbacks.send({ id, error: readCdpError(error, 'the command has failed'), ...session });
    }
  }

  /** Of the tab, to all who watch its page. */
  handleTabEvent(method: string, params: unknown): void {
    for (const sessionId of this.attachedPageSessions) {
      this.callbacks.send({ method, params: params ?? {}, sessionId });
    }
  }

  /** The user has closed the tab or taken it back. */
  detach(): void {
    for (const sessionId of this.attachedPageSessions) {
      const params = { sessionId, targetId: PAGE_TARGET_ID };
      this.sendEvent('Target.detachedFromTarget', params, TAB_SESSION_ID);
    }
    this.attachedPageSessions.clear();
    for (const targetId of [PAGE_TARGET_ID, TAB_TARGET_ID]) {
      this.sendEvent('Target.targetDestroyed', { targetId });
    }
  }

  private answer(request: CdpRequest): Promise<unknown> | unknown {
    const { id, method, params, sessionId } = request;
    if (sessionId === undefined) return this.answerAsBrowser(method);
    if (sessionId === TAB_SESSION_ID) return this.answerAsTab(method);
    if (!this.attachedPageSessions.has(sessionId)) {
      throw { code: -32001, message: 'Session with given id not found.' };
    }
    return OWN_METHODS_OF_PAGE.has(method) ? {} : this.callbacks.command(id, method, params);
  }

  private async answerAsBrowser(method: string): Promise<object> {
    switch (method) {
      case 'Target.getBrowserContexts':
        return { browserContextIds: [] };
      case 'Target.setDiscoverTargets':
        this.setTabInfo(await this.callbacks.attach());
        for (const targetInfo of [this.tabTargetInfo(), this.pageTargetInfo()]) {
          this.sendEvent('Target.targetCreated', { targetInfo });
        }
        return {};
      case 'Target.setAutoAttach':
        this.announce(TAB_SESSION_ID, this.tabTargetInfo());
        return {};
      case 'Target.getTargets':
        return { targetInfos: [this.tabTargetInfo(), this.pageTargetInfo()] };
      default:
        throw notFound(method);
    }
  }

  private answerAsTab(method: string): object {
    if (method === 'Target.setAutoAttach') {
      const sessionId = `page-${this.nextPageSessionId++}`;
      this.attachedPageSessions.add(sessionId);
      this.announce(sessionId, this.pageTargetInfo(), TAB_SESSION_ID);
    } else if (method !== 'Runtime.runIfWaitingForDebugger') throw notFound(method);
    return {};
  }

  private announce(sessionId: string, target: object, parentSession?: string): void {
    const targetInfo = { ...target, attached: true };
    const params = { sessionId, targetInfo, waitingForDebugger: false };
    this.sendEvent('Target.attachedToTarget', params, parentSession);
  }

  private sendEvent(method: string, params: object, sessionId?: string): void {
    this.callbacks.send({ method, params, ...(sessionId !== undefined && { sessionId }) });
  }

  private describeTarget(targetId: string, type: 'tab' | 'page'): object {
    const { title = type, url = 'about:blank' } = this.tab;
    return { targetId, type, title, url, attached: false, canAccessOpener: false };
  }
}

function notFound(method: string): object {
  return { code: -32601, message: `'${method}' wasn't found` };
}

const TAB_TARGET_ID = 'tab';
const PAGE_TARGET_ID = 'page';
const TAB_SESSION_ID = 'tab-session';
const OWN_METHODS_OF_PAGE: ReadonlySet<string> = new Set([
  'Target.setAutoAttach',
  'Runtime.runIfWaitingForDebugger',
]);
