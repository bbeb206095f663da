/*
 * Joins the general content-generator interface to one endpoint. The configuration picks a
 * provider, a pipeline is built around it once, and both kinds of generation go through that
 * pipeline. Embeddings borrow only its client, so the adaptations and repeated tries of the
 * pipeline don't apply to them.
 */
import type {
  ContentGenerator,
  EmbedContentRequest,
  EmbedContentResponse,
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { ContentGenerationPipeline } from './pipeline.ts';
import type { ProviderHost } from './provider/defaultProvider.ts';
import { selectProvider } from './provider/selectProvider.ts';

/** Serves all endpoints that speak the OpenAI chat-completions protocol. */
export class OpenAIContentGenerator implements ContentGenerator {
  private readonly pipeline: ContentGenerationPipeline;

  constructor(config: ContentGeneratorConfig, owner: ProviderHost) {
    this.pipeline = new ContentGenerationPipeline({
      contentGeneratorConfig: config,
      provider: selectProvider(config, owner),
    });
  }

  generateContent(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<GenerateContentResponse> {
    return this.pipeline.execute(request, userPromptId);
  }

  generateContentStream(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<AsyncIterable<GenerateContentResponse>> {
    return this.pipeline.executeStream(request, userPromptId);
  }

  async embedContent({ model, contents }: EmbedContentRequest): Promise<EmbedContentResponse> {
    const { data = [] } = await this.pipeline.client.post<WireEmbeddings>('/embeddings', {
      body: { model, input: contents },
    });
    // Servers may answer in any order.
    const byIndex = new Map(data.map(entry => [entry.index, entry.embedding]));
    return {
      embeddings: contents.map((_text, index) => {
        const values = byIndex.get(index);
        // Results stand in the order of the texts, so a gap would shift the rest or leave a hole;
        // one missing vector therefore fails the whole call. The message counts from one: index 0
        // is text 1. An answer without `data` ends here too, unless no texts were given.
        if (!values) throw new Error(`The provider sent no embedding for text ${index + 1}.`);
        return { values };
      }),
    };
  }
}

interface WireEmbeddings {
  data?: Array<{ index: number; embedding: number[] }>;
}
