import type { InputModalities } from '../../models/modelModalities.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import type { ThinkingParser } from './thinkingTags.ts';

/** What the conversion of one request and its answer has to know. */
export interface RequestContext {
  model: string;
  modalities: InputModalities;
  /** Keys of single media that the endpoint has refused. */
  refusedMedia?: ReadonlySet<string>;
  /** Media of tool results travel in a user message of their own. */
  splitToolMedia: boolean;
  toolResultContentFormat: 'parts' | 'string';
  startTime: number;
  /** How many contents the request held; ids of calls that came without one are built from it. */
  turn?: number;
  responseParsingOptions?: ResponseParsingOptions;
  /** Of one streamed answer. */
  taggedThinkingParser?: ThinkingParser;
}

export interface ResponseParsingOptions {
  /** The model writes its thinking into the answer, between tags. */
  taggedThinkingTags?: boolean;
}

export function createRequestContext(
  config: Pick<ContentGeneratorConfig, 'modalities' | 'splitToolMedia' | 'toolResultContentFormat'>,
  model: string,
  startTime: number,
): RequestContext {
  return {
    model,
    modalities: config.modalities ?? {},
    splitToolMedia: config.splitToolMedia ?? true,
    toolResultContentFormat: config.toolResultContentFormat ?? 'parts',
    startTime,
  };
}
