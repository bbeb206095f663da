import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { Changes } from '../parts/changes.ts';
import type { DaemonLink } from './daemonLink.ts';

export interface Workspace {
  id: string;
  cwd: string;
  name: string;
  isRemovable: boolean;
  isTrusted: boolean;
}

/** The projects of the daemon, and the one in which the next conversation begins. */
export class Workspaces extends Changes {
  all: readonly Workspace[] = [];
  private readonly link: DaemonLink;
  private asked = 0;
  private answered = 0;
  private chosenCwd = localStorage.getItem(KEY);

  constructor(link: DaemonLink) {
    super();
    this.link = link;
  }

  /** Nothing while the daemon hasn't answered yet. */
  get chosen(): Workspace | undefined {
    return this.all.find(({ cwd }) => cwd === this.chosenCwd) ?? this.all[0];
  }

  choose(cwd: string): void {
    this.chosenCwd = cwd;
    try {
      localStorage.setItem(KEY, cwd);
    } catch {
      // Full, or switched off by the user. It counts until the next reload.
    }
    this.announce();
  }

  async refresh(): Promise<readonly Workspace[]> {
    const { client, workspaceCwd } = this.link;
    const question = ++this.asked;
    const given = this.link.has('workspace_registration')
      ? (await client.listWorkspaces())['workspaces']
      : [{ cwd: workspaceCwd }];
    // An older answer that comes late knows nothing of a project that was just added.
    if (question < this.answered) return this.all;
    this.answered = question;
    const next = Array.isArray(given) ? given.flatMap(readWorkspace) : [];
    if (JSON.stringify(next) !== JSON.stringify(this.all)) {
      this.all = next;
      this.announce();
    }
    return this.all;
  }

  /** It is there again after a restart of the daemon. The next conversation begins in it. */
  async add(folder: string, displayName: string): Promise<void> {
    const added = await this.link.client.addWorkspace(folder, {
      persist: true,
      ...(displayName && { displayName }),
    });
    await this.refresh();
    this.choose(readText(added, 'cwd') ?? folder);
  }

  async rename({ id }: Workspace, displayName: string): Promise<void> {
    await this.link.client.renameWorkspace(id, displayName);
    await this.refresh();
  }

  /** Its files and its conversations stay where they are. */
  async remove({ id }: Workspace): Promise<void> {
    await new WorkspaceDaemonClient(this.link.client, id).remove();
    await this.refresh();
  }
}

function readWorkspace(given: unknown): Workspace[] {
  if (!isRecord(given)) return [];
  const cwd = readText(given, 'cwd');
  if (!cwd || (given['state'] ?? 'active') !== 'active') return [];
  return [
    {
      id: readText(given, 'workspaceId') ?? cwd,
      cwd,
      name: readText(given, 'displayName') || lastPart(cwd),
      isRemovable: given['removable'] === true,
      isTrusted: given['trusted'] !== false,
    },
  ];
}

/** The last part of its path, on any system. */
export function lastPart(cwd: string): string {
  return cwd.split(/[/\\]/).findLast(Boolean) ?? cwd;
}

const KEY = 'tarn-workspace';
