/*
 * Supplies the event envelopes and phrases for the conformance suite: two recorded sessions and
 * one handmade set with control characters, a key and malformed data. Recorded and handmade events
 * go through the same frame parser, so the fixtures hold what the parser returns and not the raw
 * JSON.
 */
import { parseFrame } from '../stream/sseFrames.ts';
import live from './fixtures/live.json';
import loaded from './fixtures/loaded.json';
import type { ConformanceFixture } from './testConformance.ts';

/**
 * Each event is written as the data line of a server-sent event and parsed again. An event for
 * which the parser gives null or undefined drops out of the list.
 */
const readEvents = (events: readonly object[]) =>
  events.flatMap(event => parseFrame(`data: ${JSON.stringify(event)}`) ?? []);

/** What a real agent has told through a daemon: while it worked, and after the same session was loaded. */
export const RECORDED_EVENTS = { live: readEvents(live), loaded: readEvents(loaded) };

/**
 * Both recordings must show these phrases, whether the session was watched or loaded.
 */
const CONVERSATION = ['Change a.txt', 'It is changed.', 'And hurry', 'Hurrying.'];

/** What each way to show a session has to pass. */
export const DAEMON_UI_CONFORMANCE_FIXTURES: readonly ConformanceFixture[] = [
  {
    name: 'a session that is watched',
    envelopes: RECORDED_EVENTS.live,
    expectedContains: [...CONVERSATION, 'Found in a.txt.', 'Bad request'],
    expectedAbsent: ['undefined', '[object Object]', 'turn_complete'],
  },
  {
    name: 'a session that was loaded',
    envelopes: RECORDED_EVENTS.loaded,
    expectedContains: CONVERSATION,
    expectedAbsent: ['undefined', '[object Object]'],
  },
  {
    name: 'texts of strangers',
    envelopes: readEvents([
      {
        v: 1,
        type: 'permission_request',
        data: {
          requestId: 'r',
          toolCall: {
            title: 'Run ls\u001b[2J',
            rawInput: { command: 'ls\u001b[2J; rm x', apiKey: 'sk-123' },
          },
          options: [{ optionId: 'a', name: 'Allow\u202e' }],
        },
      },
      { v: 1, type: 'unheard_of', data: { password: 'sk-123' } },
      { v: 1, type: 'session_rewound', data: 'malformed' },
    ]),
    expectedContains: ['; rm x', 'Allow'],
    expectedAbsent: ['\u001b', '\u202e', 'sk-123', 'unheard_of', 'malformed'],
  },
];
