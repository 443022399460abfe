/** The source answered, but not with the file. */
export class HttpFailure extends Error {
  readonly status: number;
  /** How long to stay away, if the source has said it. */
  readonly retryAfterMs: number | undefined;
  constructor({ status, headers }: Response) {
    super(`HTTP ${status}`);
    this.status = status;
    const told = headers.get('retry-after') ?? '';
    const wait = /^\d+$/.test(told) ? Number(told) * 1000 : Date.parse(told) - Date.now();
    this.retryAfterMs = Number.isNaN(wait) ? undefined : Math.max(0, wait);
  }
}

/** The connection broke. What has arrived is kept, as after every `TypeError`, which `fetch` throws too. */
export class WrongSize extends TypeError {
  readonly got: number;
  readonly size: number;
  constructor(got: number, size: number) {
    super(`${got}/${size}`);
    this.got = got;
    this.size = size;
  }
}

/** The source has another file now than the one that was asked for. */
export class SourceChanged extends WrongSize {}

/** Nothing came over the connection for a long time. */
export class Silence extends TypeError {
  readonly code = 'ETIMEDOUT';
}

/** What has arrived isn't what its digest says. It is gone. */
export class Damaged extends Error {}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code ?? '';

export const isFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(codeOf(error));

/** Errors of the network have their system call in their cause. */
export const isOfDisk = (error: unknown): boolean => (error as NodeJS.ErrnoException).syscall !== undefined;

/** The system's code for what went wrong, or else its message. */
export function reasonOf(error: unknown): string {
  const { cause, message } = error as Error;
  return codeOf(error) || (cause ? reasonOf(cause) : String(message ?? error));
}
