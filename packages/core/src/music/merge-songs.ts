import { inSameBar, relaid, type SongTime } from './continuity.ts';
import { mergeNoteChanges } from './recorded-notes.ts';
import { type AudioClipRow, PROJECT_ROW, ROW_OWNERS, TABLES, type TableName, type Tables } from './rows.ts';
import { type Foreign, isValues, parseSong, type SongFile, sameValue, type Values, writeSong } from './song-file.ts';
import { buildBarMap, tempoSegments } from './timeline.ts';

/** Rows whose fields say one thing each. Of others, such as a note's place, a mixture would be neither version. */
const BY_FIELD = new Set<TableName>(['project', 'tracks', 'strips']);

const isNames = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((name) => typeof name === 'string');

/** With what either side put in and without what either took out, in the order of the side that changed it. */
function mergeNames(was: string[], own: string[], other: string[]): string[] {
  const gone = new Set(was.filter((name) => !own.includes(name) || !other.includes(name)));
  const remaining = (names: string[]) => names.filter((name) => was.includes(name) && !gone.has(name));
  const [first, second] = sameValue(remaining(own), remaining(was)) ? [other, own] : [own, other];
  const merged = first.filter((name) => !gone.has(name));
  second.forEach((name, at) => {
    if (!merged.includes(name) && !gone.has(name)) merged.splice(merged.indexOf(second[at - 1]!) + 1, 0, name);
  });
  return merged;
}

/** What can't be in a song: clips over each other, and names of what is not there. */
function faultsIn({ project, tracks, strips, clips, motifs, lanes }: Tables): Set<string> {
  const faults = new Set<string>();
  function expect(rows: object, id: string | undefined, by: string): void {
    if (id !== undefined && !Object.hasOwn(rows, id)) faults.add(`${by} without ${id}`);
  }
  const byTrack = Map.groupBy(Object.values(clips), ({ trackId }) => trackId);
  for (const beside of byTrack.values()) {
    beside.sort((one, other) => one.startBar - other.startBar);
    for (const [at, { id, startBar }] of beside.entries())
      if (at > 0 && startBar <= beside[at - 1]!.endBar) faults.add(`${beside[at - 1]!.id} over ${id}`);
  }
  for (const { id, motifRef } of Object.values(clips)) expect(motifs, motifRef?.motifId, id);
  const order = new Set(project[PROJECT_ROW]?.trackOrder);
  for (const id of Object.keys(tracks)) {
    expect(strips, id, 'track');
    if (!order.has(id)) faults.add(`${id} without a place`);
  }
  for (const { id, kind, output, sends = [], inserts = [] } of Object.values(strips)) {
    if (kind === 'track') expect(tracks, id, 'strip');
    if (typeof output === 'object') expect(strips, output.bus, id);
    for (const { bus } of sends) expect(strips, bus, id);
    for (const { sidechain } of inserts) expect(strips, sidechain?.strip, id);
  }
  for (const { id, target } of Object.values(lanes))
    if ('stripId' in target) expect(strips, target.stripId, id);
    else expect(tracks, target.trackId, id);
  return faults;
}

function timeOf({ project }: Tables): SongTime {
  const { timelineMap, metadata } = project[PROJECT_ROW]!;
  const bars = buildBarMap(timelineMap, metadata.ppq);
  return { bars, tempo: tempoSegments(timelineMap, bars), ppq: metadata.ppq };
}

/** What a recording's clip plays where, without what is changed of its notes and of their time. */
function layOf(clip: AudioClipRow | undefined): Omit<AudioClipRow, 'tuning' | 'noteMarks' | 'timing'> | undefined {
  if (!clip) return undefined;
  const { tuning: _, noteMarks: __, timing: ___, ...lay } = clip;
  return lay;
}

/** The clip that one side has cut, of which this is a part. */
function cutFrom(clip: AudioClipRow, was: Tables['audioClips'], side: Tables['audioClips']): AudioClipRow | undefined {
  const { source, offsetSamples: start, lengthSamples } = clip;
  const end = start + lengthSamples;
  return Object.values(was).find((whole) => {
    const rest = Object.hasOwn(side, whole.id) ? side[whole.id]! : undefined;
    const isWithin = start >= whole.offsetSamples && end <= whole.offsetSamples + whole.lengthSamples;
    const isPart = !rest || start >= rest.offsetSamples + rest.lengthSamples || end <= rest.offsetSamples;
    return sameValue(whole.source, source) && isWithin && isPart;
  });
}

/** Recordings that only one side has cut or moved lie in its tempo: they come to where they belong in the merged one. */
function layRecordings(merged: Tables, side: Tables, other: Tables): void {
  const isOwn = ({ id }: AudioClipRow) =>
    sameValue(layOf(merged.audioClips[id]), layOf(side.audioClips[id])) &&
    !sameValue(layOf(side.audioClips[id]), layOf(other.audioClips[id]));
  const clips = Object.values(side.audioClips);
  if (!clips.some(isOwn)) return;
  const was = side.project[PROJECT_ROW].timelineMap;
  const now = merged.project[PROJECT_ROW].timelineMap;
  if (sameValue(was.tempoAutomation, now.tempoAutomation) && sameValue(was.meterChanges, now.meterChanges)) return;
  const [before, after] = [timeOf(side), timeOf(merged)];
  const own = new Set(clips.filter(isOwn).map(({ id }) => id));
  const laid = relaid(clips, (tick) => inSameBar(before.bars, after.bars, tick), before, after);
  for (const clip of laid.clips) {
    if (!own.has(clip.id)) continue;
    const { tuning, noteMarks, timing } = merged.audioClips[clip.id]!;
    const changes = { ...(tuning && { tuning }), ...(noteMarks && { noteMarks }), ...(timing && { timing }) };
    merged.audioClips[clip.id] = { ...layOf(clip)!, ...changes };
  }
}

const valueIn = (values: Values, name: string): unknown => (Object.hasOwn(values, name) ? values[name] : undefined);

/**
 * Three-way merge of a song, row by row. Where both changed the same, `mine` stands and `conflicts` counts it. Nothing
 * when the two make no song together.
 */
export function mergeSongs(
  base: SongFile,
  mine: SongFile,
  theirs: SongFile,
): { song: SongFile; conflicts: number } | undefined {
  let conflicts = 0;

  function merge(was: unknown, own: unknown, other: unknown, depth = 0): unknown {
    if (sameValue(own, other) || sameValue(was, other)) return own;
    if (sameValue(was, own)) return other;
    if (depth > 0 && isValues(own) && isValues(other)) {
      const before = isValues(was) ? was : {};
      const fields = Object.keys({ ...own, ...other }).map((name): [string, unknown] => {
        // Each side's song has grown with its own content.
        if (name === 'totalBars') return [name, Math.max(Number(own[name]), Number(other[name]))];
        return [name, merge(valueIn(before, name), valueIn(own, name), valueIn(other, name), depth - 1)];
      });
      return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
    }
    if (isNames(was) && isNames(own) && isNames(other)) return mergeNames(was, own, other);
    conflicts++;
    return own;
  }

  function mergeAll(was: Values, own: Values, other: Values, depth?: number): Values {
    const merged: Values = Object.create(null);
    for (const name of new Set([...Object.keys(own), ...Object.keys(other)])) {
      const value = merge(valueIn(was, name), valueIn(own, name), valueIn(other, name), depth);
      if (value !== undefined) merged[name] = value;
    }
    return merged;
  }

  /** One side may have moved or cut a clip, and another its notes. */
  function mergeRecordings(was: Tables['audioClips'], own: Tables['audioClips'], other: Tables['audioClips']): Values {
    const merged: Values = Object.create(null);
    const find = (clips: Tables['audioClips'], id: string) => (Object.hasOwn(clips, id) ? clips[id] : undefined);
    const withNotes = (lay: ReturnType<typeof layOf>, sides: [AudioClipRow, AudioClipRow, AudioClipRow]) => {
      const [before, mine, theirs] = sides.map(({ timing }) => timing);
      const timing = merge(before, mine, theirs);
      return { ...lay, ...mergeNoteChanges(sides, () => conflicts++), ...(timing !== undefined && { timing }) };
    };
    for (const id of new Set([...Object.keys(own), ...Object.keys(other)])) {
      const [before, mine, theirs] = [was, own, other].map((clips) => find(clips, id));
      const made = before || (mine && theirs) ? undefined : (mine ?? theirs);
      const whole = made && cutFrom(made, was, mine ? own : other);
      const changed = whole && find(mine ? other : own, whole.id);
      const isOneSound = before && mine && theirs && sameValue(mine.source, theirs.source);
      const row = isOneSound
        ? withNotes(merge(layOf(before), layOf(mine), layOf(theirs)) as AudioClipRow, [before, mine, theirs])
        : changed && sameValue(changed.source, made.source)
          ? withNotes(layOf(made), mine ? [whole, made, changed] : [whole, changed, made])
          : merge(before, mine, theirs);
      if (row !== undefined) merged[id] = row;
    }
    return merged;
  }

  const tables = {} as Record<TableName, Values>;
  for (const table of TABLES) {
    const sides = [base, mine, theirs].map((song) => song.tables[table] as Values);
    const depth = table === 'project' ? Number.POSITIVE_INFINITY : Number(BY_FIELD.has(table));
    const rows =
      table === 'audioClips'
        ? mergeRecordings(base.tables.audioClips, mine.tables.audioClips, theirs.tables.audioClips)
        : mergeAll(sides[0]!, sides[1]!, sides[2]!, depth);
    const [field, owners] = ROW_OWNERS[table] ?? [];
    for (const [id, row] of field && owners ? Object.entries(rows) : []) {
      if (String((row as Values)[field!]) in tables[owners!]) continue;
      // One side has added to what the other has deleted.
      delete rows[id];
      conflicts++;
    }
    tables[table] = rows;
  }
  const song = { tables: tables as unknown as Tables, foreign: { fields: {}, tables: {} } as Foreign };
  for (const part of ['fields', 'tables'] as const)
    song.foreign[part] = mergeAll(base.foreign[part], mine.foreign[part], theirs.foreign[part]);
  layRecordings(song.tables, mine.tables, theirs.tables);
  layRecordings(song.tables, theirs.tables, mine.tables);
  const faults = faultsIn(song.tables);
  const isWhole = faults.size === 0 || faults.isSubsetOf(faultsIn(mine.tables).union(faultsIn(theirs.tables)));
  return isWhole ? { song, conflicts } : undefined;
}

/** Whether nothing of what was done between two versions of a song is in a third one: that was made from the first. */
export function lacksChanges(first: SongFile, second: SongFile, third: SongFile): boolean {
  const changed = TABLES.filter((table) => table !== 'project').flatMap((table) => {
    const [before, after, now] = [first, second, third].map((song) => song.tables[table] as Values);
    return Object.keys({ ...before, ...after })
      .filter((id) => !sameValue(before![id], after![id]))
      .map((id) => sameValue(before![id], now![id]));
  });
  return changed.length > 0 && changed.every(Boolean);
}

/** Whether two files are versions of one song, and not two that happen to have one name. Every track has an id of its own. */
export function isSameSong(one: string, other: string): boolean {
  const [first, second] = [parseSong(one)?.tables.tracks, parseSong(other)?.tables.tracks];
  if (!first || !second) return true;
  const ids = Object.keys(first);
  return ids.some((id) => id in second) || ids.length + Object.keys(second).length === 0;
}

/** The same for the texts of files that no engine has open. */
export function mergeSongTexts(
  base: string,
  mine: string,
  theirs: string,
): { text: string; conflicts: number } | undefined {
  const [before, own, other] = [parseSong(base), parseSong(mine), parseSong(theirs)];
  try {
    const merged = before && own && other && mergeSongs(before, own, other);
    return merged && { text: writeSong(merged.song), conflicts: merged.conflicts };
  } catch {
    // Their rows may hold anything.
    return undefined;
  }
}
