/*
 * Turns the record parsed from a song's file into tables that the rest can rely on, leaving out
 * and naming rows that don't fit their schema or lack their owner. `readTables` begins with the
 * project row, without which there is no song, then filters the other tables in the order of
 * `TABLES` and finally fills in missing strips. `isUsable` holds a single row against the same
 * schemas but repairs nothing. The validators compiled for this are kept for the life of the
 * module.
 */
import { isRecord } from '@lumivane/core/formats';
import {
  DEFAULT_PPQ,
  DEFAULT_SAMPLE_RATE,
  MASTER,
  PROJECT_ROW,
  type ProjectRow,
  ROW_OWNERS,
  sameValue,
  TABLES,
  type TableName,
  type Tables,
} from '@lumivane/core/music';
import Type, { type TSchema } from 'typebox';
import { Compile, type Validator } from 'typebox/compile';
import { Check } from 'typebox/value';
import {
  bar,
  groove,
  id,
  list,
  MAX_BARS,
  meterChange,
  optional,
  pair,
  path,
  pitch,
  tempoPoint,
  text,
  tick,
  ticks,
} from './schemas.ts';
import { emptyTables } from './store.ts';

const number = Type.Number();
/**
 * The limit is far below 2^53, so adding a few such counts stays exact.
 */
const count = Type.Integer({ minimum: 0, maximum: 1e12 });
/** Fields that are not named may hold anything: a later version's own. */
const row = <F extends Record<string, TSchema>>(fields: F) => Type.Object(fields);

const places = optional(list(number));

/** What every reader of a row relies on. */
const ROWS: Record<Exclude<TableName, 'project'>, TSchema> = {
  tracks: row({ kind: Type.Enum(['audio', 'instrument', 'vocal']), name: optional(text) }),
  strips: row({
    kind: text,
    faderDb: number,
    inserts: optional(list(row({ id: text, node: row({ type: text }) }))),
    sends: optional(list(row({ bus: text, levelDb: number }))),
  }),
  clips: row({ trackId: id, startBar: bar, endBar: bar, motifRef: optional(row({ motifId: text })) }),
  notes: row({
    clipId: id,
    bar,
    onsetTickInBar: tick,
    durationTicks: ticks,
    velocity: number,
    midiPitch: optional(pitch),
  }),
  audioClips: row({
    trackId: id,
    startTick: tick,
    offsetSamples: count,
    lengthSamples: count,
    source: row({ path, sampleRate: Type.Number({ exclusiveMinimum: 0 }) }),
    loopMode: optional(row({ sourceBpm: Type.Number({ exclusiveMinimum: 0 }) })),
    tuning: optional(list(row({ startSeconds: number, endSeconds: number }))),
    noteMarks: optional(row({ cuts: places, joins: places, resynth: places })),
    timing: optional(list(pair(number))),
  }),
  lanes: row({ target: Type.Union([row({ kind: text, stripId: id }), row({ kind: text, trackId: id })]) }),
  controlPoints: row({ laneId: id, tick, value: number, interp: text }),
  fxTransitions: row({ atBar: bar }),
  sections: row({ startBar: bar, endBar: bar, chordProgression: optional(list(row({ bar: number }))) }),
  motifs: row({ events: list(row({ offsetTicks: number, durationTicks: number })), lengthTicks: number }),
};

const anyOf = (schema: TSchema) => Type.Record(Type.String(), schema);
/**
 * Extras of a strip only have to be records, while folders and groups must list their members,
 * which other code walks through.
 */
const mixer = row({
  strips: optional(anyOf(row({}))),
  folders: optional(anyOf(row({ id: text, members: list(text) }))),
  groups: optional(anyOf(row({ members: list(text) }))),
});

type Stored = Record<string, unknown>;

/** The row itself unless it has such a field: nothing is made for the tens of thousands of rows of a large song. */
function withoutNulls(stored: Stored): Stored {
  // A null field counts as absent: { kind: 'audio', name: null } becomes { kind: 'audio' }. Nulls
  // deeper inside stay and are left to the schema.
  for (const field in stored)
    if (stored[field] === null) return Object.fromEntries(Object.entries(stored).filter(([, value]) => value !== null));
  return stored;
}

/**
 * Keyed by the schema object itself, so only lasting schemas belong here. One built anew for each
 * call would be compiled every time and never leave the map.
 */
const validators = new Map<TSchema, Validator>();

/** Compiled at first use. */
function validatorOf(schema: TSchema): Validator {
  let validator = validators.get(schema);
  if (!validator) {
    validator = Compile(schema);
    validators.set(schema, validator);
  }
  return validator;
}

const fits = (schema: TSchema, value: unknown): boolean => validatorOf(schema).Check(value);

/** The rows of a stored table that can be used, in the stored record itself. */
function usableRows(table: Exclude<TableName, 'project'>, stored: unknown, tables: Tables, damaged: string[]): Stored {
  // A missing table is an empty one and isn't reported as damage.
  if (!isRecord(stored)) return Object.create(null);
  // Without a prototype, `in` finds only real rows. Otherwise an owner named 'constructor' would
  // seem to exist.
  const rows: Stored = Object.setPrototypeOf(stored, null);
  const keys = validatorOf(id);
  const shape = validatorOf(ROWS[table]);
  const [field, owners] = ROW_OWNERS[table] ?? [];
  for (const key in rows) {
    const value = rows[key];
    // A value that is no record becomes an empty one, which then fails for want of the required
    // fields.
    const row = isRecord(value) ? withoutNulls(value) : {};
    // Owners are looked up among the tables already filtered, so an owning table has to come
    // earlier in `TABLES`. A row whose owner was left out is left out too, and so are the rows
    // that it owns.
    const hasOwner = !field || !owners || String(row[field]) in tables[owners];
    // Deleting the current key is allowed within `for...in`. In a row that passes, the key wins
    // over a differing `id`, and the row is written back only if it had to be copied.
    if (!hasOwner || !keys.Check(key) || !shape.Check(row)) {
      damaged.push(`${table}/${key}`);
      delete rows[key];
    } else if (row.id !== key) rows[key] = { ...row, id: key };
    else if (row !== value) rows[key] = row;
  }
  return rows;
}

/** The song's own row, with what it lacks; nothing when it is none. */
function projectOf(stored: unknown, damaged: string[]): ProjectRow | undefined {
  if (!isRecord(stored) || !isRecord(stored.metadata) || !isRecord(stored.timelineMap)) return undefined;
  // Fields not named here or in the next two lines are carried over as they are, so saving doesn't
  // lose them.
  const { metadata, timelineMap, trackOrder, mixer: mixed, grooves, ...others } = withoutNulls(stored);
  const { totalBars, meterChanges, tempoAutomation, ...time } = timelineMap as Stored;
  const { title, ppq, sampleRate, ...about } = metadata as Stored;
  // With a `most` of 100000, 480 and 100000 are kept, while 0, 480.5 and 100001 give the default.
  // Such a replacement isn't named as damage.
  const whole = (value: unknown, most: number, otherwise: number) =>
    Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most ? (value as number) : otherwise;
  // A bad item costs only itself, and its field is named once however many are bad. `Check` runs
  // without compiling, which suits schemas used a few times per song.
  const good = <T>(values: unknown, schema: TSchema, field: string): T[] => {
    const given = Array.isArray(values) ? values : [];
    const kept = given.filter((one) => Check(schema, one));
    if (kept.length < given.length) damaged.push(`project/${field}`);
    return kept as T[];
  };
  // Mixer and grooves are kept whole or left out whole, unlike the lists.
  if (mixed !== undefined && !Check(mixer, mixed)) damaged.push('project/mixer');
  if (grooves !== undefined && !Check(anyOf(groove), grooves)) damaged.push('project/grooves');
  return {
    ...others,
    metadata: {
      ...about,
      title: typeof title === 'string' ? title : '',
      ppq: whole(ppq, 100_000, DEFAULT_PPQ),
      sampleRate: whole(sampleRate, 1_000_000, DEFAULT_SAMPLE_RATE),
    },
    timelineMap: {
      ...time,
      totalBars: whole(totalBars, MAX_BARS, 1),
      meterChanges: good(meterChanges, meterChange, 'meterChanges'),
      tempoAutomation: good(tempoAutomation, tempoPoint, 'tempoAutomation'),
    },
    trackOrder: good(trackOrder, text, 'trackOrder'),
    ...(grooves !== undefined && Check(anyOf(groove), grooves) && { grooves: grooves as ProjectRow['grooves'] }),
    ...(mixed !== undefined && Check(mixer, mixed) && { mixer: mixed as ProjectRow['mixer'] }),
  };
}

/** Whether a row can stand in a song whose other rows are found by `rowOf`; for undefined, whether it can be missing. */
export function isUsable(
  table: TableName,
  key: string,
  row: object | undefined,
  rowOf: (table: TableName, id: string) => object | undefined,
): boolean {
  if (!TABLES.includes(table) || !fits(id, key)) return false;
  // The project row and the master strip are the two that can't be missing.
  if (!row) return table !== 'project' && !(table === 'strips' && key === MASTER);
  if (table === 'project') {
    const damaged: string[] = [];
    // The row is usable if reading it would change nothing. One with a `ppq` of 0 comes back with
    // the default, so it differs and is refused.
    return key === PROJECT_ROW && sameValue(projectOf(row, damaged), row) && damaged.length === 0;
  }
  // Stricter than reading a file: the `id` must already equal the key, and null fields aren't
  // taken out first.
  const [field, owners] = ROW_OWNERS[table] ?? [];
  const stored = row as Stored;
  return (
    stored.id === key && fits(ROWS[table], stored) && (!field || !owners || !!rowOf(owners, String(stored[field])))
  );
}

/** Every track has a strip and a place in the order, and there is a master. */
function restoreStrips({ strips, tracks, project }: Tables): void {
  strips[MASTER] ??= { id: MASTER, kind: 'master', faderDb: 0 };
  for (const trackId of Object.keys(tracks)) strips[trackId] ??= { id: trackId, kind: 'track', faderDb: 0 };
  const own = project[PROJECT_ROW];
  // With tracks a, b and c, the order [a, a, x, b] gives [a, b] here; c is then missing and goes
  // to the end, which makes [a, b, c].
  const listed = [...new Set(own.trackOrder)].filter((trackId) => trackId in tracks);
  const missing = Object.keys(tracks).filter((trackId) => !listed.includes(trackId));
  // Listing can only shorten the order, so a differing length reveals duplicates or unknown
  // tracks. When nothing is wrong, the row stays the same object.
  if (listed.length !== own.trackOrder.length || missing.length > 0)
    project[PROJECT_ROW] = { ...own, trackOrder: [...listed, ...missing] };
}

/**
 * The tables as a file holds them, without what can't be used, which is named. Nothing when there is no song in them. The
 * given record goes into the result.
 */
export function readTables(stored: Stored): { tables: Tables; damaged: string[] } | undefined {
  const damaged: string[] = [];
  const project = projectOf(isRecord(stored.project) && stored.project[PROJECT_ROW], damaged);
  if (!project) return undefined;
  const tables = emptyTables();
  tables.project[PROJECT_ROW] = project;
  for (const table of TABLES) {
    // Assigned table by table, because the next one looks up its owners in `tables`.
    if (table !== 'project') Object.assign(tables, { [table]: usableRows(table, stored[table], tables, damaged) });
  }
  // Comes after the filtering, so a track whose strip was damaged gets a plain one at 0 dB.
  restoreStrips(tables);
  return { tables, damaged };
}
