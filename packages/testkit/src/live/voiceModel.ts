/** Stands in for the service that listens and speaks in a call. It understands what its script says. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { Changes } from '../conditions/changes.ts';
import { projectFolder } from '../projectFolder.ts';

/** One thing that the user says, and what the model makes of it. */
export interface SpokenTurn {
  hears: string;
  says?: string;
  /** Hands this to the agent, and speaks the result when it comes. */
  delegates?: string;
}

export interface VoiceScript {
  turns: SpokenTurn[];
  /** Answers the connection with this status. */
  refuse?: number;
  /** Takes so long until it listens. */
  delayMs?: number;
  /** Sends this in place of its first message. */
  rubbish?: string;
}

// biome-ignore lint/suspicious/noExplicitAny: tests look into messages of many shapes.
type Message = any;

export interface VoiceModel {
  /** For the program that calls it. */
  env: Record<'TARN_LUMERI_BASE_URL' | 'NODE_EXTRA_CA_CERTS', string>;
  script: VoiceScript;
  /** All audio of the newest connection. */
  heard: Buffer;
  /** Everything but audio, of all connections. */
  messages: Message[];
  /** What was spoken, in words. */
  spoken: string[];
  connections: WebSocket[];
  until: (isThere: () => boolean) => Promise<unknown>;
  close: () => Promise<void>;
}

export async function startVoiceModel(): Promise<VoiceModel> {
  const changes = new Changes();
  const certificate = locateCertificate('crt');
  const server = createServer({
    key: readFileSync(locateCertificate('key')),
    cert: readFileSync(certificate),
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const model: VoiceModel = {
    env: {
      TARN_LUMERI_BASE_URL: `https://127.0.0.1:${port}/v1`,
      NODE_EXTRA_CA_CERTS: certificate,
    },
    script: { turns: [] },
    heard: Buffer.alloc(0),
    messages: [],
    spoken: [],
    connections: [],
    until: isThere =>
      changes.until(isThere, {
        describe: () => `The voice model got: ${JSON.stringify(model.messages.slice(-5))}`,
      }),
    async close() {
      for (const connection of model.connections) connection.terminate();
      server.close();
      await once(server, 'close');
    },
  };
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket: Duplex, head) => {
    const { refuse } = model.script;
    if (refuse) {
      const key = request.headers.authorization;
      socket.end(`HTTP/1.1 ${refuse} ${key}\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);
      return;
    }
    sockets.handleUpgrade(request, socket, head, connection => {
      model.connections.push(connection);
      model.heard = Buffer.alloc(0);
      converse(connection, model, changes);
    });
  });
  return model;
}

/** It is for the address, and nobody has signed it. */
function locateCertificate(kind: 'crt' | 'key'): string {
  return join(projectFolder, `packages/testkit/src/live/fixtures/loopback.${kind}.pem`);
}

/** A tenth of a second makes a sentence. */
const BYTES_OF_SENTENCE = 4_800;

function converse(connection: WebSocket, model: VoiceModel, changes: Changes): void {
  const { script } = model;
  const send = (message: object) => connection.send(JSON.stringify(message));
  let bytes = 0;
  let count = 0;
  let isSpeaking = false;
  let lastText = '';

  const respond = ({ says, delegates }: Omit<SpokenTurn, 'hears'>) => {
    const response = { id: `response-${++count}` };
    const response_id = response.id;
    isSpeaking = true;
    send({ type: 'response.created', response });
    if (delegates !== undefined) {
      const call = { call_id: `call-${count}`, name: 'delegate' };
      const args = JSON.stringify({ request: delegates });
      send({
        type: 'response.function_call_arguments.done',
        response_id,
        ...call,
        arguments: args,
      });
    }
    if (says !== undefined) {
      const delta = Buffer.alloc(4_800, 1).toString('base64');
      send({ type: 'response.audio_transcript.delta', response_id, delta: says });
      send({ type: 'response.audio.delta', response_id, delta });
      send({ type: 'response.audio_transcript.done', response_id, transcript: says });
      model.spoken.push(says);
    }
    isSpeaking = false;
    send({ type: 'response.done', response: { ...response, status: 'completed' } });
    changes.changed();
  };

  const hear = (turn: SpokenTurn) => {
    const item_id = `item-${++count}`;
    send({ type: 'input_audio_buffer.speech_started' });
    send({ type: 'input_audio_buffer.speech_stopped' });
    send({ type: 'input_audio_buffer.committed', item_id });
    respond(turn);
    // The text of what was said often comes after the answer.
    const type = 'conversation.item.input_audio_transcription.completed';
    send({ type, item_id, transcript: turn.hears });
  };

  connection.on('close', () => changes.changed());
  connection.on('message', data => {
    const message: Message = JSON.parse(String(data));
    if (message.type === 'input_audio_buffer.append') {
      const audio = Buffer.from(message.audio, 'base64');
      model.heard = Buffer.concat([model.heard, audio]);
      bytes += audio.length;
      while (bytes >= BYTES_OF_SENTENCE && script.turns.length > 0) {
        bytes -= BYTES_OF_SENTENCE;
        hear(script.turns.shift()!);
      }
      changes.changed();
      return;
    }
    model.messages.push(message);
    if (message.type === 'session.update') {
      if (script.rubbish !== undefined) connection.send(script.rubbish);
      else setTimeout(() => send({ type: 'session.updated', session: {} }), script.delayMs ?? 0);
    } else if (message.type === 'conversation.item.create') {
      lastText = message.item.output ?? message.item.content[0].text;
    } else if (message.type === 'response.create' && !isSpeaking) respond({ says: lastText });
    changes.changed();
  });
}
