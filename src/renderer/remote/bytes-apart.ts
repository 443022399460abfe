import { tx } from '@lumivane/core/i18n';

/** Milliseconds without any data after which a download counts as broken. */
const STALLED = 20_000;

const pause = (tries: number) => new Promise((resolve) => setTimeout(resolve, Math.min(8000, 500 * 2 ** tries)));

/**
 * Fetches bytes that the computer keeps for this page until it has them. After a break it goes on where it was, for as
 * long as the page `wants` them.
 */
export async function fetchBytes(name: string, wants: () => boolean): Promise<Uint8Array> {
  let whole: Uint8Array | undefined;
  let length = 0;

  /** False when the computer no longer has them. */
  async function goOn(arrived: () => void, signal: AbortSignal): Promise<boolean> {
    const answer = await fetch(`/bytes/${name}?from=${length}`, { cache: 'no-store', signal });
    if (answer.status === 404) return false;
    if (!answer.ok || !answer.body) throw new Error(String(answer.status));
    whole ??= new Uint8Array(Number(answer.headers.get('x-bytes')));
    for (const reader = answer.body.getReader(); ; ) {
      const { value } = await reader.read();
      if (!value) return true;
      whole.set(value, length);
      length += value.length;
      arrived();
    }
  }

  for (let tries = 0; wants(); tries++) {
    const stop = new AbortController();
    let timer = setTimeout(() => stop.abort(), STALLED);
    const arrived = () => {
      tries = 0;
      clearTimeout(timer);
      timer = setTimeout(() => stop.abort(), STALLED);
    };
    const isThere = await goOn(arrived, stop.signal).catch(() => true);
    clearTimeout(timer);
    if (!isThere) break;
    if (whole && length === whole.length) return whole;
    await pause(tries);
  }
  throw new Error(tx('文件没有传完，请再试一次'));
}
