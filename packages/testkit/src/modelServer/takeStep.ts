import type { Protocol } from './protocol.ts';
import type { ModelRequest, ModelStep, RequestMatcher } from './scriptTypes.ts';

/** Finds the step that answers a request, and takes it out of the script when it is used up. */
export function takeStep(
  steps: ModelStep[],
  request: ModelRequest,
  protocol: Protocol,
): ModelStep | undefined {
  const step =
    steps.find(({ when }) => when && fits(request, when, protocol)) ??
    steps.find(({ when }) => !when);
  if (step) useUp(steps, step);
  return step;
}

/**
 * For model lists, embeddings and probes: only a response whose `when` names a path is meant for them.
 * Others must not be used up by requests that the writer of a script never thinks of.
 */
export function takeResponseStep(
  steps: ModelStep[],
  request: ModelRequest,
  protocol: Protocol,
): ModelStep | undefined {
  const step = steps.find(
    ({ when, ...members }) =>
      'status' in members && typeof when === 'object' && when.path && fits(request, when, protocol),
  );
  if (step) useUp(steps, step);
  return step;
}

function useUp(steps: ModelStep[], step: ModelStep): void {
  const { times = 1 } = step;
  if (times === 'always') return;
  steps.splice(steps.indexOf(step), 1, ...(times > 1 ? [{ ...step, times: times - 1 }] : []));
}

function fits(
  request: ModelRequest,
  when: NonNullable<ModelStep['when']>,
  protocol: Protocol,
): boolean {
  if (typeof when === 'function') return when(request);
  const { tools, stream, ...texts } = when;
  if (tools !== undefined && tools !== protocol.offersTools(request)) return false;
  if (stream !== undefined && stream !== protocol.wantsStream(request)) return false;
  const found: Record<keyof typeof texts, string> = {
    model: request.body.model ?? '',
    path: request.path,
    system: request.system,
    lastMessage: request.lastMessage,
    body: request.bodyText,
  };
  return TEXT_MEMBERS.every(name => contains(found[name], texts[name]));
}

const TEXT_MEMBERS = [
  'model',
  'path',
  'system',
  'lastMessage',
  'body',
] as const satisfies readonly (keyof RequestMatcher)[];

function contains(text: string, wanted: string | undefined): boolean {
  if (wanted === undefined) return true;
  const pattern = /^\/(.+)\/([imsu]*)$/s.exec(wanted);
  return pattern ? new RegExp(pattern[1]!, pattern[2]).test(text) : text.includes(wanted);
}
