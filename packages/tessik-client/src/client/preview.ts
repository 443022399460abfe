import { tx } from '@lumivane/core/i18n';
import { type Command, REFUSALS, type RowName, type Rows, type TableName, TessikError } from '@lumivane/core/music';
import type { ProjectClient, TransactOptions } from './project-client.ts';

/** One drag: its rows show other values until it is committed or cancelled. */
export class PreviewSession {
  done = false;
  readonly #project: ProjectClient;
  readonly #rows = new Map<string, RowName>();

  constructor(project: ProjectClient) {
    this.#project = project;
  }

  set<T extends TableName>(table: T, id: string, fields: Partial<Rows[T]>): this {
    if (this.done) return this;
    this.#rows.set(`${table}/${id}`, { table, id });
    this.#project.mirror.setPreview(table, id, fields);
    return this;
  }

  cancel(): void {
    if (this.done) return;
    this.done = true;
    this.#clear();
  }

  /** The values stay until the mirror shows the committed rows, so nothing jumps back in between. */
  async commit(commands: Command[], options?: TransactOptions) {
    if (this.done) throw new TessikError(REFUSALS.badRequest, tx('这次拖动已经结束'));
    this.done = true;
    try {
      const answer = await this.#project.transact(commands, options);
      if (answer.commit) await this.#project.whenVersion(answer.commit.version).catch(() => {});
      return answer;
    } finally {
      this.#clear();
    }
  }

  #clear(): void {
    this.#project.mirror.clearPreview([...this.#rows.values()]);
  }
}
