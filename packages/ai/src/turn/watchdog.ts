type Fetch = typeof fetch;

/** A fetch that tells of every response, and of every chunk of a successful one: a sign of life even if it is no token. */
export function watchFetch(
  inner: Fetch | undefined,
  onChunk: () => void,
  onResponse?: (response: Response) => void,
): Fetch {
  return async (input, init) => {
    const response = await (inner ?? fetch)(input, init);
    onResponse?.(response);
    if (response.status !== 200 || !response.body) return response;
    const watcher = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        onChunk();
        controller.enqueue(chunk);
      },
    });
    const { status, statusText, headers, url } = response;
    const watched = new Response(response.body.pipeThrough(watcher), { status, statusText, headers });
    return Object.defineProperty(watched, 'url', { value: url });
  };
}

/** Aborted as soon as one of them is. */
export const joinSignals = (signals: (AbortSignal | undefined)[]): AbortSignal =>
  AbortSignal.any(signals.filter((signal) => signal !== undefined));

/** How long a refusing provider asks to be left alone, in milliseconds. */
export function retryAfterMs({ headers }: Response): number | undefined {
  const exact = Number.parseFloat(headers.get('retry-after-ms') ?? '');
  const after = headers.get('retry-after') ?? '';
  const ms = [exact, Number(after || Number.NaN) * 1000, Date.parse(after) - Date.now()].find(Number.isFinite);
  return ms === undefined ? undefined : Math.max(0, ms);
}

/** Resolves after `ms`, or as soon as the signal is aborted. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const wake = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', wake);
      resolve();
    };
    const timer = setTimeout(wake, signal?.aborted ? 0 : ms);
    signal?.addEventListener('abort', wake);
  });
}
