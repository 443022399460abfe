import {
  type AudioClipRow,
  audioClipEndTick,
  type BarMap,
  barAt,
  barStartTick,
  type ClipRow,
  type Command,
  type CommandName,
  type NoteRow,
  PROJECT_ROW,
  type ProjectRow,
  REFUSALS,
  type Rows,
  type TableName,
} from '@lumivane/core/music';
import type { TSchema } from 'typebox';
import { type Remark, refusal } from '../engine/index.ts';
import type { Store } from './store.ts';

export const NAMES: Record<TableName, [string, string]> = {
  project: ['工程', 'project'],
  tracks: ['轨道', 'track'],
  strips: ['条带', 'strip'],
  clips: ['片段', 'clip'],
  notes: ['音符', 'note'],
  audioClips: ['音频片段', 'audio clip'],
  lanes: ['自动化', 'automation lane'],
  controlPoints: ['自动化点', 'automation point'],
  fxTransitions: ['过渡音效', 'transition'],
  sections: ['段落', 'section'],
  motifs: ['动机', 'motif'],
};

const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz';
const randomId = (letter: string) =>
  letter + Array.from(crypto.getRandomValues(new Uint8Array(9)), (byte) => DIGITS[byte % 36]).join('');

/** The remark on a clip that got more bars, since they are shorter where it was moved. */
export const CLIP_LONGER = 'ir.clip.longer';

/** What the commands of one transaction work on. */
export class Edit {
  readonly store: Store;
  readonly remarks: Remark[] = [];
  /** Set by a command that says how long the song is; else the song grows with its content. */
  lengthGiven = false;

  constructor(store: Store) {
    this.store = store;
  }

  get bars(): BarMap {
    return this.store.time.bars;
  }

  /** The row, or a refusal that names it. */
  need<T extends TableName>(table: T, id: string): Rows[T] {
    const row = this.store.get(table, id);
    if (row) return row;
    if (table === 'notes')
      throw refusal(REFUSALS.noteGone, `音符已经不在了：${id}`, `The note no longer exists: ${id}`);
    const [zh, en] = NAMES[table];
    throw refusal(REFUSALS.notFound, `${zh}不存在：${id}`, `There is no such ${en}: ${id}`);
  }

  /** An id for a new row: the wanted one, which must be free, or one of the engine's own. */
  freeId(table: TableName, wanted?: string): string {
    if (wanted !== undefined) {
      const taken = this.store.get(table, wanted) ?? (table === 'tracks' && this.store.get('strips', wanted));
      if (!taken) return wanted;
      const [zh, en] = NAMES[table];
      throw refusal(REFUSALS.badRequest, `${zh}的编号已经有了：${wanted}`, `This ${en} id is taken: ${wanted}`);
    }
    for (;;) {
      const id = randomId(table[0]);
      if (!this.store.get(table, id)) return id;
    }
  }

  /** Readable, since lanes and agents name effects by it. */
  insertId(inserts: readonly { id: string }[]): string {
    let number = inserts.length + 1;
    while (inserts.some((insert) => insert.id === `fx${number}`)) number++;
    return `fx${number}`;
  }

  put<T extends TableName>(table: T, row: Rows[T] & { id: string }): void {
    this.store.put(table, row.id, row);
  }

  /** Changes fields of a row; null and undefined take a field away. */
  update<T extends TableName>(table: T, id: string, fields: object): void {
    this.store.put(table, id, withFields(this.need(table, id), fields));
  }

  setProject(fields: { [F in keyof ProjectRow]?: ProjectRow[F] | null }): void {
    this.store.put('project', PROJECT_ROW, withFields(this.store.project, fields));
  }

  tickOfNote(note: Pick<NoteRow, 'bar' | 'onsetTickInBar'>): number {
    return barStartTick(this.bars, note.bar) + note.onsetTickInBar;
  }

  placeAt(tick: number): Pick<NoteRow, 'bar' | 'onsetTickInBar'> {
    const { bar, tickInBar } = barAt(this.bars, tick);
    return { bar, onsetTickInBar: tickInBar };
  }

  /** The first tick after an audio clip. */
  endOfSound(clip: AudioClipRow): number {
    const { tempo, ppq } = this.store.time;
    return Math.max(clip.startTick + 1, Math.round(audioClipEndTick(clip, tempo, ppq)));
  }

  ticksOfClip({ startBar, endBar }: Pick<ClipRow, 'startBar' | 'endBar'>): [number, number] {
    return [barStartTick(this.bars, startBar), barStartTick(this.bars, endBar + 1)];
  }
}

export function withFields<T extends object>(row: T, fields: object): T {
  const next = { ...row } as Record<string, unknown>;
  for (const [field, value] of Object.entries(fields)) {
    if (value === undefined || value === null) delete next[field];
    else next[field] = value;
  }
  return next as T;
}

/** Records that come from outside as they are: a null in them would read as a field to remove. */
export function withoutNulls<T>(value: T): T {
  if (Array.isArray(value)) return value.filter((one) => one !== null).map(withoutNulls) as T;
  if (typeof value !== 'object' || value === null) return value;
  const fields = Object.entries(value).filter(([, one]) => one !== null && one !== undefined);
  return Object.fromEntries(fields.map(([name, one]) => [name, withoutNulls(one)])) as T;
}

/** A command from within the process may hold fields without a value; in a row they would read as changes. */
export function withoutUndefined<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  let clean: Record<string, unknown> | undefined;
  for (const [name, one] of Object.entries(value)) {
    const next = withoutUndefined(one);
    if (next === one && one !== undefined) continue;
    clean ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>;
    if (next === undefined) delete clean[name];
    else clean[name] = next;
  }
  return (clean ?? value) as T;
}

export type CommandOf<N extends CommandName> = Extract<Command, { cmd: N }>;

/** All about some commands: the schema of their fields, and what they do. */
export type Commands<N extends CommandName> = {
  [C in N]: { fields: Record<string, TSchema>; run(edit: Edit, command: CommandOf<C>): void };
};
