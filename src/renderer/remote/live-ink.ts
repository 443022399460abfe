import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import { inkDelta, inkHash } from '@lumivane/core/ink';

interface Answer {
  status: number;
  body: unknown;
}

/** Sends a push to the computer; null while it can't be reached. */
type Send = (body: object) => Promise<Answer | null>;

/**
 * Writes handwriting by what is new in it. The computer merges it into whatever the file holds by then, so the phone
 * never has to read a file again because somebody wrote there at the same moment.
 */
export function createInkPush(cid: string, send: Send, isThere: (path: string) => Promise<boolean>) {
  let last: { path: string; text: string; document: JsonRecord; hash: string } | undefined;

  function known(path: string, text: string) {
    if (last?.path === path && last.text === text) return last;
    const document = parseJson(text);
    return isRecord(document) ? { document, hash: inkHash(document) } : null;
  }

  /** False when the file holds more than this text now; undefined when it has to be written another way. */
  return async (path: string, text: string, expected: string): Promise<boolean | undefined> => {
    const former = known(path, expected);
    const document = parseJson(text);
    if (!former || !isRecord(document)) return undefined;
    const delta = JSON.stringify(inkDelta(former.document, document));
    let answer = await send({ cid, path, delta, base: former.hash });
    const isRefused = answer?.status === 409 || answer?.status === 422;
    // Of a text that both have changed the computer would keep one version. The page knows what both come from.
    if (isRefused && delta.includes('"text":')) return undefined;
    // The whole document would bring back a file that somebody has deleted or moved.
    if (isRefused && (await isThere(path))) answer = await send({ cid, path, data: text });
    if (answer?.status !== 200 || !isRecord(answer.body)) return undefined;
    const { hash, data } = answer.body;
    if (data !== undefined || typeof hash !== 'string') return false;
    last = { path, text, document, hash };
    return true;
  };
}
