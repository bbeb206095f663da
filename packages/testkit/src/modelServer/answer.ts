/*
 * Settles a scripted step into one list of pieces, and folds such a list back into whole text,
 * thoughts and tool calls. finishAnswer fixes everything the script left open: ids, finish reason
 * and usage. joinPieces goes the other way for callers that want no stream, and the usage guess
 * counts what it returns.
 */
import type { ContentPiece } from './protocol.ts';
import type {
  AnswerPiece,
  AnswerStep,
  ScriptedToolCall,
  ScriptedUsage,
  ToolCallFragment,
} from './scriptTypes.ts';

/** A step of the script with every choice made, the same for all protocols. */
export interface FinishedAnswer {
  id: string;
  pieces: AnswerPiece[];
  finishReason: string | null;
  usage: ScriptedUsage | undefined;
  usageWithFinish: boolean;
}

export function finishAnswer(
  step: AnswerStep,
  request: string,
  newId: () => string,
): FinishedAnswer {
  // Ids for calls are drawn from newId here, before the answer takes its own, so the order of
  // these statements decides who gets which id.
  const pieces: AnswerPiece[] = [
    ...asList(step.thoughts).map(thought => ({ thought })),
    ...asList(step.text).map(text => ({ text })),
    ...(step.toolCalls ?? []).flatMap((call, index) => toFragments(call, index, newId)),
    ...(step.pieces ?? []),
  ];
  // Looks at the finished pieces, so a call written directly in step.pieces counts as well.
  const callsTools = pieces.some(piece => 'toolCall' in piece);
  // A finish reason of null stays null and means none; undefined alone picks a default. Usage of
  // false drops the figures, undefined has them guessed.
  return {
    id: newId(),
    pieces,
    finishReason:
      step.finishReason === undefined ? (callsTools ? 'tool_calls' : 'stop') : step.finishReason,
    usage: step.usage === false ? undefined : (step.usage ?? guessUsage(request, pieces)),
    usageWithFinish: step.usageWithFinish ?? false,
  };
}

export interface WholeAnswer {
  text: string;
  thoughts: string;
  toolCalls: Required<Omit<ToolCallFragment, 'index'>>[];
}

/** Puts the pieces together for a client that wants the answer at once. */
export function joinPieces(pieces: AnswerPiece[]): WholeAnswer {
  const whole: WholeAnswer = { text: '', thoughts: '', toolCalls: [] };
  const callsByIndex = new Map<number, WholeAnswer['toolCalls'][number]>();
  for (const piece of pieces) {
    if ('text' in piece) whole.text += piece.text;
    if ('thought' in piece) whole.thoughts += piece.thought;
    if (!('toolCall' in piece)) continue;
    // A fragment with an id is matched by that id, one without by its index. A new id on a known
    // index therefore starts a second call, and later bare fragments of that index go to it.
    const { index = 0, id, name, arguments: text = '' } = piece.toolCall;
    let call = id ? whole.toolCalls.find(known => known.id === id) : callsByIndex.get(index);
    if (!call) {
      call = { id: id ?? '', name: '', arguments: '' };
      whole.toolCalls.push(call);
    }
    callsByIndex.set(index, call);
    // The name is replaced while arguments are appended, so a repeated head does no harm.
    call.name = name ?? call.name;
    call.arguments += text;
  }
  return whole;
}

export function isContent(piece: AnswerPiece): piece is ContentPiece {
  return 'text' in piece || 'thought' in piece || 'toolCall' in piece;
}

function toFragments(call: ScriptedToolCall, place: number, newId: () => string): AnswerPiece[] {
  const index = call.index ?? place;
  // A scripted null leaves the id out of the fragments altogether.
  const id = call.id === null ? undefined : (call.id ?? `call_${newId()}`);
  const head = { index, ...(id && { id }), name: call.name };
  const texts = cutArguments(call);
  // Empty text cut into fragments gives an empty list; the default still sends the head once.
  const [first = '', ...others] = texts;
  return [
    { toolCall: { ...head, arguments: first } },
    ...others.map(text => ({
      toolCall: { ...(call.repeatHead ? head : { index }), arguments: text },
    })),
  ];
}

/**
 * A list is taken as fragments already cut. Otherwise {"a":1} with a length of 3 becomes {"a then
 * ":1 then }. A length of 0 means uncut, which also keeps the loop from standing still.
 */
function cutArguments({ arguments: given = {}, fragmentLength }: ScriptedToolCall): string[] {
  if (Array.isArray(given)) return given;
  const text = typeof given === 'string' ? given : JSON.stringify(given);
  if (!fragmentLength) return [text];
  const fragments: string[] = [];
  for (let at = 0; at < text.length; at += fragmentLength) {
    fragments.push(text.slice(at, at + fragmentLength));
  }
  return fragments;
}

/** About four characters to a token, so that figures grow as a real conversation's do. */
function guessUsage(request: string, pieces: AnswerPiece[]): ScriptedUsage {
  // With no calls the list still adds the two characters of [], so the text Hello counts 7
  // characters and gives 2 tokens.
  const { text, thoughts, toolCalls } = joinPieces(pieces);
  const output = text + thoughts + JSON.stringify(toolCalls);
  return { input: Math.ceil(request.length / 4), output: Math.ceil(output.length / 4) };
}

function asList(texts: string | string[] | undefined): string[] {
  if (texts === undefined) return [];
  return typeof texts === 'string' ? [texts] : texts;
}
