/*
 * Shapes the three records of a task given to several models: the start, the end of one agent's
 * work and the end of the whole session. The start is a class made by defineEvent, while the two
 * ends are plain objects from functions, so instanceof can pick out only the first. All three
 * carry arena_session_id, the one key by which they can be joined.
 */
import { defineEvent, stamp } from './defineEvent.ts';

/** Several models begin to work on the same task. */
export const ArenaSessionStartedEvent = defineEvent(
  'arena_session_started',
  (fields: { arena_session_id: string; model_ids: readonly string[]; task_length: number }) =>
    fields,
);
export type ArenaSessionStartedEvent = InstanceType<typeof ArenaSessionStartedEvent>;

/**
 * The stamp is spread first, so that the record begins with its name and time like those of
 * defineEvent. The counts are copied as given: nothing here adds successful and failed calls up to
 * tool_calls.
 */
export function makeArenaAgentCompletedEvent(fields: {
  arena_session_id: string;
  agent_session_id: string;
  agent_model_id: string;
  status: string;
  duration_ms: number;
  rounds: number;
  total_tokens: number;
  input_tokens: number;
  output_tokens: number;
  tool_calls: number;
  successful_tool_calls: number;
  failed_tool_calls: number;
}) {
  return { ...stamp('arena_agent_completed'), ...fields };
}
export type ArenaAgentCompletedEvent = ReturnType<typeof makeArenaAgentCompletedEvent>;

export function makeArenaSessionEndedEvent(fields: {
  arena_session_id: string;
  status: string;
  duration_ms: number;
  /**
   * When the key is left out, the spread adds none; a key given as undefined stays in the record
   * with that value.
   */
  display_backend?: string;
  agent_count: number;
  completed_agents: number;
  failed_agents: number;
  cancelled_agents: number;
  winner_model_id?: string;
}) {
  return { ...stamp('arena_session_ended'), ...fields };
}
export type ArenaSessionEndedEvent = ReturnType<typeof makeArenaSessionEndedEvent>;
