import type { Issue, PatchEvent } from '@lumivane/core/music';
import type { Context, Song } from '../engine/index.ts';
import { bankOf } from './built-in.ts';
import { lintLyrics } from './lint.ts';

/** The notes that changes have written, by their vocal track; all of a track that has got another singer. */
function sungIn({ tables }: Song, changes: readonly PatchEvent[]): Map<string, Set<string> | 'all'> {
  const sung = new Map<string, Set<string> | 'all'>();
  for (const { table, id, op } of changes.flatMap(({ patches }) => patches)) {
    if (op === 'delete') continue;
    const track = table === 'tracks' ? id : table === 'notes' ? tables.clips[tables.notes[id]?.clipId]?.trackId : '';
    if (tables.tracks[track]?.kind !== 'vocal') continue;
    const known = sung.get(track) ?? new Set();
    sung.set(track, table === 'tracks' || known === 'all' ? 'all' : known.add(id));
  }
  return sung;
}

/** Of a long song only the phrases there need to be read. */
function barsOf({ tables }: Song, notes: ReadonlySet<string>): [first: number, last: number] {
  const bars = [...notes].map((id) => tables.notes[id].bar).sort((a, b) => a - b);
  return [bars[0], bars.at(-1)!];
}

/** What singers will do otherwise than an agent has just written it: one remark of each kind, with the first note's. */
export async function remarksOnChanges(context: Context, song: Song, changes: readonly PatchEvent[]): Promise<Issue[]> {
  const remarks: Issue[] = [];
  for (const [track, notes] of sungIn(song, changes)) {
    const bank = bankOf(context, song, track);
    const asked = { track, ...(notes !== 'all' && { bars: barsOf(song, notes) }), ...(bank && { bank }) };
    const found = await lintLyrics(song, asked, context.lang());
    const own = found.filter(({ where }) => notes === 'all' || notes.has(where?.split('/note:')[1] ?? ''));
    for (const [first, ...others] of Map.groupBy(own, ({ code }) => code).values())
      remarks.push(
        others.length === 0
          ? first
          : {
              ...first,
              message: `${first.message} (${context.lang() === 'zh' ? '共' : 'notes:'} ${others.length + 1})`,
            },
      );
  }
  return remarks;
}
