import { type WebSocket, WebSocketServer } from 'ws';
import { Changes } from '../conditions/changes.ts';
import { type Service, startService } from './startService.ts';

interface Frame {
  t: string;
  payload?: { id: number; ok?: boolean; result?: unknown; error?: string };
  [name: string]: unknown;
}

export interface Relay {
  /** For devices. The files lie at the same host. */
  address: string;
  service: Service;
  /** What devices have sent. */
  frames: readonly Frame[];
  /** Sends a text as it is to the last device. */
  send(text: string): void;
  /** Asks it for something and gives its answer. */
  ask(op: string, values?: object): Promise<Frame['payload']>;
  waitForFrame(kind: string, count?: number): Promise<Frame>;
  close(): Promise<void>;
}

/** The machine between those who build apps and the phones that try them. */
export async function startRelay(port = 0): Promise<Relay> {
  const service = await startService({}, port);
  const sockets = new WebSocketServer({ server: service.server });
  const frames: Frame[] = [];
  const changes = new Changes();
  let device: WebSocket | undefined;
  let lastId = 0;
  sockets.on('connection', socket => {
    device = socket;
    socket.on('message', data => {
      frames.push(JSON.parse(String(data)));
      changes.changed();
    });
  });

  const limits = { describe: () => `The devices have sent: ${JSON.stringify(frames)}` };
  const send = (text: string) => device?.send(text);
  return {
    address: `ws://127.0.0.1:${service.port}`,
    service,
    frames,
    send,
    ask: async (op, values = {}) => {
      const id = ++lastId;
      send(JSON.stringify({ t: 'msg', payload: { id, op, ...values } }));
      return changes.until(() => frames.find(({ payload }) => payload?.id === id)?.payload, limits);
    },
    waitForFrame: (kind, count = 1) =>
      changes.until(() => frames.filter(({ t }) => t === kind)[count - 1], limits),
    close: async () => {
      for (const client of sockets.clients) client.terminate();
      await service.close();
    },
  };
}
