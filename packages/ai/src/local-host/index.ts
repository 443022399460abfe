import type { LocalBackend, LocalModel } from '@lumivane/core/channels';

/** The provider under which models of this computer are listed. */
export const LOCAL_PROVIDER = 'local';

/**
 * The model for what comes out of a conversation, such as its title or a subagent: the wanted one, unless `own`, which
 * the conversation is with, runs on this computer. What is said to that one is not passed on to a provider.
 */
export const modelBeside = <Ref extends { provider: string }>(own?: Ref | null, wanted?: Ref | null) =>
  own?.provider === LOCAL_PROVIDER && wanted?.provider !== LOCAL_PROVIDER ? own : (wanted ?? own ?? null);

/** All that the model service knows of the models that run on this computer. */
export interface LocalHost {
  /** Answers at once, from what is known. */
  list(): LocalModel[];
  /** The context length with which models are loaded, in tokens. */
  contextLength(): number;
  canRun(model: LocalModel): boolean;
  /** Whether a back end that takes pictures exists for the model. */
  visionBackend(model: LocalModel): boolean;
  /** Loads the model, and rejects with a readable message when it can't or the signal aborts. */
  ensure(
    key: string,
    options?: { vision?: boolean; signal?: AbortSignal },
  ): Promise<{ baseUrl: string; backend: LocalBackend; apiKey?: string }>;
  /** Gives a request's further options, with which it waits as long as a slow computer thinks. */
  patience?(): Promise<object>;
  /** The `/v1` address of the engine, while one runs. */
  baseUrl(): string | undefined;
  /** Whether the user turned tool calling off for the model. */
  toolsOff(key: string): boolean;
  /** Counts a request to that model as in flight until the returned function is called. It precedes `ensure`. */
  hold(key: string): () => void;
}
