/*
 * Writes a short text of the song for an agent: a head line, then one line for each section and
 * each track, then what the current stage still lacks. Sections, tracks and notes come from
 * `factsOf`, the open checks from `missing`. Names are shortened and quoted, and the text is cut
 * at a fixed length.
 */
import { PROJECT_ROW, type Texts } from '@lumivane/core/music';
import { oneLine, type Song } from '../engine/index.ts';
import { factsOf } from './facts.ts';
import { missing } from './prompt.ts';
import { recordOf } from './record.ts';
import type { Production } from './status.ts';

/** Long enough for some forty tracks. */
const LONGEST = 6000;

/** Names come from files of others: in a prompt they are quoted, and stay on one line. */
const quoted = (name: string) => JSON.stringify(name.slice(0, 60));

/** Bars next to each other as one range. */
function rangesOf(clips: readonly { startBar: number; endBar: number }[]): string {
  const ranges: [number, number][] = [];
  // Sorted by start on a copy, so one look at the last range is enough.
  for (const { startBar, endBar } of clips.toSorted((a, b) => a.startBar - b.startBar)) {
    const last = ranges.at(-1);
    // Both ends are inclusive: clips at 1-4, 5-8 and 10-12 give `1-8 10-12`. The maximum keeps a
    // short clip inside a longer one from shrinking the range.
    if (last && startBar <= last[1] + 1) last[1] = Math.max(last[1], endBar);
    else ranges.push([startBar, endBar]);
  }
  return ranges.map(([from, to]) => `${from}-${to}`).join(' ');
}

/** The song as it is, in a few lines, and what its stage still lacks. */
export function compactText(song: Song, production: Production, lang: keyof Texts): string {
  const { metadata, timelineMap } = song.tables.project[PROJECT_ROW];
  const { sections, tracks, notesOf } = factsOf(song);
  const meters = timelineMap.meterChanges.map((one) => `${one.bar}:${one.numerator}/${one.denominator}`).join(' ');
  const tempi = timelineMap.tempoAutomation.map((one) => `${one.position.bar}:${one.bpm}`).join(' ');
  const lines = [
    lang === 'zh' ? '【工程现状·紧凑 L0】' : '[Project state · compact L0]',
    `${quoted(metadata.title)}, version ${song.version}, ${timelineMap.totalBars} bars, meter ${meters || '1:4/4'}, tempo ${tempi || '1:120'}`,
    ...sections.map(({ id, type, startBar, endBar, keySignature, targetEnergy }) => {
      const key = keySignature ? `, ${keySignature.root} ${keySignature.scale}` : '';
      return `${type} #${id} ${startBar}-${endBar}${key}${targetEnergy === undefined ? '' : `, energy ${targetEnergy}`}`;
    }),
    ...tracks.map((track) => {
      const { faderDb, mute } = song.tables.strips[track.id];
      const clips = song.rowsOf('clips', track.id);
      const sounds = song.rowsOf('audioClips', track.id).length;
      const parts = [
        `${track.kind} ${faderDb} dB${mute ? ' muted' : ''}`,
        ...(clips.length > 0 ? [`bars ${rangesOf(clips)}, ${notesOf(track).length} notes`] : []),
        ...(sounds > 0 ? [`${sounds} sounds`] : []),
      ];
      return `#${track.id} ${quoted(track.name)}: ${parts.join(', ')}`;
    }),
  ];
  const text = lines.map(oneLine).join('\n');
  // The cut may split a surrogate pair; `toWellFormed` replaces the half that is left, so the text
  // stays valid Unicode.
  const cut = text.length > LONGEST ? `${text.slice(0, LONGEST).toWellFormed()}…` : text;
  // Added after the cut, so a long song can't push the open checks out of the text.
  return recordOf(song) ? `${cut}\n${missing(song, production, lang)}`.trim() : cut;
}
