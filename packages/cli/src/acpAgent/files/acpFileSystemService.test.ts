import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { StandardFileSystemService } from '@tarn-code/core/files/fileSystemService';
import { afterEach, expect, test } from 'vitest';
import type { AcpClient } from '../acpClient.ts';
import { AcpFileSystemService } from './acpFileSystemService.ts';

const root = mkdtempSync(join(tmpdir(), 'tarn-acp-files-'));
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('a new file of the agent itself never goes to the editor, which knows only its project', async () => {
  mkdirSync(join(root, 'project'), { recursive: true });
  const written: string[] = [];
  const client = {
    async request(_method: string, { path }: { path: string }) {
      written.push(path);
      return {};
    },
  } as unknown as AcpClient;
  const files = new AcpFileSystemService(
    client,
    'session',
    { writeTextFile: true },
    new StandardFileSystemService(),
    { localReadRoots: [join(root, 'plans')] },
  );
  const plan = join(root, 'plans', 'new.md');
  const source = join(root, 'project', 'new.ts');
  mkdirSync(join(root, 'plans'));
  for (const path of [plan, source]) await files.writeTextFile({ path, content: 'text' });
  expect(written).toEqual([source]);
  expect(readFileSync(plan, 'utf8')).toBe('text');
});
