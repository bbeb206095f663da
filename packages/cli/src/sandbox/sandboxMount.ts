import { sep } from 'node:path';

export type SandboxMount =
  | { kind: 'bind'; from: string; to: string; isReadOnly: boolean }
  /** An empty folder that hides what lies there, but for what else is mounted in it. */
  | { kind: 'empty'; to: string };

export function readOnly(path: string): SandboxMount {
  return { kind: 'bind', from: path, to: path, isReadOnly: true };
}

export function writable(path: string): SandboxMount {
  return { kind: 'bind', from: path, to: path, isReadOnly: false };
}

/** In a container, what lies deeper is on top, whatever the order of the mounts. */
export function getDepth(path: string): number {
  return path.split(sep).length;
}
