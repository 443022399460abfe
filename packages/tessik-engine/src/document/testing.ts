import type { Command, PatchEvent, RowPatch, Tables } from '@lumivane/core/music';
import { newTables } from './file.ts';
import { OpenSong } from './song.ts';

/** What a client does with patches: its copy must always equal the engine's tables. */
export function patch(tables: Tables, patches: readonly RowPatch[]): void {
  for (const one of patches) {
    const rows = tables[one.table] as unknown as Record<string, Record<string, unknown>>;
    if (one.op === 'insert') rows[one.id] = structuredClone(one.row);
    else if (one.op === 'delete') delete rows[one.id];
    else if (one.value === null) delete rows[one.id][one.field];
    else rows[one.id][one.field] = structuredClone(one.value);
  }
}

/** An open song without a file, and a client's copy of it. */
export function songWith(
  commands: Command[] = [],
  tables = newTables({ title: 'Song', bpm: 120, timeSignature: [4, 4], bars: 8 }),
) {
  const events: PatchEvent[] = [];
  const song = new OpenSong({
    id: 'p1',
    path: '/music/Song.tessik.json',
    tables,
    lang: () => 'en',
    log: (line) => {
      throw new Error(line);
    },
    emit: (event) => {
      events.push(event);
      patch(copy, event.patches);
    },
    records: {},
    checkAgent: () => undefined,
    checkInstruments: () => undefined,
    intake: async (_, commands) => [...commands],
  });
  const copy = structuredClone(song.tables);
  if (commands.length > 0) song.transact(commands);
  return { song, copy, events };
}

/** Another device has opened the song's file, made an edit, and saved it there. */
export function editElsewhere(song: OpenSong, ...commands: Command[]): void {
  const foreign = { fields: {}, tables: {} };
  const base = { tables: structuredClone(song.tables), foreign };
  const other = songWith(commands, structuredClone(song.tables)).song;
  song.join(base, { tables: other.tables, foreign }, { foreign, isOwn: false });
}
