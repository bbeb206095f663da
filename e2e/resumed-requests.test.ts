/*
 * Closes a session, starts it again by its id, and checks that the first part of the next request
 * equals the last request before the break, once for each of two provider formats. A scripted
 * model first fills the conversation with a tool search, new skills, a background command and
 * later a summary, as these are the parts that a resumed process has to rebuild. `ask` runs one
 * prompt to its end, and `resume` puts a new process in the place of the old one and compares what
 * both sent.
 */
import { randomUUID } from 'node:crypto';
import type { ModelRequest } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { home, server as model, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';
import { StreamDriver } from './support/streamDriver.ts';

useModelAndHome({ git: false });

// The provider has the beginning of a request in its cache only when no byte of it has changed.
test.each(['openai', 'anthropic'])(
  'a resumed session goes on with the same bytes: %s',
  async type => {
    const env = type === 'openai' ? model.env : model.anthropicEnv;
    const args = ['-y', '--auth-type', type];
    const id = randomUUID();
    const writeSkill = (name: string) =>
      call('write_file', {
        file_path: `.tarn/skills/${name}/SKILL.md`,
        content: `---\nname: ${name}\ndescription: All about ${name}\n---\nRead this.\n`,
      });
    const command = 'echo BACK-AGAIN';
    model.addSteps(
      { when: isSummary, text: '<state_snapshot>Moss.</state_snapshot>' },
      { ...call('tool_search', { query: 'select:cron_list' }), thoughts: 'Which tool?' },
      call('cron_list'),
      DONE,
      // The next requests tell of a new skill, one beside results and one beside a prompt.
      writeSkill('moss'),
      call('run_shell_command', { command, is_background: true }),
      writeSkill('fern'),
      DONE,
    );
    // These are for the prompts after the scripted steps. There are more of them than such
    // prompts, so the exact number does not matter.
    for (let count = 0; count < 8; count++) model.addSteps(DONE);

    // `resume` assigns a new driver here, and `ask` reads the variable at each call, so later
    // prompts go to the new process.
    let session = new StreamDriver(home, [...args, '--session-id', id], env);
    const ask = async (prompt: string) => {
      session.prompt(prompt);
      expect(await session.result()).toMatchObject({ is_error: false });
    };
    const resume = async () => {
      expect(await session.close()).toMatchObject({ code: 0 });
      // This has to be read before the next prompt, since `findLast` then finds a newer request.
      const before = readConversation(findLast());
      session = new StreamDriver(home, [...args, '--resume', id], env);
      await ask('go on');
      const after = readConversation(findLast());
      // With 6 messages before and 8 after, the first 6 have to be equal, and so do the tools and
      // the system text.
      expect({ ...after, messages: after.messages.slice(0, before.messages.length) }).toEqual(
        before,
      );
      // If the new process had sent nothing, the same request would be found twice and the check
      // above would pass.
      expect(after.messages.length).toBeGreaterThan(before.messages.length);
      return before.messages.join('\n');
    };
    // Requests without tools and requests for a summary are not part of the conversation, so they
    // are passed over.
    const findLast = () =>
      model.requests.findLast(request => request.body.tools && !isSummary(request))!;

    await ask('look for the tool');
    await ask('write the skill');
    await ask('and then?');
    const said = await resume();
    for (const text of ['All about moss', 'fern', 'BACK-AGAIN']) expect(said).toContain(text);
    await ask('/compress');
    await ask('still there?');
    // After the compression the summary has to stand in the request, so this compares a history
    // that was replaced and not just extended.
    expect(await resume()).toContain('Moss.');
    await session.close();
  },
);

const isSummary = ({ system, lastMessage }: ModelRequest) =>
  `${system}${lastMessage}`.includes('You are condensing the conversation');

/** What the provider reads, without the marks that say up to where it keeps it. */
function readConversation({ bodyText }: ModelRequest) {
  const isMark = (name: string) => name === 'cache_control';
  // A reviver that returns undefined drops the key, at any depth. The messages become strings
  // again below, so even another order of their keys counts as a change.
  const { messages, tools, system } = JSON.parse(bodyText, (name, value) =>
    isMark(name) ? undefined : value,
  );
  return { tools, system, messages: messages.map((message: unknown) => JSON.stringify(message)) };
}
