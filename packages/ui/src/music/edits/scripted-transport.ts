/*
 * Stands in for the engine when a commit queue is tested. Each `send` logs the request, takes the
 * next script step, and then waits, lets another actor's patches in, fails or commits, in that
 * order. The patches go straight into the mirror, so `version` is current at once and the two
 * waiting methods have nothing to wait for.
 */
import { type Command, type Issue, type RowPatch, TessikError, type Transacted } from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';
import type { EditRequest, EditTransport } from './commit-queue.ts';

export interface ScriptStep {
  /** Waits for `release`. */
  hold?: boolean;
  /** What another actor commits first. */
  before?: RowPatch[];
  /**
   * Thrown after `before` has been applied, so a refusal can follow the very change that caused
   * it.
   */
  error?: { code: string; message?: string };
  patches?: RowPatch[];
  issues?: Issue[];
  /** Ids of created notes. */
  created?: string[];
}

/** Plays an engine's answers against a mirror, for what no engine can be made to do at will. */
export class ScriptedTransport implements EditTransport {
  readonly log: { commands: Command[]; label: string; expectedVersion?: number }[] = [];
  private readonly mirror: ProjectMirror;
  private readonly script: ScriptStep[];
  private waiting: (() => void)[] = [];

  constructor(mirror: ProjectMirror, script: ScriptStep[]) {
    this.mirror = mirror;
    this.script = [...script];
  }

  get held(): number {
    return this.waiting.length;
  }

  release(): void {
    // `splice` empties the list first, so `held` is 0 before any of the sends goes on.
    for (const go of this.waiting.splice(0)) go();
  }

  version = (): number => this.mirror.version;
  whenVersion = async (): Promise<void> => {};
  settle = async (): Promise<void> => {};

  async send({ commands, label, expectedVersion }: EditRequest): Promise<Transacted> {
    // Logged on arrival, so held and refused requests count too. The expected version is only
    // recorded, never checked: a conflict has to be scripted.
    this.log.push({ commands, label, ...(expectedVersion !== undefined && { expectedVersion }) });
    // A send beyond the end of the script succeeds without changing anything.
    const step = this.script.shift() ?? {};
    if (step.hold) await new Promise<void>((go) => this.waiting.push(go));
    if (step.before) this.patch(step.before);
    if (step.error) throw new TessikError(step.error.code, step.error.message ?? step.error.code);
    // Read after `before`: from version 4, a foreign patch gives base 5, and the step's own
    // patches give version 6.
    const baseVersion = this.mirror.version;
    if (step.patches) this.patch(step.patches);
    const { version } = this.mirror;
    return {
      version,
      canUndo: true,
      canRedo: false,
      commit: {
        version,
        baseVersion,
        kind: 'edit',
        actor: { kind: 'human', user: null },
        label,
        group: null,
        resync: false,
        issues: step.issues ?? [],
        outputs: [{ created: (step.created ?? []).map((id) => ({ table: 'notes', id })), deleted: [] }],
      },
    };
  }

  private patch(patches: RowPatch[]): void {
    const { version } = this.mirror;
    this.mirror.apply({
      ev: 'patch',
      project: '',
      version: version + 1,
      baseVersion: version,
      patches,
      kind: 'edit',
      actor: { kind: 'human', user: null },
      canUndo: true,
      canRedo: false,
    });
  }
}
