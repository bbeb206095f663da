/** Decides in mode `auto` what would wait for the user in the default one. */
import { createHash } from 'node:crypto';
import type { Config } from '../../config/config.ts';
import type { AutoModeDenialState } from '../../config/valueTypes.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { getTypedPrompts } from '../../engine/conversation/typedPrompts.ts';
import { normalizeMonitorCommand } from '../../shell/commands/monitorCommand.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { canonicalJsonStringify } from '../../utils/json/safeJson.ts';
import type { PermissionFlowResult } from '../permissionFlow.ts';
import type { AutoModeJudge } from '../toolCallGate.ts';
import { classifyToolCall } from './classifier.ts';
import {
  type DenialFallbackReason,
  extractLastUserPrompt,
  formatDenialFallbackMessage,
  recordAllow,
  recordBlock,
  recordUnavailable,
  shouldFallback,
} from './denialTracking.ts';
import { isDestructiveCommand } from './destructiveCommands.ts';
import { shouldForceAutoModeReviewForAllow } from './protectedCommands.ts';

type Verdict = Awaited<ReturnType<AutoModeJudge>>;

const UNAVAILABLE_MESSAGE = 'Auto mode could not judge this action. Review it manually.';

export async function evaluateAutoMode(
  config: Config,
  { name, args, invocation }: Parameters<AutoModeJudge>[0],
  flow: PermissionFlowResult,
  signal: AbortSignal,
): Promise<Verdict> {
  if (flow.pmForcedAsk) return { kind: 'ask' };
  const change = (update: (state: AutoModeDenialState) => AutoModeDenialState) => {
    const before = config.getAutoModeDenialState();
    const after = update(before);
    if (after !== before) config.setAutoModeDenialState(after);
  };
  const fingerprint = getFingerprint(name, args, config.getTargetDir());
  const { command, filePath, cwd } = flow.pmCtx;

  const objection = command && (await findObjection(config, name, command, cwd));
  if (objection) {
    // "Use manual approval" must lead somewhere.
    const { pendingManualRetryFingerprint: pending } = config.getAutoModeDenialState();
    if (pending === fingerprint) return askUser('classifier_blocked_retry', objection);
    change(state => recordBlock(state, fingerprint));
    return createRefusal(objection);
  }

  const isAllowed = flow.finalPermission === 'allow' && invocation.canAutoApproveOnAllow();
  const context = { toolName: name, filePath, command, cwd };
  if (isAllowed && !shouldForceAutoModeReviewForAllow(context, config.getTargetDir())) {
    return { kind: 'run' };
  }

  const decision = shouldFallback(config.getAutoModeDenialState(), fingerprint);
  if (decision.fallback) return askUser(decision.reason, lastReasons.get(config));

  const { shouldBlock, unavailable, reason } = await classifyToolCall(config, name, args, signal);
  signal.throwIfAborted();
  if (unavailable) {
    change(recordUnavailable);
    return {
      kind: 'ask',
      fallback: { reason: 'classifier_unavailable', message: UNAVAILABLE_MESSAGE },
    };
  }
  if (!shouldBlock) {
    change(state => recordAllow(state, fingerprint));
    return { kind: 'run' };
  }
  change(state => recordBlock(state, fingerprint));
  lastReasons.set(config, reason);
  return createRefusal(reason || 'It goes beyond what the user has asked for.');
}

async function findObjection(
  config: Config,
  name: string,
  command: string,
  cwd: string | undefined,
): Promise<string | undefined> {
  const line =
    name === ToolNames.MONITOR ? normalizeMonitorCommand(command).safetyCommand : command;
  const messages = getTypedPrompts(config).map(
    (text): Content => ({ role: 'user', parts: [{ text }] }),
  );
  const prompt = extractLastUserPrompt(messages);
  return (await isDestructiveCommand(line, prompt, cwd ?? config.getTargetDir()))?.reason;
}

/** One exact action. */
function getFingerprint(name: string, args: Record<string, unknown>, folder: string): string {
  return createHash('sha256')
    .update(canonicalJsonStringify([name, args, folder]))
    .digest('hex');
}

function askUser(reason: DenialFallbackReason, classifierReason: string | undefined): Verdict {
  const message = formatDenialFallbackMessage(reason, classifierReason);
  return { kind: 'ask', fallback: { reason, message } };
}

function createRefusal(reason: string): Verdict {
  const message = `Auto mode did not let this call through: ${reason}`;
  return { kind: 'refuse', message, deniedByAutoMode: reason };
}

/** For the question that the user gets instead of the next refusal. */
const lastReasons = new WeakMap<Config, string>();
