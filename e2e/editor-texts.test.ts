/** What an editor makes of the texts: it takes them for Markdown, and joins what goes together. */
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { expect, test, vi } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';

/**
 * Each test here drives a real client session against a scripted model: steps put in with
 * `addSteps` answer the model requests in order, so they are queued before the prompt that uses
 * them. What the editor would show is read from `client.updates()`, and what the model was told
 * from `server.requests`. Both `server` and `home` are taken from the scene inside the test body.
 */
const scene = useAcpScene();

test('answers to two prompts are two messages, and a list of figures keeps its lines', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  // Two steps serve three prompts, since `/about` is answered without the model. Were it sent on,
  // it would use up 'Two.' and the last prompt would have no step.
  server.addSteps({ text: 'One.', usage: false }, { text: 'Two.', usage: false });
  await client.prompt(sessionId, 'One');
  await client.prompt(sessionId, '/about');
  await client.prompt(sessionId, 'Two');
  const said = client.updates().filter(({ content }) => content?.text);
  // The text of `/about` opens with a line break and sits in a fence, because Markdown would
  // otherwise run its lines together.
  expect(said.map(({ content }) => content.text)).toEqual([
    'One.',
    expect.stringMatching(/^\n```\nTarn Code .*\nModel: .*\n```\n$/s),
    'Two.',
  ]);
  // A Set drops equal ids, so two answers that shared one messageId, or had none, would give less
  // than 3, and an editor would join them.
  expect(new Set(said.map(({ messageId }) => messageId)).size).toBe(3);
});

test('a changed file is named in full, and the output of a command keeps its lines', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  const file = { file_path: 'src/a.txt', content: 'a\n' };
  server.addSteps(
    { toolCalls: [{ name: 'write_file', arguments: file }] },
    { toolCalls: [{ name: 'run_shell_command', arguments: { command: 'echo "<b>"; echo c' } }] },
    { text: 'Done.' },
  );
  await client.prompt(sessionId, 'Write it');
  // Updates of calls that are still pending or running carry other statuses, so one entry per
  // finished call is left.
  const results = client.updates().filter(({ status }) => status === 'completed');
  // The relative `src/a.txt` of the call comes back as an absolute path, and a new file has '' as
  // its old text. Without the fence, `<b>` would count as a tag and the two lines as one.
  expect(results.flatMap(({ content }) => content)).toEqual([
    { type: 'diff', path: join(home.project, 'src', 'a.txt'), oldText: '', newText: 'a\n' },
    { type: 'content', content: { type: 'text', text: '```\n<b>\nc\n```' } },
  ]);
});

test('files that stand before the prompt without a blank are read, each of them', async () => {
  const { server, home } = scene;
  home.write('a.txt', 'the first');
  home.write('b c.txt', 'the second');
  home.write('100%.txt', 'the third');
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  const link = (name: string) => {
    const uri = `file://${encodeURI(join(home.project, name))}`;
    return { type: 'resource_link', name, uri } as const;
  };
  // This link skips encodeURI, so the name holds a bare `%`. As `%.t` is no valid escape, strict
  // decoding throws here, and the file is found only if the raw path is used then.
  const unescaped = { ...link('100.txt'), uri: `file://${join(home.project, '100%.txt')}` };
  server.addSteps({ text: 'Done.' });
  const question = { type: 'text', text: 'What is this?' } as const;
  await client.prompt(sessionId, [link('a.txt'), link('b c.txt'), unescaped, question]);
  // The very first request must hold all three texts: they are read before the model is asked, not
  // through tool calls.
  const told = server.requests[0]?.bodyText;
  expect(told).toContain('the first');
  expect(told).toContain('the second');
  expect(told).toContain('the third');
});

test('an answer that makes no sense is not taken for the words of the user', async () => {
  const { server, home } = scene;
  const questions: Frame[] = [];
  const client = await scene.connect({
    answer: question => {
      questions.push(question);
      return 'proceed_always_server';
    },
  });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(
    { toolCalls: [{ name: 'run_shell_command', arguments: { command: 'touch made' } }] },
    { text: 'Done.' },
  );
  await client.prompt(sessionId, 'Make it');
  expect(questions).toHaveLength(1);
  // The second request carries the result of the call. It may say that approval is missing, but
  // must not claim that the user decided so.
  expect(server.requests[1]?.lastMessage).toContain(
    'The call was not approved, so nothing was run',
  );
  expect(server.requests[1]?.lastMessage).not.toContain('The user');
});

test('a message that no model could take is refused, and the next one is answered', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  // This makes 19 × 100,000 = 1,900,000 characters.
  const log = 'a line of some log\n'.repeat(100_000);
  await expect(client.prompt(sessionId, log)).rejects.toThrow(/too long for test-model/);
  server.addSteps({ text: 'Here.' });
  await client.prompt(sessionId, 'Still there?');
  // The refusal is an error of the request and leaves no text among the messages.
  expect(client.text()).toBe('Here.');
});

test('a command that is cancelled ends as such', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Hello.' }, { text: 'Late.', hold: 'never' });
  await client.prompt(sessionId, 'Hello');
  const answer = client.prompt(sessionId, '/btw What was that?');
  // Cancelling before the second request is there would test a command that has not yet reached
  // the model.
  await server.waitForRequest(2);
  await client.cancel(sessionId);
  expect(await answer).toMatchObject({ stopReason: 'cancelled' });
});

test('what is mistyped among the rules is said in the first session, and a start alone uses nothing up', async () => {
  const { home } = scene;
  // Two different slips: an unknown key, and a rule under the right key that lacks its closing
  // bracket.
  const permissions = { denny: ['Read(keys)'], deny: ['Read(keys'] };
  home.write(join(home.tarnHome, 'settings.json'), { $version: 4, permissions });
  // This first start opens no session. If it already counted the warnings as shown, the second one
  // would stay silent.
  await (await scene.connect()).close();
  const client = await scene.connect();
  await client.newSession(home.project);
  const read = () => client.updates().map(({ content }) => content?.text ?? '');
  await vi.waitFor(() =>
    expect(read().join()).toMatch(/'permissions.denny' .* mean 'permissions.deny'/),
  );
  expect(read().join()).toContain('"Read(keys" does not count');
});
