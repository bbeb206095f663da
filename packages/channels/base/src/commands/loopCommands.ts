import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getTarget } from '../inbound/envelope.ts';
import { formatLoopListLine, formatNextFireTime, lastLoopStatus } from '../loops/loopController.ts';
import type { ChannelLoop } from '../loops/loopRecord.ts';
import type { ChannelCommand } from './commandTable.ts';

export const LOOP_COMMAND: ChannelCommand = {
  name: 'loop',
  usage: 'add "<cron>" <prompt>',
  description: 'have a prompt run by itself at certain times; also list, inspect, cancel',
  refusal: 'Only authorized members can use loops in this shared session.',
  async run(host, envelope, args) {
    const { loops } = host;
    if (!loops) return 'Loops are not available.';
    const target = getTarget(envelope);
    const [, action = '', rest = ''] = /^(\S*)\s*([\s\S]*)$/.exec(args) ?? [];
    const [id = ''] = rest.split(/\s+/);
    const explain = (usage: string) => `Usage: ${host.prefixedCommand(usage)}`;
    switch (action.toLowerCase()) {
      case 'add': {
        const input = readLoopInput(rest);
        if (!input) return explain(ADD);
        return loops.create(target, input).catch(getErrorMessage);
      }
      case 'list':
        return loops.list(target).map(formatLoopListLine).join('\n') || 'No loops.';
      case 'inspect': {
        if (!id) return explain(INSPECT);
        const loop = loops.find(target, id);
        return loop ? describeLoop(loop) : `No loop ${id}.`;
      }
      case 'cancel':
        if (!id) return explain(CANCEL);
        return loops.cancel(target, id).catch(getErrorMessage);
      default:
        return `Usage: ${[ADD, '/loop list', INSPECT, CANCEL]
          .map(usage => host.prefixedCommand(usage))
          .join(' | ')}`;
    }
  },
};

/** Phones write typographic quotes. Without any, the first five words are the times. */
function readLoopInput(text: string): { cron: string; prompt: string } | undefined {
  const quoted = /^["“”„«']([^"“”„»']+)["“”„»']\s+([\s\S]+)$/.exec(text);
  const [, cron, prompt] = quoted ?? /^((?:[\d*][\d*/,-]*\s+){4}\S+)\s+([\s\S]+)$/.exec(text) ?? [];
  return cron && prompt ? { cron: cron.trim(), prompt: prompt.trim() } : undefined;
}

function describeLoop(loop: ChannelLoop): string {
  const { lastFinishedAt, lastError, lastResultPreview } = loop;
  return [
    `Loop ${loop.id}`,
    `Status: ${loop.enabled ? 'enabled' : 'disabled'}, last=${lastLoopStatus(loop)}`,
    `Cron: ${loop.cron}`,
    `Next: ${formatNextFireTime(loop)}`,
    `Runs: ${loop.runCount ?? 0}`,
    `Created by: ${loop.createdBy}`,
    `Created: ${loop.createdAt}`,
    ...(lastFinishedAt ? [`Last finished: ${lastFinishedAt}`] : []),
    ...(lastError ? [`Last error: ${lastError}`] : []),
    ...(lastResultPreview ? [`Last result: ${lastResultPreview}`] : []),
    `Prompt: ${loop.prompt}`,
  ].join('\n');
}

const ADD = '/loop add "<cron>" <prompt>';
const INSPECT = '/loop inspect <id>';
const CANCEL = '/loop cancel <id>';
