/**
 * Understands whatever is said to it as the words of its script, by each of the three protocols. It may
 * refuse, fall silent and hang up in the middle.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';

export interface SpeechScript {
  /** Each is understood while the user speaks; the last one only when everything has been said. */
  sentences: readonly string[];
  /** Answers requests and upgrades with this status. */
  refuse?: number;
  /** So many requests. Else all. */
  refusedRequests?: number;
  /** With the request's key in it, as careless services do. */
  refusal?: string;
  /** Ends the connection when this many sentences have been told. */
  hangUpAfter?: number;
  /**
   * A request is still noted in `heard` but gets no response. A connection opens and stays open,
   * yet its messages are ignored, so its audio and hints remain empty.
   */
  isSilent?: boolean;
}

export interface SpeechService {
  /** For the `baseUrl` of a model. */
  url: string;
  /**
   * Read anew for each request and upgrade, so a test can replace it in between. A connection that
   * is already open keeps the sentences and limits it began with.
   */
  script: SpeechScript;
  /** What has arrived, by connection or request. */
  heard: HeardSpeech[];
  close: () => Promise<void>;
}

/**
 * For a connection the entry is added as soon as it opens and is then filled in place, so whoever
 * looks early sees it incomplete.
 */
export interface HeardSpeech {
  protocol: 'batch' | 'task' | 'realtime';
  authorization: string | undefined;
  model: string;
  /** Without the header of a recording. */
  audio: Buffer;
  /** Language and terms, in the form of the protocol. */
  hints: string;
  /**
   * True from the start for a batch request; for the other two it turns true when the connection
   * closes, whichever side closed it.
   */
  hasEnded: boolean;
}

export async function startSpeechService(script: SpeechScript): Promise<SpeechService> {
  const heard: HeardSpeech[] = [];
  // The handlers below need this object before the port is known, so `url` and `close` are filled
  // in after the server listens.
  const service: SpeechService = { url: '', script, heard, close: async () => {} };
  const server = createServer(async (request, response) => {
    const body = (await json(request)) as BatchRequest;
    const { refuse, refusal = 'no', refusedRequests = 1 } = service.script;
    // Counts down in the script itself, after the old value was read: with 2, two requests are
    // refused and the third finds 0. If it is not set, the default of 1 is taken anew each time,
    // so the refusal lasts.
    if (service.script.refusedRequests !== undefined) service.script.refusedRequests--;
    if (refuse && refusedRequests > 0)
      return answer(response, refuse, { error: { message: refusal } });
    // The recording has to come first and the text with the hints second; in the other order both
    // would be noted as empty.
    const [audio, text] = body.messages[0].content;
    const clip = Buffer.from(audio?.input_audio?.data ?? '', 'base64');
    heard.push({
      protocol: 'batch',
      authorization: request.headers.authorization,
      model: body.model,
      audio: clip.subarray(44),
      hints: text?.text ?? '',
      hasEnded: true,
    });
    // The response stays open until the client gives up or `close` cuts the connection.
    if (service.script.isSilent) return undefined;
    const content = service.script.sentences.join(' ');
    return answer(response, 200, { choices: [{ message: { role: 'assistant', content } }] });
  });
  // Without a server of its own, it leaves the upgrade to the handler below, which can then refuse
  // with a plain HTTP status before any WebSocket exists.
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    const { refuse } = service.script;
    if (refuse) {
      socket.end(`HTTP/1.1 ${refuse} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);
      return;
    }
    sockets.handleUpgrade(request, socket, head, connection => {
      // The request holds only a path, so a base is needed to parse it. `?model=x` makes the
      // connection a realtime one with model `x`; without that parameter it is a task, whose model
      // comes with its first message.
      const url = new URL(request.url ?? '', 'http://service');
      const speech: HeardSpeech = {
        protocol: url.searchParams.has('model') ? 'realtime' : 'task',
        authorization: request.headers.authorization,
        model: url.searchParams.get('model') ?? '',
        audio: Buffer.alloc(0),
        hints: '',
        hasEnded: false,
      };
      heard.push(speech);
      connection.on('close', () => {
        speech.hasEnded = true;
      });
      listen(connection, speech, service);
    });
  });
  server.listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free one, which can be asked for only after this event.
  await once(server, 'listening');
  service.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  service.close = async () => {
    // `closeAllConnections` does not reach upgraded sockets, and the server's `close` event waits
    // for them, so they are ended first.
    for (const client of sockets.clients) client.terminate();
    server.closeAllConnections();
    server.close();
    await once(server, 'close');
  };
  return service;
}

interface BatchRequest {
  model: string;
  messages: [{ content: Array<{ text?: string; input_audio?: { data: string } }> }];
}

function answer(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' });
  response.end(JSON.stringify(body));
}

/** Half a second of speech makes a sentence. */
const BYTES_OF_SENTENCE = 16_000;

/**
 * Plays the script on one connection. Audio releases sentences as it grows, and the end message
 * releases the rest; `told` is shared by both ways, so no sentence is sent twice.
 */
function listen(connection: WebSocket, speech: HeardSpeech, service: SpeechService): void {
  const { sentences, hangUpAfter = Number.POSITIVE_INFINITY, isSilent } = service.script;
  const voice = speech.protocol === 'task' ? taskVoice : realtimeVoice;
  const send = (message: unknown) => connection.send(JSON.stringify(message));
  let told = 0;
  const tell = () => {
    // The index is raised before the sentence is sent, so `told` then counts from 1 and gives the
    // same `item-1` that `announced` uses.
    const sentence = sentences[told++];
    if (sentence !== undefined) send(voice.sentence(sentence, told));
    // Cuts the line without a closing handshake, as a broken connection would.
    if (told >= hangUpAfter) connection.terminate();
  };
  connection.on('message', (data: Buffer, isBinary) => {
    if (isSilent) return;
    const message = isBinary ? { audio: data } : voice.read(JSON.parse(String(data)));
    if ('begin' in message) {
      // A realtime connection already has its model from the address and begins with an empty one
      // here; only a task fills it in.
      speech.model ||= message.begin;
      speech.hints = message.hints;
      send(voice.started);
    } else if ('audio' in message) {
      speech.audio = Buffer.concat([speech.audio, message.audio]);
      const due = Math.floor(speech.audio.length / BYTES_OF_SENTENCE);
      // The last sentence is held back for the end message. With three sentences, 40,000 bytes
      // make two due and both are told; 80,000 bytes make five due, but still only two are told.
      while (told < Math.min(due, sentences.length - 1) && told < hangUpAfter) tell();
    } else {
      // All remaining sentences are announced before the first of their texts, so a client must
      // match the two by `item_id`.
      for (let count = told + 1; count <= sentences.length; count++) {
        if (voice.announced) send(voice.announced(count));
      }
      while (told < sentences.length && told < hangUpAfter) tell();
      // After a hang-up there is no final message, so the client has to notice the loss by itself.
      if (told < hangUpAfter && voice.finished) send(voice.finished);
    }
  });
}

/**
 * `listen` tells these apart by which key is present, so each form needs a key that the others
 * lack.
 */
type Heard = { begin: string; hints: string } | { audio: Buffer } | { end: true };

interface Voice {
  // biome-ignore lint/suspicious/noExplicitAny: each reads its own messages.
  read: (message: any) => Heard;
  started: unknown;
  sentence: (text: string, count: number) => unknown;
  /** Comes before the text of what was said last. */
  announced?: (count: number) => unknown;
  finished?: unknown;
}

const taskVoice: Voice = {
  read({ header, payload }: TaskMessage) {
    // Any other action counts as the end, since the audio of a task comes as binary messages and
    // does not pass through here.
    if (header.action !== 'run-task') return { end: true };
    return { begin: payload.model, hints: JSON.stringify(payload.parameters) };
  },
  started: { header: { event: 'task-started' }, payload: {} },
  sentence: text => ({
    header: { event: 'result-generated' },
    payload: { output: { sentence: { text, sentence_end: true } } },
  }),
  finished: { header: { event: 'task-finished' }, payload: {} },
};

interface TaskMessage {
  header: { action: string };
  payload: { model: string; parameters: unknown };
}

const realtimeVoice: Voice = {
  read({ type, session, audio = '' }: RealtimeMessage) {
    if (type === 'session.update') {
      return { begin: '', hints: JSON.stringify(session?.input_audio_transcription) };
    }
    // Any type besides these two ends the speech, so a new kind of client message needs its own
    // case before this line.
    return type === 'input_audio_buffer.append'
      ? { audio: Buffer.from(audio, 'base64') }
      : { end: true };
  },
  started: { type: 'session.updated', session: {} },
  announced: count => ({ type: 'input_audio_buffer.committed', item_id: `item-${count}` }),
  sentence: (transcript, count) => ({
    type: 'conversation.item.input_audio_transcription.completed',
    item_id: `item-${count}`,
    transcript,
  }),
};

interface RealtimeMessage {
  type: string;
  session?: { input_audio_transcription: unknown };
  audio?: string;
}
