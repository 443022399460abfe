/** What a refusal or a failure tells beside its code. */
export interface RefusalFacts {
  detail?: Record<string, unknown>;
  /** Where the user can download it by hand. */
  pageUrl?: string;
  homepage?: string;
  /** Those that have to be confirmed first. */
  terms?: object;
}

export interface LibraryError extends RefusalFacts {
  code: string;
  message: string;
}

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
    return new Refused(code, message, undefined, facts);
  }
}
