/*
 * Turns JSON text into a script and throws at a member name it does not know, saying where it
 * stands and which names are possible there. It checks names and the outline, not the values: a
 * wrong type behind a known name gets through. The name tables at the end are tied by their type
 * to the interfaces of the script.
 */
import type {
  AnswerStep,
  ModelScript,
  ModelStep,
  RequestMatcher,
  ResponseStep,
  ScriptedToolCall,
} from './scriptTypes.ts';

/** Reads a script that somebody wrote as JSON. A misspelt name would silently change what it plays. */
export function readScript(json: string): ModelScript {
  const given: unknown = JSON.parse(json);
  // A bare list is short for an object that has nothing but steps.
  const script = Array.isArray(given) ? { steps: given } : given;
  if (!isScript(script)) throw new Error('A script is a list of steps, or an object with "steps".');
  return script;
}

/**
 * Returns false only when the outline is wrong. Faults further inside throw from here, as they can
 * name the step, counted from 1.
 */
function isScript(value: unknown): value is ModelScript {
  if (!isRecord(value) || !Array.isArray(value['steps'])) return false;
  checkNames(value, SCRIPT_NAMES, 'The script');
  for (const [at, step] of value['steps'].entries()) {
    const place = `Step ${at + 1}`;
    if (!isRecord(step)) throw new Error(`${place} is no object.`);
    // The presence of status decides the kind of step, so { "status": 500, "text": "x" } is
    // refused for its text.
    checkNames(step, 'status' in step ? RESPONSE_NAMES : ANSWER_NAMES, place);
    if (isRecord(step['when'])) checkNames(step['when'], MATCHER_NAMES, `"when" of step ${at + 1}`);
    // Takes a list as well as a single object; left out, it gives an empty loop.
    for (const call of [step['toolCalls'] ?? []].flat()) {
      if (isRecord(call)) checkNames(call, TOOL_CALL_NAMES, `A tool call of step ${at + 1}`);
    }
  }
  return true;
}

function checkNames(value: object, known: object, place: string): void {
  const unknown = Object.keys(value).find(name => !(name in known));
  if (unknown === undefined) return;
  throw new Error(`${place} has no "${unknown}"; it may have ${Object.keys(known).join(', ')}.`);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * Required makes optional members obligatory in the tables. A member added to an interface but not
 * to its table then fails the type check, instead of being refused when a script uses it.
 */
type NamesOf<T> = Record<keyof Required<T>, true>;

const SCRIPT_NAMES: NamesOf<ModelScript> = {
  steps: true,
  models: true,
  apiKey: true,
  strict: true,
};

const CONDITION_NAMES: NamesOf<Pick<ModelStep, 'when' | 'times' | 'hold' | 'delayMs'>> = {
  when: true,
  times: true,
  hold: true,
  delayMs: true,
};

const ANSWER_NAMES: NamesOf<AnswerStep> = {
  text: true,
  thoughts: true,
  toolCalls: true,
  pieces: true,
  finishReason: true,
  usage: true,
  usageWithFinish: true,
  splitBytes: true,
  ending: true,
  ...CONDITION_NAMES,
};

const RESPONSE_NAMES: NamesOf<ResponseStep> = {
  status: true,
  headers: true,
  body: true,
  isEndless: true,
  error: true,
  ...CONDITION_NAMES,
};

const TOOL_CALL_NAMES: NamesOf<ScriptedToolCall> = {
  name: true,
  arguments: true,
  fragmentLength: true,
  id: true,
  index: true,
  repeatHead: true,
};

const MATCHER_NAMES: NamesOf<RequestMatcher> = {
  model: true,
  path: true,
  system: true,
  lastMessage: true,
  body: true,
  tools: true,
  stream: true,
};
