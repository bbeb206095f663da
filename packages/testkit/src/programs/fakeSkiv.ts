/** What the program of the work platform does, for `createFakePrograms`. */
import type { FakeBehaviour } from './createFakePrograms.ts';

export interface FakeWorkspace {
  /** Lines that are added to these files come as events. */
  events: { direct: string; at: string; groups?: string };
  /** As the platform lists them. */
  history?: object[];
  document?: string;
}

/** Signed in as "bot". `todo task create` and `update` change what `todo task list` gives. */
export function fakeSkiv({ events, history = [], document = '' }: FakeWorkspace): FakeBehaviour {
  const json = (answer: object) => ({ stdout: `${JSON.stringify(answer)}\n`, recordsEnv: true });
  const profile = { profile: 'work', isCurrent: true, userId: 'bot' };
  const follow = (key: string, streamsFile = events.direct) => ({
    pattern: `event consume user_im_message_receive_${key} `,
    streamsFile,
    recordsEnv: true,
  });
  return {
    ...json({ success: true }),
    answers: [
      { pattern: 'auth profile list', ...json({ data: { profiles: [profile] } }) },
      follow('o2o_all', events.direct),
      follow('at', events.at),
      follow('group_all', events.groups),
      { pattern: 'chat message list', ...json({ conversationMessagesList: history }) },
      { pattern: 'user get .*ann', ...json({ userId: 'ann', openChimewellId: 'open-ann' }) },
      { pattern: 'document read', ...json({ result: { markdown: document } }) },
      { pattern: 'todo task (?:create|update)', keeps: 'todos', ...json({ success: true }) },
      { pattern: 'todo task list', prints: { kept: 'todos', asList: true } },
      { pattern: 'todo task get', ...json({ success: true }) },
    ],
  };
}
