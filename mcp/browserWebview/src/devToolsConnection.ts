import { type CommandResult, type Dialog, PageSession } from './pageSession.ts';
import { type Endpoint, findPageAddress, joinAddress } from './pageTarget.ts';

/** The connection to the page, which all tools share. A lost one is opened again by the next command. */
export class DevToolsConnection {
  private readonly endpoint: Endpoint;
  private session: Promise<PageSession> | undefined;

  constructor(endpoint: Endpoint) {
    this.endpoint = endpoint;
  }

  async send(method: string, params?: object): Promise<CommandResult> {
    const session = await this.open();
    return session.send(method, params);
  }

  async takeDialog(): Promise<Dialog | undefined> {
    const session = await this.session;
    return session?.takeDialog();
  }

  /** The next command goes to the page that is visible by then. */
  close(): void {
    this.session?.then(
      session => session.close(),
      () => {},
    );
    this.session = undefined;
  }

  private open(): Promise<PageSession> {
    if (this.session) return this.session;
    const forget = () => {
      if (this.session === opening) this.session = undefined;
    };
    const opening = this.connect(forget).catch(cause => {
      // The agent takes the words of network errors for a failure of this server, and starts it anew.
      throw new Error(
        `无法连接浏览器(${joinAddress(this.endpoint)})。请用户先打开PeltoApp中的浏览器,然后重试。`,
        { cause },
      );
    });
    this.session = opening;
    opening.catch(forget);
    return opening;
  }

  private async connect(onClose: () => void): Promise<PageSession> {
    const address = await findPageAddress(this.endpoint);
    const { WebSocket } = await import('ws');
    const socket = new WebSocket(address, { perMessageDeflate: false, maxPayload: 0 });
    const session = new PageSession(socket, onClose);
    await new Promise((resolve, reject) => {
      socket.on('open', resolve);
      // After the connection was open, a close follows and ends the commands.
      socket.on('error', reject);
    });
    // From now on the page's dialogs are reported.
    await session.send('Page.enable');
    return session;
  }
}
