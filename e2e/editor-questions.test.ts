/** Questions in an editor that another answer has settled already. */
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { DONE } from './support/steps.ts';

const scene = useAcpScene();

test('who allows all edits is not asked about the next one', async () => {
  const { server, home } = scene;
  home.write('a.txt', 'one\ntwo\n');
  // Each question is kept, so that the test can count how often the user was really asked.
  const questions: Frame[] = [];
  const client = await scene.connect({
    answer: question => {
      questions.push(question);
      return 'proceed_always';
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const file_path = join(home.project, 'a.txt');
  const edit = (old_string: string, new_string: string) => ({
    name: 'edit',
    arguments: { file_path, old_string, new_string },
  });
  // Both edits stand in one reply of the model, so the second call has already been made when the
  // first is answered.
  server.addSteps(
    { toolCalls: [{ name: 'read_file', arguments: { file_path } }] },
    { toolCalls: [edit('one', '1'), edit('two', '2')] },
    DONE,
  );
  await client.prompt(sessionId, 'Write digits');
  // One question for two edits means that the first answer covered the second. The file shows that
  // the second edit was also carried out, not just dropped.
  expect(questions).toHaveLength(1);
  expect(home.read('a.txt')).toBe('1\n2\n');
});

test('a mode that needs no answer answers the open question', async () => {
  const { server, home } = scene;
  let isAsked = false;
  const client = await scene.connect({
    // The client notes the question but gives no answer, so only the change of mode below can let
    // the command run.
    answer: () => {
      isAsked = true;
      return undefined;
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const command = 'echo yes > ran';
  server.addSteps({ toolCalls: [{ name: 'run_shell_command', arguments: { command } }] }, DONE);
  // This is not awaited yet: the turn cannot end while the question is open, and waiting here
  // would never reach the change of mode.
  const turn = client.prompt(sessionId, 'Run it');
  await client.waitFor(() => isAsked);
  await client.request('session/set_mode', { sessionId, modeId: 'yolo' });
  expect(await turn).toMatchObject({ stopReason: 'end_turn' });
  expect(home.read('ran')).toBe('yes\n');
});

test('a command that is too long for a title can be read to its end', async () => {
  const { server, home } = scene;
  const questions: Frame[] = [];
  const client = await scene.connect({
    answer: question => {
      questions.push(question);
      return 'cancel';
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const command = `npm test ${'a'.repeat(200)}\r\ntouch made`;
  server.addSteps({ toolCalls: [{ name: 'run_shell_command', arguments: { command } }] }, DONE);
  await client.prompt(sessionId, 'Run it');
  // The carriage return has to appear as the two characters \r, while the line feed stays a real
  // line break. So the second line reads "touch made" and is not hidden behind the 200 letters.
  const text = `\`\`\`\n${command.replace('\r', '\\r')}\n\`\`\``;
  expect(questions).toMatchObject([{ toolCall: { content: [{ content: { text } }] } }]);
});
