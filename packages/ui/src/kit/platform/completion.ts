import type { CompletionRequest } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import type { Platform } from './platform.ts';

/** Asks a model. The signal ends the request itself, so that nothing more is paid for, and the answer rejects. */
export async function completeUnlessStopped(
  ai: NonNullable<Platform['ai']>,
  request: CompletionRequest,
  signal?: AbortSignal,
): Promise<string> {
  if (!signal) return ai.complete(request);
  signal.throwIfAborted();
  const job = newId();
  const stop = () => void ai.cancelCompletion(job).catch(() => {});
  signal.addEventListener('abort', stop);
  try {
    const reply = await ai.complete(request, job);
    signal.throwIfAborted();
    return reply;
  } finally {
    signal.removeEventListener('abort', stop);
  }
}
