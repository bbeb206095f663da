import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { GithubClient } from './githubClient.ts';

/**
 * Who has changed the text of a comment, issue or pull request last. Nothing when nobody has, or GitHub
 * doesn't tell. All who may write to a repository can put words into the mouths of others there.
 */
export async function findLastEditor(
  client: GithubClient,
  nodeId: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const body = { query: QUERY, variables: { id: nodeId } };
  const { data } = await client.request(PATH, { method: 'POST', body, signal });
  const node = readMember(readMember(data, 'data'), 'node');
  return readText(readMember(node, 'editor'), 'login');
}

/** Beside `/api/v3` on a server of one's own. */
const PATH = '/../graphql';
const QUERY = 'query($id: ID!) { node(id: $id) { ... on Comment { editor { login } } } }';
