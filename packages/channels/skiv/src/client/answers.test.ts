/*
 * Feeds small hand-written values to the readers of answers and events and compares what comes
 * out; no process is started. The readers in jsonSearch.ts look for names inside wrapped answers,
 * and those in imEvents.ts turn records into messages, notifications and times. The expected
 * values pin down which member wins and when a reader gives nothing because the answer is unclear.
 */
import { expect, test } from 'vitest';
import {
  eventTime,
  formatSkivDateTime,
  parseSkivImEvent,
  readDocumentNotification,
  readImMessage,
} from './imEvents.ts';
import {
  findConversationList,
  findExactOpenChimewellId,
  findMarkdown,
  findScalar,
  findTodoDetail,
  findValue,
  resolveProfile,
} from './jsonSearch.ts';

// Numbers below 10 ** 12 count as seconds, so 1_800_000_000 is multiplied by 1_000, while
// 1_000_000_000_000 lies on the limit and stays. A null passes the choice on to createTime, where
// 6 becomes 6_000.
test.each([
  [[{ event_time: 1_800_000_000 }], 1_800_000_000_000],
  [[{ timestamp: '1800000000' }], 1_800_000_000_000],
  [[{ createTime: 1_000_000_000_000 }], 1_000_000_000_000],
  [[{ event_time: '2027-01-15T08:00:00Z' }], 1_800_000_000_000],
  // An empty one speaks for its whole record.
  [[{ event_time: '', createTime: 5 }, undefined, { event_time: null, createTime: 6 }], 6_000],
  [[{}], undefined],
])('the time of %j', (records, time) => {
  expect(eventTime(...records)).toBe(time);
});

test('times are given as the program takes them', () => {
  // Built from local parts and formatted from local parts, so the machine's time zone does not
  // matter; month 0 is January.
  expect(formatSkivDateTime(new Date(2027, 0, 2, 3, 4, 5).getTime())).toBe('2027-01-02 03:04:05');
});

test('what is wanted is found at any depth, the outer one first', () => {
  // findScalar passes over the object under the first hasMore and goes on to the false one, which
  // must not be taken for nothing found.
  const value = { a: [{ hasMore: { b: 1 } }], c: { hasMore: false } };
  expect([findValue(value, ['hasMore']), findScalar(value, ['hasMore'])]).toEqual([
    { b: 1 },
    false,
  ]);
  expect(findMarkdown({ data: { content: '# A' } })).toBe('# A');
  expect(findConversationList({ result: { data: { conversationMessagesList: [1] } } })).toEqual([
    1,
  ]);
  expect(findTodoDetail({ data: { todoDetailModel: { subject: 'A' } } })).toEqual({ subject: 'A' });
});

test('an account counts only when it is clear which one is meant', () => {
  const person = (userId: string, openChimewellId: string) => ({ userId, openChimewellId });
  const people = { data: [person('a', '1'), { list: [person('a', '1'), person('b', '2')] }] };
  expect(findExactOpenChimewellId(people, 'a')).toBe('1');
  // The repeated '1' collapses in a set, but '3' is a second id for the same user, so none is
  // given.
  expect(findExactOpenChimewellId([people, person('a', '3')], 'a')).toBeUndefined();
  const current = (profile: string) => ({ profile, isCurrent: true });
  expect(resolveProfile([current('x'), current('x')])?.profile).toBe('x');
  expect(resolveProfile([current('x'), current('y')])).toBeUndefined();
  expect(resolveProfile([current('x'), { profile: 'y' }], 'y')?.profile).toBe('y');
});

test('messages are read from events and from lists', () => {
  const ids = { message_id: 'm', conversation_id: 'c', sender_id: 's' };
  const type = 'user_im_message_receive_at';
  const event = parseSkivImEvent(JSON.stringify({ type, ...ids, content: '{"text":"typed"}' }));
  expect(event).toMatchObject({ content: '{"text":"typed"}', eventId: 'm', senderName: 's' });
  const options = { around: { conversationId: 'c2' }, structured: true };
  // The conversation comes from `around`, and the time is dropped: -9 becomes -9_000, which is
  // negative.
  const listed = { messageId: 5, senderId: 's', content: '{"text":"typed"}', createTime: -9 };
  expect(readImMessage(listed, type, options)).toEqual({
    ...{ type, eventId: '5', messageId: '5', conversationId: 'c2' },
    ...{ content: 'typed', senderId: 's', senderName: 's' },
  });
  expect(() => parseSkivImEvent('{"type":"calendar"}')).toThrow('no message');
  const card = { documentId: 'd', commentKey: 'k', text: ' Shorten ' };
  expect(readDocumentNotification(JSON.stringify(card))?.request).toBe('Shorten');
  expect(readDocumentNotification(JSON.stringify({ ...card, commentKey: '' }))).toBeUndefined();
});
