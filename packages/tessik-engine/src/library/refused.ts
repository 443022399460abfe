import { type LibraryError, TessikError, type Texts } from '@lumivane/core/music';
import { isFull } from '@lumivane/downloads';
import { errorRecord } from '../engine/index.ts';

/** What a refusal or a failure tells beside its code. */
type RefusalFacts = Omit<LibraryError, 'code' | 'message'>;

/** A refusal of the library, which is an answer like any other. */
export class Refused extends Error {
  readonly code: string;
  readonly facts: RefusalFacts;
  constructor(code: string, message = code, detail?: Record<string, unknown>, facts: RefusalFacts = {}) {
    super(message);
    this.code = code;
    this.facts = detail ? { ...facts, detail } : facts;
  }

  static of({ code, message, ...facts }: LibraryError): Refused {
    return new Refused(code, message, facts.detail, facts);
  }
}

/** Of whatever was thrown; nothing when it is a fault of ours. */
export function errorOf(error: unknown, lang: keyof Texts): LibraryError | undefined {
  if (error instanceof Refused) return { code: error.code, message: error.message, ...error.facts };
  if (error instanceof TessikError) return { code: error.code, message: errorRecord(error, lang).message };
  const { code, message, path } = error as NodeJS.ErrnoException;
  if (code === undefined) return undefined;
  return { code: isFull(error) ? 'disk' : 'io', message, ...(path && { detail: { path } }) };
}
