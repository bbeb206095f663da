import { expect, test } from 'vitest';
import { readServerSentEvents, type ServerSentEvent } from './sseReader.ts';

async function read(pieces: string[], contentType = 'text/event-stream') {
  const encoder = new TextEncoder();
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      for (const piece of pieces) controller.enqueue(encoder.encode(piece));
      controller.close();
    },
  });
  const events: ServerSentEvent[] = [];
  const response = new Response(body, { headers: { 'content-type': contentType } });
  for await (const event of readServerSentEvents(response)) events.push(event);
  return events;
}

test.each<[string, string[], ServerSentEvent[]]>([
  ['CR LF cut in two', ['data: a\r', '\n\r', '\ndata: b\r\n\r\n'], [{ data: 'a' }, { data: 'b' }]],
  ['CR alone', ['data: a\r\rdata: b\r\r'], [{ data: 'a' }, { data: 'b' }]],
  ['comments and names', [': hi\n\nevent: x\ndata:a\nid: 1\n\n'], [{ event: 'x', data: 'a' }]],
  ['several lines of data', ['data: a\ndata\ndata:  b\n\n'], [{ data: 'a\n\n b' }]],
  ['no line behind the last event', ['data: a\n\ndata: b'], [{ data: 'a' }, { data: 'b' }]],
  ['an end mark', ['data: a\n\ndata: [DONE]\n\ndata: b\n\n'], [{ data: 'a' }]],
  ['nothing', [], []],
])('%s', async (_name, pieces, events) => {
  expect(await read(pieces)).toEqual(events);
  expect(await read([...pieces.join('')])).toEqual(events);
});

test('a wrong content type is forgiven when events come', async () => {
  expect(await read(['\n', 'da', 'ta: a\n\n'], 'text/plain')).toEqual([{ data: 'a' }]);
  await expect(read(['dat', 'abase down'], 'text/plain')).rejects.toThrow(
    '(HTTP 200, Content-Type: text/plain). Body prefix: database down',
  );
  await expect(read([], 'application/json')).rejects.toThrow('application/json).');
});
