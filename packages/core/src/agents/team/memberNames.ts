/** Names and colours of those who work in a team. */

/** Addresses the session that leads the team. No teammate may have it. */
export const LEADER_NAME = 'leader';

export const TEAMMATE_COLORS = [
  'cyan',
  'green',
  'yellow',
  'magenta',
  'blue',
  'red',
  'white',
  'gray',
] as const;

export interface TeamMember {
  /** Unique in the team. */
  name: string;
  agentId: string;
  color?: string;
  /** Milliseconds since 1970. */
  joinedAt: number;
  /** It changes nothing, and so never takes a task by itself. */
  readOnly?: boolean;
}

/** A name that can be a file and that people can type. Empty when nothing of it is left. */
export function sanitizeName(name: string): string {
  return name
    .normalize('NFKD')
    .replaceAll(/\p{M}/gu, '')
    .toLowerCase()
    .replaceAll(/[^a-z0-9_-]+/g, '-')
    .slice(0, MAX_NAME_LENGTH)
    .replaceAll(/^[-_]+|[-_]+$/g, '');
}

export const MAX_NAME_LENGTH = 64;

export function isLeaderName(name: string): boolean {
  return sanitizeName(name) === LEADER_NAME;
}

export function findMemberByName(
  members: readonly TeamMember[],
  name: string,
): TeamMember | undefined {
  const wanted = sanitizeName(toBareName(name));
  return members.find(member => member.name === wanted);
}

/** An agent's id may be its name, an at sign and something that makes it unique. */
export function toBareName(agentId: string): string {
  return agentId.split('@', 1)[0] ?? agentId;
}

/** Fails for a name that is taken, instead of making up another: the model has to choose one. */
export function generateUniqueTeammateName(base: string, members: readonly TeamMember[]): string {
  const name = sanitizeName(base);
  if (!name) {
    throw new Error(
      `Teammate name "${base}" sanitizes to an empty string. Choose a name with at least one alphanumeric character.`,
    );
  }
  if (name === LEADER_NAME) {
    throw new Error(
      `"${LEADER_NAME}" is reserved for the team leader. Choose a different teammate name.`,
    );
  }
  if (members.some(member => member.name === name)) {
    const existing = members.map(member => member.name).join(', ') || '<none>';
    throw new Error(
      `A teammate named "${name}" already exists in this team (existing: ${existing}). Choose a different name.`,
    );
  }
  return name;
}

export function assignTeammateColor(members: readonly TeamMember[]): string {
  const free = TEAMMATE_COLORS.find(color => !members.some(member => member.color === color));
  return free ?? TEAMMATE_COLORS[members.length % TEAMMATE_COLORS.length] ?? TEAMMATE_COLORS[0];
}
