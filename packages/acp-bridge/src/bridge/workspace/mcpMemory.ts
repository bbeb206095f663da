/** A document about a state, as the agent writes it. */
export type StatusDocument = Record<string, unknown>;

/** The last that an agent has told of the tool servers, by their names. */
export interface WorkspaceMcpMemory {
  status: StatusDocument | undefined;
  readonly tools: Map<string, StatusDocument>;
  readonly resources: Map<string, StatusDocument>;
}

export function createMcpMemory(): WorkspaceMcpMemory {
  return { status: undefined, tools: new Map(), resources: new Map() };
}
