import type { ToolInvocation } from './toolBase.ts';

/** As it stands behind the name of the tool, which has said already that something is written. */
export function describeInvocation(invocation: Pick<ToolInvocation, 'getDescription'>): string {
  return invocation.getDescription().replace(/^Writing to /, '');
}
