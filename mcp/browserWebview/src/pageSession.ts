import type { WebSocket } from 'ws';

/** A box that the page has opened, and that stops everything in it until it is answered. */
export interface Dialog {
  type: string;
  message: string;
}

/** Ends the commands that the page can't answer, because it shows a dialog. */
export class DialogIsOpen extends Error {
  readonly dialog: Dialog;

  constructor(dialog: Dialog) {
    super(`${dialog.type} dialog: "${dialog.message}"`);
    this.dialog = dialog;
  }
}

export type CommandResult = Record<string, unknown>;

const COMMAND_TIMEOUT_MS = 30_000;
const ANSWER_DIALOG = 'Page.handleJavaScriptDialog';

interface Command {
  resolve(result: CommandResult): void;
  reject(error: Error): void;
}

/** The commands on one open connection to a page. */
export class PageSession {
  private readonly socket: WebSocket;
  private readonly commands = new Map<number, Command>();
  private lastId = 0;
  private dialog: Dialog | undefined;

  constructor(socket: WebSocket, onClose: () => void) {
    this.socket = socket;
    socket.on('message', data => this.receive(JSON.parse(String(data))));
    socket.on('close', () => {
      onClose();
      this.rejectAll(new Error('DevTools 连接已断开,请重试。'));
    });
  }

  /** Sends a command and gives its result. */
  async send(method: string, params: object = {}): Promise<CommandResult> {
    // The answer to a dialog is the one thing that gets through to the page.
    if (method === ANSWER_DIALOG) return this.post(method, params);
    if (this.dialog) throw new DialogIsOpen(this.dialog);
    return this.post(method, params);
  }

  /** Gives the dialog that waits for an answer, which the caller will send. */
  takeDialog(): Dialog | undefined {
    const { dialog } = this;
    this.dialog = undefined;
    return dialog;
  }

  close(): void {
    this.socket.terminate();
  }

  private post(method: string, params: object): Promise<CommandResult> {
    const id = ++this.lastId;
    let timer: NodeJS.Timeout;
    return new Promise<CommandResult>((resolve, reject) => {
      const seconds = COMMAND_TIMEOUT_MS / 1000;
      timer = setTimeout(
        () => reject(new Error(`${method} 在 ${seconds} 秒内没有应答`)),
        COMMAND_TIMEOUT_MS,
      );
      this.commands.set(id, { resolve, reject });
      this.socket.send(JSON.stringify({ id, method, params }), error => error && reject(error));
    }).finally(() => {
      clearTimeout(timer);
      this.commands.delete(id);
    });
  }

  private receive({ id, result = {}, error, method, params }: ProtocolMessage): void {
    const command = id === undefined ? undefined : this.commands.get(id);
    if (error) command?.reject(new Error(error.message));
    else command?.resolve(result);

    if (method === 'Page.javascriptDialogOpening' && params) {
      this.dialog = { type: params.type, message: params.message };
      this.rejectAll(new DialogIsOpen(this.dialog));
    }
    // The user may have answered it on the screen.
    if (method === 'Page.javascriptDialogClosed') this.dialog = undefined;
  }

  private rejectAll(reason: Error): void {
    for (const { reject } of this.commands.values()) reject(reason);
  }
}

interface ProtocolMessage {
  id?: number;
  result?: CommandResult;
  error?: { message: string };
  method?: string;
  params?: Dialog;
}
