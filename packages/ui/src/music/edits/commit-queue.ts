import { type Command, type Issue, REFUSALS, TessikError, type Transacted } from '@lumivane/core/music';

export interface EditRequest {
  commands: Command[];
  /** What the undo history calls it. */
  label: string;
  /** The request fails when the song has moved on since. */
  expectedVersion?: number;
}

export interface EditTransport {
  send(request: EditRequest): Promise<Transacted>;
  /** The mirror's version. */
  version(): number;
  whenVersion(version: number): Promise<unknown>;
  /** Resolves once the page knows what the engine committed after a version, also when there was nothing. */
  settle(version: number): Promise<unknown>;
}

export interface EditRejection {
  code: string;
  /** May be empty. */
  message: string;
}

/** Somebody else's edit came between, and one retry did not help. */
export const EDIT_CONFLICT = 'edit.conflict';

/** What an editor wants to change. The kinds with notes can be cut down to those that still exist. */
export type EditIntent =
  | { kind: 'move' | 'resize' | 'delete' | 'quantize'; ids: readonly string[] }
  | { kind: 'velocity'; values: ReadonlyMap<string, number> }
  | { kind: 'lyrics'; edits: readonly { id: string; lyric: unknown }[] }
  | { kind: string };

export interface EditJob<Intent extends EditIntent = EditIntent> {
  intent: Intent;
  build(intent: Intent): EditRequest | null;
  /** Whether a note exists now. */
  has(noteId: string): boolean;
  done(created: string[], issues: Issue[]): unknown;
  reject(rejection: EditRejection): unknown;
}

function kept<T>(items: readonly T[], exists: (item: T) => boolean): T[] | null {
  const rest = items.filter(exists);
  return rest.length > 0 && rest.length < items.length ? rest : null;
}

/** The intent without the notes that are gone; null when none is, or all are. */
export function narrowIntent<Intent extends EditIntent>(intent: Intent, has: (id: string) => boolean): Intent | null {
  if ('ids' in intent) {
    const ids = kept(intent.ids, has);
    return ids && { ...intent, ids };
  }
  if ('values' in intent) {
    const values = kept([...intent.values], ([id]) => has(id));
    return values && { ...intent, values: new Map(values) };
  }
  if ('edits' in intent) {
    const edits = kept(intent.edits, ({ id }) => has(id));
    return edits && { ...intent, edits };
  }
  return null;
}

export function rejectionOf(error: unknown): EditRejection {
  if (!(error instanceof TessikError)) {
    return { code: 'error', message: error instanceof Error ? error.message : String(error) };
  }
  const issue = error.issues.find(({ severity }) => severity === 'error');
  return { code: error.code, message: issue?.message ?? error.message };
}

const sameCommands = (a: EditRequest, b: EditRequest) => JSON.stringify(a.commands) === JSON.stringify(b.commands);

/** Runs one editor's edits strictly one after another; each is built only when its turn comes. */
export class CommitQueue {
  private transport: EditTransport;
  private tail: Promise<unknown> = Promise.resolve();
  pending = 0;

  constructor(transport: EditTransport) {
    this.transport = transport;
  }

  get busy(): boolean {
    return this.pending > 0;
  }

  /** For the jobs that start from now on. */
  setTransport(transport: EditTransport): void {
    this.transport = transport;
  }

  submit<Intent extends EditIntent>(job: EditJob<Intent>): Promise<unknown> {
    this.pending++;
    const run = this.tail.then(() => this.run(job)).finally(() => this.pending--);
    this.tail = run.catch(() => {});
    return run;
  }

  private async run<Intent extends EditIntent>(job: EditJob<Intent>): Promise<unknown> {
    const { transport } = this;
    let { intent } = job;
    let retried = false;
    for (;;) {
      const request = job.build(intent);
      if (!request) return job.done([], []);
      const before = transport.version();
      try {
        const { commit } = await transport.send(request);
        if (commit) await transport.whenVersion(commit.version).catch(() => {});
        const created = (commit?.outputs ?? []).flatMap((output) => output.created);
        const notes = created.filter(({ table }) => table === 'notes').map(({ id }) => id);
        return job.done(notes, commit?.issues ?? []);
      } catch (error) {
        const rejection = rejectionOf(error);
        const guarded = request.expectedVersion !== undefined;
        const conflict = rejection.code === REFUSALS.versionConflict;
        if (retried) return job.reject(conflict ? { ...rejection, code: EDIT_CONFLICT } : rejection);
        if (rejection.code === REFUSALS.noteGone && !guarded) {
          retried = true;
          await transport.settle(before);
          const rest = narrowIntent(intent, job.has);
          if (!rest) return job.reject(rejection);
          intent = rest;
        } else if (conflict && guarded) {
          retried = true;
          await transport.settle(before);
          const again = job.build(intent);
          if (!again || !sameCommands(again, request)) return job.reject({ code: EDIT_CONFLICT, message: '' });
        } else return job.reject(rejection);
      }
    }
  }
}
