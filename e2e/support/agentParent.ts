// A program that has an agent. When it is told to end, it does so at once.
import { type AgentChildOptions, startAgentChild } from '@tarn-code/acp-bridge/process/agentChild';

const options: Pick<AgentChildOptions, 'entryScript'> = JSON.parse(process.argv[2] ?? '{}');
const cwd = process.cwd();

const agent = await startAgentChild({
  cwd,
  env: process.env,
  handlers: {
    'session/request_permission': () => ({
      outcome: { outcome: 'selected', optionId: 'proceed_once' },
    }),
  },
  ...options,
});
process.once('SIGTERM', () => {
  agent.killSync();
  process.exit(0);
});
console.log(agent.pid);

const session = { cwd, mcpServers: [] };
const { sessionId } = await agent.request<{ sessionId: string }>('session/new', session);
await agent.request('session/prompt', { sessionId, prompt: [{ type: 'text', text: 'Go' }] });
// Stays until it is told to end.
setInterval(() => {}, 1_000);
