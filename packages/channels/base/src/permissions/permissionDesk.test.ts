import { expect, test, vi } from 'vitest';
import type { PermissionResponse } from '../bridge/channelBridge.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { PermissionDesk, type PermissionHost } from './permissionDesk.ts';
import { type PermissionPresentation, QuestionHeldError } from './presentations.ts';

const OPTIONS = [
  { optionId: 'proceed_once', name: 'Allow', kind: 'allow_once' },
  { optionId: 'cancel', name: 'Reject', kind: 'reject_once' },
];

/** A member who can read so many characters at once. */
function openDesk(overrides: Partial<PermissionHost> = {}) {
  const asked: string[] = [];
  const answers: PermissionResponse[] = [];
  const desk = new PermissionDesk({
    locale: 'en',
    longestQuestion: 2_000,
    getBridge: () => ({
      async respondToPermission(_id, response) {
        answers.push(response);
        return true;
      },
    }),
    findAsked: () => ({ channelName: 'c', chatId: '1', senderId: '1' }),
    isSharedSession: () => false,
    isStillAdmitted: () => true,
    onlyAsks: false,
    noteAnswer() {},
    sayInOrder: (_sessionId, send) => send(),
    async sendQuestion() {},
    async presentPermission({ text }) {
      asked.push(text);
    },
    presentUserInputRequest: async () => false,
    ...overrides,
  });
  const say = async (text: string, referencedText?: string) => {
    const flags = { isGroup: false, isMentioned: false, isReplyToBot: false };
    const envelope: ChannelEnvelope = {
      channelName: 'c',
      chatId: '1',
      senderId: '1',
      text,
      ...flags,
      ...(referencedText && { referencedText }),
    };
    const answer = desk.readAnswer(envelope);
    if (answer) await desk.take(answer);
  };
  return { desk, asked, answers, say };
}

function change(lines: number) {
  const newText = Array.from({ length: lines }, (_, index) => `line ${index}\n`).join('');
  const diff = { type: 'diff', path: '/a.txt', oldText: '', newText };
  const toolCall = { kind: 'edit', title: 'Write a.txt', content: [diff] };
  return { requestId: 'r', sessionId: 's', toolCall, options: OPTIONS };
}

test('a change is read whole, or it is not asked for and the model learns why', async () => {
  const { desk, asked, answers } = openDesk();
  await desk.ask(change(150));
  expect(asked).toEqual([expect.stringContaining('+line 149')]);
  expect(answers).toEqual([]);
  desk.clear();
  await desk.ask(change(300));
  expect(asked).toHaveLength(1);
  expect(answers).toMatchObject([
    { outcome: { optionId: 'cancel' }, message: expect.stringContaining('smaller steps') },
  ]);
});

test('the end of a turn takes back its own questions, and none of earlier prompts', async () => {
  const { desk, answers, say } = openDesk();
  await desk.ask({ ...change(1), requestId: 'of its agent', promptId: 'earlier' });
  await desk.ask({ ...change(1), promptId: 'now' });
  desk.endOf('s', 'now');
  await say('/approve');
  expect([answers.length, desk.hasOpen('s')]).toEqual([1, false]);
});

test('where members may only ask, none of them allows anything', async () => {
  const { desk, asked, answers } = openDesk({ onlyAsks: true });
  await desk.ask(change(1));
  expect([asked, answers]).toMatchObject([
    [],
    [{ outcome: { optionId: 'cancel' }, message: expect.stringContaining('Plan mode stays on') }],
  ]);
});

test('a member who was shut out since he was asked presses in vain', async () => {
  let press: PermissionPresentation['decide'] | undefined;
  const { desk, answers } = openDesk({
    isStillAdmitted: () => false,
    async presentPermission({ decide }) {
      press = decide;
    },
  });
  await desk.ask(change(1));
  expect(await press?.('allow_once')).toBe(false);
  expect(answers).toMatchObject([{ outcome: { optionId: 'cancel' } }]);
});

test('what the platform has held back is asked anew before an answer counts', async () => {
  const shown: string[] = [];
  let isHeld = true;
  const { desk, answers, say } = openDesk({
    async presentPermission({ text }) {
      if (isHeld) throw new QuestionHeldError('Later');
      shown.push(text);
    },
  });
  await desk.ask(change(1));
  await say('/approve');
  isHeld = false;
  await say('yes');
  expect([shown.length, answers]).toEqual([1, []]);
  await say('yes');
  expect(answers).toMatchObject([{ outcome: { optionId: 'proceed_once' } }]);
});

test.each([
  ['yes', 'nobody', undefined, true],
  ['yes', 'the bot', undefined, false],
  ['yes', 'a colleague', undefined, false],
  ['yes', 'the member', undefined, true],
  ['yes', 'nobody', 'Shall I greet you in French?', false],
  ['yes', 'nobody', 'May I run this? ls Answer: yes · no', false],
  ['yes', 'the bot', 'the question', true],
  ['yes 1', 'the bot', undefined, true],
  ['/approve', 'the bot', undefined, true],
])('%s, after %s has said something, as a reply to %j: %s', async (text, who, quoted, isTaken) => {
  vi.useFakeTimers();
  try {
    const { desk, asked, answers, say } = openDesk();
    await desk.ask(change(1));
    vi.advanceTimersByTime(10_000);
    const senders = { 'the bot': undefined, 'a colleague': '2', 'the member': '1' };
    if (who in senders) desk.noteSaid({ chatId: '1' }, Reflect.get(senders, who));
    const question = `${asked[0]?.replaceAll('`', '')}Answer: yes · no`;
    await say(text, quoted === 'the question' ? question : quoted);
    expect([answers.length, asked.length]).toEqual(isTaken ? [1, 1] : [0, 2]);
    // It has just been asked again, and this time nothing else stands below it.
    vi.advanceTimersByTime(10_000);
    await say('yes');
    expect(answers).toMatchObject([{ outcome: { optionId: 'proceed_once' } }]);
  } finally {
    vi.useRealTimers();
  }
});

test('a reply to another question with the same beginning allows nothing', async () => {
  vi.useFakeTimers();
  try {
    const { desk, asked, answers, say } = openDesk();
    await desk.ask(change(60));
    vi.advanceTimersByTime(10_000);
    const [question = ''] = asked;
    await say('yes', question.replace('line 59', 'line 60'));
    expect([answers.length, asked.length]).toEqual([0, 2]);
    vi.advanceTimersByTime(10_000);
    // The platform has cut it.
    await say('yes', `Ann: ${question.slice(0, -100)}…`);
    expect(answers).toHaveLength(1);
  } finally {
    vi.useRealTimers();
  }
});
