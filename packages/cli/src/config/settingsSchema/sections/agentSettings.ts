import { choice, flag, list, map, section, text } from '../settingDefinition.ts';

export const agentSettings = section(
  'Agents',
  'Subagents and messages between sessions.',
  {
    crossSessionMessaging: flag(
      'Messages between sessions',
      'Let running sessions write messages.',
      {
        default: false,
        requiresRestart: true,
      },
    ),
    crossSessionInbound: choice<'accept' | 'hold' | 'refuse'>(
      'Inbound messages',
      'What happens to a message of another session.',
      [
        { value: 'accept', label: 'Accept' },
        { value: 'hold', label: 'Hold for review' },
        { value: 'refuse', label: 'Refuse' },
      ],
      { strictness: inboundStrictness },
    ),
    crossSessionHeldExpiry: text(
      'Held messages',
      'How long a held message waits: "15m", "1h", "24h" or "never".',
    ),
    builtin: section('Built-in agents', 'Models of the agents that come along.', {
      exploreModel: text('Explore model', 'The model of the agent that looks around.'),
    }),
    modelGrades: map<string>('Model grades', 'Names such as "fast", each for one model.'),
    allowedGrades: list('Allowed grades', 'Grades that the model may choose for a subagent.'),
    maxParallelAgentsByModel: map<number>('Parallel agents', 'Agents at a time, by model.'),
    arena: section('Arena', 'Several models at the same task.', {
      worktreeBaseDir: text('Arena folder', 'Where the worktrees lie.'),
      preserveArtifacts: flag('Keep results', 'Keep the worktrees afterwards.'),
    }),
  },
  { undocumented: true },
);

/** Without the setting some messages are held and some accepted, which lies in between. */
function inboundStrictness(value: unknown): number {
  const rank = ['accept', 'unset', 'hold', 'refuse'].indexOf(String(value ?? 'unset'));
  return rank === -1 ? 1 : rank;
}
