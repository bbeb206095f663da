import type { Config } from '../../config/config.ts';
import { runInInteractionSpan } from '../../telemetry/tracing/tracing.ts';
import type { ConversationEnd, ConversationEvent, RunningPrompt } from './conversation.ts';
import { joinTexts } from './typedPrompts.ts';

/** Runs a prompt where traces can follow it. They hear its events first, if there are any traces. */
export async function runInPromptSpan(
  config: Config,
  { id, request }: RunningPrompt,
  tell: (event: ConversationEvent) => void,
  run: (tell: (event: ConversationEvent) => void) => Promise<ConversationEnd>,
): Promise<ConversationEnd> {
  const { parts, displayText, model } = request;
  // Else a short run would be over before its trace could begin.
  await config.telemetry?.started;
  const describe = () => ({
    promptId: id,
    messageType: describeKind(request, config.getExperimentalZedIntegration()),
    model: model ?? config.getModel(),
    prompt: displayText ?? (typeof parts === 'function' ? '' : joinTexts(parts)),
  });
  return await runInInteractionSpan(config, describe, observe => {
    const tellAll = (event: ConversationEvent) => {
      observe?.(event);
      tell(event);
    };
    return run(observe ? tellAll : tell);
  });
}

/** What has opened the turn. */
function describeKind(
  { kind = 'prompt', news }: RunningPrompt['request'],
  isFromEditor: boolean,
): string {
  if (news?.[0]) return news[0].kind;
  if (kind !== 'prompt') return kind;
  return isFromEditor ? 'acp_prompt' : 'userQuery';
}
