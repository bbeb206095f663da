/** Creates tasks of a team and claims what it can get, at the same time as others of its kind. */
import { claimTask, createTask, listTasks } from '@tarn-code/core/agents/team/teamTasks';

const [team = '', name = ''] = process.argv.slice(2);
const created: string[] = [];
for (let count = 0; count < 10; count++) {
  created.push((await createTask(team, { subject: name, description: name })).id);
}
const claimed: string[] = [];
for (const { id } of await listTasks(team)) {
  if (await claimTask(team, id, name)) claimed.push(id);
}
process.stdout.write(`${JSON.stringify({ created, claimed })}\n`);
