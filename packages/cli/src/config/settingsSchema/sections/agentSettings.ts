/*
 * Declares the settings for subagents and for messages between sessions, together with the two
 * checks they need. Both checks go into the table as functions, which run when a value is judged
 * and not while the section is built.
 */
import { choice, flag, list, map, onlyTo, section, text } from '../settingDefinition.ts';

/**
 * Typed as unknown so that `includes` takes a raw value of any type. It has to stand above the
 * section, which joins it into a text while the module loads.
 */
const HELD_EXPIRIES: readonly unknown[] = ['15m', '1h', '24h', 'never'];

export const agentSettings = section('Agents', 'Subagents and messages between sessions.', {
  crossSessionMessaging: flag('Messages between sessions', 'Let running sessions write messages.', {
    default: false,
    requiresRestart: true,
    strictness: onlyTo(false, false),
  }),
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
    {
      default: '1h',
      // The match is exact: "1h" passes, "1H" and "60m" do not.
      accepts: value => HELD_EXPIRIES.includes(value),
      accepted: `one of "${HELD_EXPIRIES.join('", "')}"`,
    },
  ),
  builtin: section('Built-in agents', 'Models of the agents that come along.', {
    exploreModel: text('Explore model', 'The model of the agent that looks around.'),
  }),
  modelGrades: map<string>(
    'Model grades',
    'Names such as "fast", each for one model, that the file of an agent may give.',
    {
      entries: 'texts',
    },
  ),
  allowedGrades: list(
    'Allowed grades',
    'The only grades that count, if some are listed. Agents of another grade work with the model of the session.',
  ),
  maxParallelAgentsByModel: map<number>(
    'Parallel agents',
    'How many agents may work in the background at a time, by model.',
    { entries: 'numbers' },
  ),
  arena: section('Arena', 'Several models at the same task.', {
    worktreeBaseDir: text('Arena folder', 'Where the worktrees lie.', {
      default: '~/.tarn/arena',
      workspaceRestricted: true,
    }),
    preserveArtifacts: flag('Keep results', 'Keep the worktrees afterwards.'),
  }),
});

/** Without the setting some messages are held and some accepted, which lies in between. */
function inboundStrictness(value: unknown): number {
  // The position is the rank, from 0 for the loosest: "accept" gives 0, null or undefined 1,
  // "hold" 2 and "refuse" 3.
  const rank = ['accept', 'unset', 'hold', 'refuse'].indexOf(String(value ?? 'unset'));
  // An unknown value ranks like an unset one. Left at -1, it would count as looser than "accept".
  return rank === -1 ? 1 : rank;
}
