import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { toPageAddress } from '../../../kit/platform/index.ts';

/** A file that is read piece by piece. */
export interface FileRanges {
  length: number;
  /** `to` is exclusive. */
  read(from: number, to: number): Promise<Uint8Array>;
}

/** Larger files are not read whole: a scanned book of 200 MB shows its first page after a few of them. */
const WHOLE = 8 * 2 ** 20;
const ATTEMPTS = 3;
const PAUSE = 300;

/** A file of that length at an address that serves byte ranges. */
export const rangesAt = (address: string, length: number): FileRanges => ({
  length,
  async read(from, to) {
    for (let attempt = 1; ; attempt++) {
      const headers = { Range: `bytes=${from}-${to - 1}` };
      try {
        const answer = await fetch(address, { headers, cache: 'no-store' });
        const bytes = new Uint8Array(await answer.arrayBuffer());
        if (answer.status === 206 && bytes.length === to - from) return bytes;
        throw new Error(`${answer.status}: ${bytes.length} bytes`);
      } catch (error) {
        if (attempt === ATTEMPTS) throw error;
        await new Promise((done) => setTimeout(done, PAUSE * attempt));
      }
    }
  },
});

/** Reads through the address of the library's files, where the window has one. */
async function readByAddress(set: string, path: string): Promise<Uint8Array | FileRanges | null> {
  const { platform } = useAppStore.getState();
  if (platform?.shell !== 'desktop' || !platform.mediaUrl) return null;
  const address = toPageAddress(await platform.mediaUrl(set, path));
  const leaving = new AbortController();
  const answer = await fetch(address, { cache: 'no-store', signal: leaving.signal });
  const length = Number(answer.headers.get('Content-Length'));
  if (!answer.ok || !(length > 0)) return null;
  if (length <= WHOLE) return new Uint8Array(await answer.arrayBuffer());
  leaving.abort();
  return rangesAt(address, length);
}

/** The bytes of a library source, or the means to read those that are needed. */
export async function sourceBytes(set: string, path: string): Promise<Uint8Array | FileRanges> {
  const found = await readByAddress(set, path).catch(() => null);
  const bytes = found ?? (await useAppStore.getState().vault?.readSource(set, path));
  if (!bytes) throw new Error(tx('找不到原文文件'));
  return bytes;
}
