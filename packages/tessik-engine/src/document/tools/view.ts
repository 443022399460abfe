/*
 * Renders a song for an agent in two forms at once, as lines of text and as JSON. `viewOf` goes
 * from the song's head through sections and tracks to clips, and lists single notes only when the
 * scope names tracks or bars; otherwise it just counts them. The small helpers above it format one
 * row each. The tool passes on only the text.
 */
import { type NoteRow, PROJECT_ROW, type Rows, type SectionRow, type TrackRow } from '@lumivane/core/music';
import Type from 'typebox';
import { oneLine, type Song, toolOf } from '../../engine/index.ts';
import { VOCAL_CAPABILITIES, type VocalCapabilities } from '../../singer/index.ts';
import { id, list, optional, pair } from '../schemas.ts';

/**
 * Bars are a first and a last one, both included. Giving either field, even an empty list of
 * tracks, switches the view to single notes.
 */
export interface Scope {
  trackIds?: string[];
  bars?: [number, number];
}

const NAMES = ['C', 'C#', 'D', 'D#', 'E', 'F', 'F#', 'G', 'G#', 'A', 'A#', 'B'];
/**
 * Pitch 60 gives index 0 and 60 / 12 - 1 = 4, so `C4`.
 */
const pitchName = (pitch: number) => `${NAMES[pitch % 12]}${Math.floor(pitch / 12) - 1}`;

/** Names come from files of others: in a prompt they are quoted, and stay on one line. */
const quoted = (name: string) => JSON.stringify(name.slice(0, 80));

const byBar = (a: { startBar: number }, b: { startBar: number }) => a.startBar - b.startBar;
/**
 * By bar, then onset, then pitch from low to high. A note without a pitch sorts as 0.
 */
const inTime = (a: NoteRow, b: NoteRow) =>
  a.bar - b.bar || a.onsetTickInBar - b.onsetTickInBar || (a.midiPitch ?? 0) - (b.midiPitch ?? 0);

/**
 * A note reads like `480+960 C4 v100 "la" #n1`: onset in the bar, length, pitch, velocity, lyric,
 * id. An `x` stands for a missing pitch.
 */
function noteText({ id: noteId, onsetTickInBar, durationTicks, midiPitch, velocity, lyric }: NoteRow): string {
  const pitch = midiPitch === undefined ? 'x' : pitchName(midiPitch);
  const words = lyric ? ` ${quoted(lyric.text)}` : '';
  return `${onsetTickInBar}+${durationTicks} ${pitch} v${velocity}${words} #${noteId}`;
}

function sectionText({
  id: sectionId,
  type,
  startBar,
  endBar,
  keySignature,
  targetEnergy,
  chordProgression,
}: SectionRow) {
  const key = keySignature ? `, ${keySignature.root} ${keySignature.scale}` : '';
  const energy = targetEnergy === undefined ? '' : `, energy ${targetEnergy}`;
  const chords = (chordProgression ?? []).map((chord) => `${chord.bar}:${chord.symbol || chord.roman}`).join(' ');
  // Type and chord symbols aren't quoted here, so the whole line goes through `oneLine`.
  return `  ${oneLine(`${type} #${sectionId}: bars ${startBar}-${endBar}${key}${energy}${chords ? `, chords ${chords}` : ''}`)}`;
}

/**
 * The song as an agent reads it: an overview, and the notes of the tracks or bars that it asks for. `singers` has what
 * those of some tracks can do.
 */
export function viewOf(
  song: Song,
  { trackIds, bars }: Scope = {},
  singers: Readonly<Record<string, VocalCapabilities>> = {},
) {
  const { metadata, timelineMap, trackOrder } = song.tables.project[PROJECT_ROW];
  const [from, to] = bars ?? [1, timelineMap.totalBars];
  const detailed = trackIds !== undefined || bars !== undefined;
  // A partial overlap is enough: with bars 5 to 8 asked for, a clip of bars 3 to 6 is shown. Its
  // notes outside the range are filtered out later.
  const touches = (clip: { startBar: number; endBar: number }) => clip.startBar <= to && clip.endBar >= from;
  const sections = Object.values(song.tables.sections).sort(byBar);
  const meters = timelineMap.meterChanges.map((one) => `${one.bar}:${one.numerator}/${one.denominator}`);
  const tempi = timelineMap.tempoAutomation.map((one) => `${one.position.bar}:${one.bpm}`);
  const lines = [
    `${quoted(metadata.title)}, version ${song.version}, ${timelineMap.totalBars} bars, ${metadata.ppq} ticks per quarter`,
    `meter ${meters.join(' ') || '1:4/4'}; tempo ${tempi.join(' ') || '1:120'}`,
    ...(sections.length > 0 ? ['sections', ...sections.map(sectionText)] : []),
  ];
  // Tracks keep the order of the song, not of the request, and ids that aren't in that order are
  // passed over.
  const wanted = trackOrder.filter((trackId) => !trackIds || trackIds.includes(trackId));
  const tracks: Record<string, unknown> = {};
  for (const trackId of wanted) {
    const track = song.tables.tracks[trackId] as TrackRow;
    const { id: _, ...strip } = song.tables.strips[trackId];
    const clips = song.rowsOf('clips', trackId).filter(touches).sort(byBar);
    // Unlike note clips, these aren't narrowed to the asked bars.
    const audioClips = song.rowsOf('audioClips', trackId).sort((a, b) => a.startTick - b.startTick);
    const notesOf = (clip: Rows['clips']) => {
      const notes = song.rowsOf('notes', clip.id);
      // Sorting and filtering are needed only where notes are listed; the overview uses just their
      // number.
      return detailed ? notes.filter((note) => note.bar >= from && note.bar <= to).sort(inTime) : notes;
    };
    const shown = clips.map((clip) => ({ clip, notes: notesOf(clip) }));
    const head = `track #${trackId} ${quoted(track.name)}, ${track.kind}${track.role ? `, ${quoted(track.role)}` : ''}`;
    lines.push(`${head}, ${strip.faderDb} dB${strip.mute ? ', muted' : ''}`);
    for (const { clip, notes } of shown) {
      const motif = clip.motifRef ? `, follows the motif ${quoted(clip.motifRef.motifId)}` : '';
      lines.push(`  clip #${clip.id}: bars ${clip.startBar}-${clip.endBar}, ${notes.length} notes${motif}`);
      if (!detailed) continue;
      // A set keeps the order of insertion, and the notes are sorted by now, so the bars come out
      // in time order and empty ones are missing.
      for (const bar of new Set(notes.map((note) => note.bar)))
        lines.push(
          `    ${bar}: ${notes
            .filter((note) => note.bar === bar)
            .map(noteText)
            .join('; ')}`,
        );
    }
    for (const clip of audioClips)
      lines.push(`  sound #${clip.id}: from tick ${clip.startTick}, ${quoted(clip.source.path)}`);
    // `notes` holds the rows in a detailed view and their number otherwise. Vocal tracks without
    // an entry in `singers` get the default capabilities.
    tracks[trackId] = {
      ...track,
      ...(track.kind === 'vocal' && { capabilities: singers[trackId] ?? VOCAL_CAPABILITIES }),
      strip,
      clips: shown.map(({ clip, notes }) => ({ ...clip, notes: detailed ? notes : notes.length })),
      audioClips,
    };
  }
  return {
    json: { ...metadata, version: song.version, timeline: timelineMap, sections, tracks },
    text: lines.join('\n'),
  };
}

export const viewTool = toolOf({
  name: 'tessik_get_ir_view',
  category: 'read',
  description: {
    zh: '读当前的歌：速度、拍号、段落、和弦、轨道和片段。给了 trackIds 或 bars 时也列出那里的音符和它们的编号。',
    en: 'Reads the song as it is: tempo, meter, sections, chords, tracks and clips. With trackIds or bars it also lists the notes there, with their ids.',
  },
  fields: {
    level: optional(Type.Literal('L0')),
    scope: optional(
      Type.Object({
        trackIds: optional(list(id)),
        bars: optional(pair(Type.Integer({ minimum: 1 }))),
      }),
    ),
  },
  run: (song, { scope }) => ({ text: viewOf(song, scope).text }),
});
