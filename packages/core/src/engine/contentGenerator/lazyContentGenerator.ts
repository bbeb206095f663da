import type {
  ContentGenerator,
  EmbedContentRequest,
  EmbedContentResponse,
  GenerateContentRequest,
  GenerateContentResponse,
} from './contentGenerator.ts';

/** Creates the real generator when it is first needed, once for all callers. */
export class LazyContentGenerator implements ContentGenerator {
  private readonly loader: () => Promise<ContentGenerator>;
  private generatorPromise: Promise<ContentGenerator> | undefined;
  /** Only a preload has asked for the generator so far. */
  private preloadedOnly = false;

  constructor(loader: () => Promise<ContentGenerator>) {
    this.loader = loader;
  }

  preload(): Promise<ContentGenerator> {
    if (!this.generatorPromise) this.preloadedOnly = true;
    return this.getGenerator();
  }

  /** Forgets a preload that came too early, such as before the proxy was known. */
  resetPreload(): void {
    if (!this.preloadedOnly) return;
    this.preloadedOnly = false;
    this.generatorPromise = undefined;
  }

  async generateContent(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<GenerateContentResponse> {
    return (await this.use()).generateContent(request, userPromptId);
  }

  async generateContentStream(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<AsyncIterable<GenerateContentResponse>> {
    return (await this.use()).generateContentStream(request, userPromptId);
  }

  async embedContent(request: EmbedContentRequest): Promise<EmbedContentResponse> {
    return (await this.use()).embedContent(request);
  }

  private use(): Promise<ContentGenerator> {
    this.preloadedOnly = false;
    return this.getGenerator();
  }

  private getGenerator(): Promise<ContentGenerator> {
    this.generatorPromise ??= this.loader();
    return this.generatorPromise;
  }
}
