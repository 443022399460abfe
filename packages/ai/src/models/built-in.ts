/*
 * Loads the library in small steps: first its shared modules, then one module per provider, from
 * which it gathers the providers in listed order. What the shared modules export is thrown away;
 * importing them ahead means that whatever a provider module needs of them is already loaded,
 * which keeps its own step shorter.
 */
import type { Provider } from '@earendil-works/pi-ai';

/** The library itself has no better border than these. */
const LIBRARY = [
  () => import('@earendil-works/pi-ai/models'),
  () => import('@earendil-works/pi-ai/utils/validation'),
  () => import('@earendil-works/pi-ai'),
];

/**
 * Each entry is a function, so its import starts only when inPieces calls it. Promises in their
 * place would all begin to load at once.
 */
const PROVIDERS: (() => Promise<Provider>)[] = [
  async () => (await import('@earendil-works/pi-ai/providers/anthropic')).anthropicProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/deepseek')).deepseekProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/github-copilot')).githubCopilotProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/google')).googleProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/groq')).groqProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/kimi-coding')).kimiCodingProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/minimax-cn')).minimaxCnProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/minimax')).minimaxProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/mistral')).mistralProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/moonshotai-cn')).moonshotaiCnProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/moonshotai')).moonshotaiProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/openai')).openaiProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/openrouter')).openrouterProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/xai')).xaiProvider(),
  async () => (await import('@earendil-works/pi-ai/providers/zai')).zaiProvider(),
];

/**
 * Runs the loaders strictly one after another. The first one that fails rejects the whole call,
 * and the pieces gathered until then are lost.
 */
async function inPieces<Piece>(load: readonly (() => Promise<Piece>)[]): Promise<Piece[]> {
  const pieces: Piece[] = [];
  for (const next of load) {
    pieces.push(await next());
    // A timer lets the event loop turn to other work between two pieces; awaiting a settled
    // promise would only queue a microtask and let nobody else in.
    await new Promise((done) => setTimeout(done));
  }
  return pieces;
}

/**
 * The library's own providers. It loads hundreds of files, which in one go would hold up everybody else for whom this
 * thread works.
 */
export async function builtInProviders(): Promise<Provider[]> {
  await inPieces<unknown>(LIBRARY);
  return inPieces(PROVIDERS);
}
