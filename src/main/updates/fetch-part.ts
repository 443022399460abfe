import { open, stat } from 'node:fs/promises';
import { tx } from '@lumivane/core/i18n';

/** A connection that brings nothing for this long is given up. */
const IDLE = 30_000;

/** How far a download has come, and which copy of the file it belongs to. */
export interface Part {
  bytes: number;
  etag: string | null;
}

export interface Wanted {
  address: string;
  file: string;
  size: number;
}

/** A connection that ended early, with what the next one can go on from. */
export class BrokenDownload extends Error {
  readonly rest: Part | null;

  /** Without `rest`, there is no point in another try. */
  constructor(status: string | number, rest: Part | null) {
    super(tx('下载失败（{status}）', { status }));
    this.rest = rest;
  }
}

const reasonOf = (error: unknown): string => {
  const { code, cause, message } = error as { code?: unknown; cause?: unknown; message?: string };
  if (typeof code === 'string') return code;
  return cause ? reasonOf(cause) : String(message ?? error);
};

/** Whether an answer goes on exactly where the file on the disk ends. */
function resumes(answer: Response, { bytes, etag }: Part, size: number): boolean {
  const [, start, total] = /^bytes (\d+)-\d+\/(\d+)$/.exec(answer.headers.get('content-range') ?? '') ?? [];
  const now = answer.headers.get('etag');
  const same = etag === null || now === null || etag === now;
  return bytes > 0 && answer.status === 206 && Number(start) === bytes && Number(total) === size && same;
}

async function store(
  body: AsyncIterable<Uint8Array>,
  { file, size }: Omit<Wanted, 'address'>,
  start: number,
  received: (bytes: number) => void,
): Promise<number> {
  const full = (error: unknown): never => {
    throw new BrokenDownload(reasonOf(error), null);
  };
  const target = await open(file, start > 0 ? 'a' : 'w').catch(full);
  let bytes = start;
  try {
    for await (const piece of body) {
      if (bytes + piece.length > size) throw new BrokenDownload(`${bytes + piece.length}/${size}`, null);
      await target.writeFile(piece).catch(full);
      bytes += piece.length;
      received(bytes);
    }
  } finally {
    await target.close().catch(full);
  }
  return bytes;
}

/** Fetches a file, or what is missing of it, over one connection. */
export async function fetchPart(
  { address, file, size }: Wanted,
  done: Part,
  received: (bytes: number) => void,
): Promise<Part> {
  const connection = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  const alive = () => {
    clearTimeout(timer);
    timer = setTimeout(() => connection.abort(new Error('timeout')), IDLE);
  };
  let etag = done.etag;
  alive();
  try {
    const headers = done.bytes > 0 ? { Range: `bytes=${done.bytes}-` } : undefined;
    const answer = await fetch(address, { cache: 'no-store', signal: connection.signal, headers });
    const { status, body } = answer;
    const goesOn = resumes(answer, done, size);
    if (!goesOn && status !== 200) {
      await body?.cancel();
      throw new BrokenDownload(status, status === 404 || status === 403 ? null : { bytes: 0, etag: null });
    }
    etag = answer.headers.get('etag') ?? etag;
    const bytes = await store(body ?? new Blob([]).stream(), { file, size }, goesOn ? done.bytes : 0, (bytes) => {
      alive();
      received(bytes);
    });
    return { bytes, etag };
  } catch (error) {
    if (error instanceof BrokenDownload) throw error;
    const bytes = await stat(file).then(
      (info) => info.size,
      () => 0,
    );
    throw new BrokenDownload(reasonOf(error), { bytes, etag });
  } finally {
    clearTimeout(timer);
  }
}
