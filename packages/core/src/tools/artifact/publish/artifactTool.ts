/*
 * Offers the model a tool that turns an HTML fragment into a page and answers with its address. A
 * call is first validated and then becomes an invocation, which cleans the title once and uses
 * that form in the prompt, the page and the result. Unless the publisher is the local one,
 * permission defaults to asking, and the prompt names the target. Execution settles the id, wraps
 * the fragment, hands the page to a publisher and describes the outcome. The prompt and the
 * execution each create their own publisher from the configuration, so they share nothing else.
 */
import { randomBytes } from 'node:crypto';
import type { Config } from '../../../config/config.ts';
import { describeFetchError } from '../../../utils/network/fetchGuard.ts';
import { defineTool } from '../../base/defineTool.ts';
import { BaseToolInvocation, StructuredToolError } from '../../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../../base/toolNames.ts';
import { createFailure } from '../../base/toolResults.ts';
import {
  type InfoConfirmationDetails,
  Kind,
  type PermissionDecision,
  ToolErrorType,
  type ToolResult,
} from '../../base/toolTypes.ts';
import {
  ARTIFACT_PAGE_TITLE_MAX,
  frameArtifactHtml,
  sanitizeArtifactTitle,
  wrapArtifactHtml,
} from './pageWrapper.ts';
import { createArtifactPublisher } from './publishers.ts';

export interface ArtifactParams {
  title: string;
  html: string;
  id?: string;
}

const MAX_PAGE_BYTES = 2 * 1024 * 1024;
/**
 * The id becomes the name of a folder or part of a key, so neither a slash nor a dot may get into
 * it.
 */
const ID_PATTERN = '^[A-Za-z0-9_-]{1,64}$';

const DESCRIPTION = `Publishes a page that you have made and gives its address, for results that are better looked at than read: a report with charts, a comparison, a small tool. For a file that belongs to the project, use ${ToolNames.WRITE_FILE}.

- Give the content of \`<body>\`, styles and scripts included, at most 2 MB. The page can load nothing from elsewhere: images as \`data:\` addresses, no libraries.
- To change a page, publish it again with its id; the address stays the same.`;

const SCHEMA = {
  type: 'object',
  properties: {
    title: {
      type: 'string',
      minLength: 1,
      maxLength: ARTIFACT_PAGE_TITLE_MAX,
      description: 'What the page is about.',
    },
    html: { type: 'string', minLength: 1, description: 'What stands between the body tags.' },
    id: {
      type: 'string',
      pattern: ID_PATTERN,
      description: 'The id of a page that this one replaces. A new page gets its own.',
    },
  },
  required: ['title', 'html'],
  additionalProperties: false,
};

export const ArtifactTool = defineTool<ArtifactParams>({
  name: ToolNames.ARTIFACT,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  // Gives the message for the model, or null when nothing is wrong. A title can meet the schema's
  // minimum length and still be blank: a single zero-width space has length 1, but nothing is left
  // of it after sanitizing.
  validate({ title, html }) {
    // Counts bytes of UTF-8, not characters, so "é" takes two. Only the fragment is measured; the
    // page wrapped around it comes on top.
    if (Buffer.byteLength(html) > MAX_PAGE_BYTES) return 'html must not be larger than 2 MB.';
    return sanitizeArtifactTitle(title) === '' ? 'title must not be blank.' : null;
  },
  toAutoClassifierInput(params) {
    return params;
  },
  invoke: (params, config) => new ArtifactInvocation(config, params),
});

class ArtifactInvocation extends BaseToolInvocation<ArtifactParams> {
  private readonly config: Config;
  private readonly title: string;

  constructor(config: Config, params: ArtifactParams) {
    super(params);
    this.config = config;
    this.title = sanitizeArtifactTitle(params.title);
  }

  getDescription(): string {
    return this.title;
  }

  /** A page that stays on this machine gives nothing away. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    return this.config.getArtifactPublisherKind() === 'local' ? 'allow' : 'ask';
  }

  override async getConfirmationDetails(_signal: AbortSignal): Promise<InfoConfirmationDetails> {
    const target = this.findTarget();
    return {
      type: 'info',
      title: 'Confirm Publishing',
      prompt: `Publish the page "${this.title}"${target ? ` to ${target}` : ''}`,
      // Others will read all of it, and not only its title.
      script: this.params.html,
      permissionRules: [ToolDisplayNames.ARTIFACT],
      onConfirm: async () => {},
    };
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { title } = this;
    // A given id replaces the page that has it; without one, the random end of a new id keeps
    // pages with equal titles apart.
    const id = this.params.id ?? createId(title);
    const isLocal = this.config.getArtifactPublisherKind() === 'local';
    // The choice must follow the same kind that the publisher is created from, since a local page
    // is opened as a file and needs the frame.
    const wrap = isLocal ? frameArtifactHtml : wrapArtifactHtml;
    const html = wrap(this.params.html, title);
    try {
      const { url, filePath } = await createArtifactPublisher(this.config).publish({
        id,
        html,
        signal,
      });
      const artifact = {
        kind: 'html',
        storage: 'published',
        title,
        url,
        managedId: id,
        mimeType: 'text/html',
        sizeBytes: Buffer.byteLength(html),
      };
      const file = filePath ? `\nFile: ${filePath}` : '';
      // The id goes back to the model so that it can publish a change under the same address. In
      // the link, brackets and backslashes of the title are escaped: "a]b" becomes "a\]b", or the
      // link's text would end too early.
      return {
        llmContent: `Published "${title}".\nURL: ${url}\nid: ${id}${file}`,
        returnDisplay: `[${title.replace(/[\\[\]]/g, '\\$&')}](<${url}>)`,
        artifacts: [artifact],
      };
    } catch (error) {
      // A cancelled call throws the reason of the abort; other errors become a failed result that
      // the model can read.
      signal.throwIfAborted();
      const message = `The page was not published. ${describeFetchError(error)}`;
      return createFailure(message, ToolErrorType.EXECUTION_FAILED);
    }
  }

  /** Absent: the page can't be published, so the user is not asked about it. */
  private findTarget(): string | undefined {
    // Both steps can throw: creating the publisher for an unknown kind, describing the target for
    // a missing setting.
    try {
      return createArtifactPublisher(this.config).describeTarget();
    } catch (error) {
      throw new StructuredToolError(describeFetchError(error), ToolErrorType.EXECUTION_FAILED);
    }
  }
}

/**
 * Makes a readable id: "Café 2024!" is split into base letters and accents, each run of other
 * characters becomes one hyphen, and "cafe-2024" plus eight hex digits remains. A title without
 * Latin letters or digits gives "page". The length is at most 40 + 1 + 8 = 49, within the 64 that
 * the id pattern allows.
 */
function createId(title: string): string {
  const words = title
    .normalize('NFKD')
    .replace(/[^A-Za-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase();
  return [words.slice(0, 40) || 'page', randomBytes(4).toString('hex')].join('-');
}
