/** Methods that the agent answers by itself, as it does for an editor that has started it. */
import {
  SET_PERMISSION_RULES_METHOD,
  SETTINGS_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS as STATUS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { OperatorRequiredError } from '../gates/mutationGate.ts';
import type { AcpCall, AcpMethod } from './acpCall.ts';

const LOOKS = [
  STATUS.workspaceMcp,
  STATUS.workspaceMcpResources,
  STATUS.workspaceMcpTools,
  STATUS.workspacePreflight,
  STATUS.workspaceProviders,
  STATUS.workspaceSkills,
  STATUS.workspaceTools,
];
/** They change the user's own files, and so what runs on his machine. */
const CHANGES = [...Object.values(SETTINGS_EXT_METHODS), SET_PERMISSION_RULES_METHOD];

export const AGENT_METHODS: Readonly<Record<string, AcpMethod>> = Object.fromEntries([
  ...LOOKS.map(method => [method, passOn(method)]),
  ...CHANGES.map(method => [method, passOn(method, { isStrict: true })]),
]);

function passOn(method: string, { isStrict = false } = {}): AcpMethod {
  return {
    kind: 'connection',
    async handle({ runtime, connection, params }: AcpCall) {
      if (isStrict && !connection.options.isOperator) throw new OperatorRequiredError();
      const { bridge, workspaceCwd } = runtime;
      if (bridge.agentPid === undefined) await bridge.preheat();
      return bridge.invokeWorkspaceCommand(method, { ...params, cwd: workspaceCwd });
    },
  };
}
