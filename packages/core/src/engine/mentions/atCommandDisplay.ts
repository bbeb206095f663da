import { basename } from 'node:path';
import { readMember, readText } from '../../utils/json/members.ts';

/** Front ends show it as they show the call of a tool. */
export interface MentionDisplay {
  callId: string;
  name: string;
  description: string;
  status: 'Success' | 'Error';
  resultDisplay?: string;
}

/** How the files that were mentioned in a prompt are shown: as if a tool had read them. */
export function describeAtCommand(payload: unknown, nextCallId: () => string): MentionDisplay[] {
  const filesRead = readMember(payload, 'filesRead');
  const paths = Array.isArray(filesRead) ? filesRead.filter(path => typeof path === 'string') : [];
  if (readText(payload, 'status') === 'error') {
    return [
      {
        callId: nextCallId(),
        name: 'Read File(s)',
        description: 'Error attempting to read files',
        status: 'Error',
        resultDisplay:
          readText(payload, 'message') ?? `Error reading files (${paths.join(', ') || 'files'})`,
      },
    ];
  }
  if (paths.length === 0) {
    const description = 'Read File(s)';
    return [{ callId: nextCallId(), name: 'Read File', description, status: 'Success' }];
  }
  return paths.map(path => {
    const [name, description] = path.endsWith('/')
      ? ['Read Directory', `Read directory ${basename(path)}`]
      : ['Read File', `Read file ${basename(path)}`];
    return { callId: nextCallId(), name, description, status: 'Success' };
  });
}
