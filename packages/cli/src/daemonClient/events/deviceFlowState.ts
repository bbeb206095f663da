export interface DeviceFlowRecord {
  deviceFlowId: string;
  /** The last event that was applied. Ids count for one stream of one session. */
  lastSeenEventId?: number;
}

/** One flow for each provider. */
export interface DeviceFlowStates<Flow extends DeviceFlowRecord> {
  flows: Readonly<Record<string, Flow>>;
}

/** Nothing for an unknown flow, the same state for an event that was applied before. */
export function updateMatchingFlow<Flow extends DeviceFlowRecord>(
  state: DeviceFlowStates<Flow>,
  deviceFlowId: string,
  rawEventId: number | undefined,
  patch: (flow: Flow) => Flow,
): DeviceFlowStates<Flow> | undefined {
  const found = Object.entries(state.flows).find(([, flow]) => flow.deviceFlowId === deviceFlowId);
  if (!found) return undefined;
  const [providerId, flow] = found;
  const isStale = rawEventId !== undefined && rawEventId <= (flow.lastSeenEventId ?? 0);
  if (isStale) return state;
  return { ...state, flows: { ...state.flows, [providerId]: patch(flow) } };
}

/** Another session or another bus counts its events anew; else its news would be taken for old. */
export function forgetSeenEvents<Flow extends DeviceFlowRecord>(
  state: DeviceFlowStates<Flow>,
): DeviceFlowStates<Flow> {
  const flows = Object.entries(state.flows).map(([providerId, { lastSeenEventId: _, ...flow }]) => [
    providerId,
    flow,
  ]);
  return { ...state, flows: Object.fromEntries(flows) };
}
