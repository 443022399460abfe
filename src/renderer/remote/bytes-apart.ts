import { tx } from '@lumivane/core/i18n';
import type { PageLogin } from './login.ts';
import { wait } from './wait.ts';

/** Milliseconds without any data after which a download counts as broken. */
const STALLED = 20_000;

const fetchPlainly = (path: string) => fetch(path, { cache: 'no-store' }).catch(() => null);

/**
 * Fetches bytes that the computer keeps for this page until it has them. After a break it goes on where it was, for as
 * long as the page `wants` them.
 */
export async function fetchBytes(
  { get = fetchPlainly }: PageLogin,
  name: string,
  wants: () => boolean,
): Promise<Uint8Array> {
  let whole: Uint8Array | undefined;
  let length = 0;
  let isLost = false;

  /** Ends with the download, and early when that breaks or stalls. */
  async function goOn(): Promise<void> {
    let isOver = false;
    const stalled = Promise.withResolvers<void>();
    let timer = setTimeout(stalled.resolve, STALLED);
    async function read(): Promise<void> {
      const answer = await get(`/bytes/${name}?from=${length}`);
      const reader = answer?.ok && !isOver ? answer.body?.getReader() : undefined;
      isLost = answer?.status === 404;
      if (!answer || !reader) return;
      whole ??= new Uint8Array(Number(answer.headers.get('x-bytes')));
      for (;;) {
        const { value } = await reader.read();
        if (isOver) return reader.cancel();
        if (!value) return;
        whole.set(value, length);
        length += value.length;
        clearTimeout(timer);
        timer = setTimeout(stalled.resolve, STALLED);
      }
    }
    await Promise.race([read().catch(() => {}), stalled.promise]);
    isOver = true;
    clearTimeout(timer);
  }

  for (let tries = 0; wants() && !isLost; tries++) {
    const before = length;
    await goOn();
    if (whole && length === whole.length) return whole;
    if (length > before) tries = 0;
    if (!isLost) await wait(Math.min(8000, 500 * 2 ** tries));
  }
  throw new Error(tx('文件没有传完，请再试一次'));
}
