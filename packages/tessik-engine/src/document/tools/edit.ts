/*
 * Turns what an agent asks for into lists of commands and hands each list to `song.transact` in a
 * single call. The edit tool takes the commands as given and sends them through `withSound` first.
 * The bar clip tool wraps its arguments into one command, and the blueprint tool derives its
 * commands by comparing the wanted outline with the song's tables. The edit and blueprint tools
 * answer through the same summary, built from the commit and the version that `transact` returns.
 */
import { type Command, type Commit, PROJECT_ROW, type RowName, type Transacted } from '@lumivane/core/music';
import Type from 'typebox';
import { oneOf, type Song, signaturesOf, toolOf } from '../../engine/index.ts';
import { commandNames, schemaOf } from '../commands/index.ts';
import {
  bar,
  barClip,
  bars,
  chords,
  each,
  effectNode,
  flow,
  id,
  instrument,
  list,
  lyric,
  meterChange,
  optional,
  points,
  record,
  sectionFields,
  sidechain,
  target,
  tempo,
  text,
  trackFields,
  transforms,
  vocalMode,
} from '../schemas.ts';

/**
 * A null commit means that nothing changed, and gives an empty list here, so callers need no check
 * of their own.
 */
const isNew = (commit: Commit | null): RowName[] => commit?.outputs.flatMap((output) => output.created) ?? [];

/** What an agent needs to know of its edit: notes are counted, all else is named. */
function told({ commit, version }: Transacted) {
  const created = isNew(commit);
  // Only the number of notes goes into the answer, under `createdNotes`, and that key is left out
  // when it would be 0.
  const notes = created.filter((row) => row.table === 'notes').length;
  return {
    ok: true,
    version,
    changed: commit !== null,
    created: created.filter((row) => row.table !== 'notes'),
    ...(notes > 0 && { createdNotes: notes }),
    issues: commit?.issues ?? [],
  };
}

/** The larger ones first, since they hold others. */
const shapes = {
  Bars: bars,
  Instrument: instrument,
  Effect: effectNode,
  Sidechain: sidechain,
  Target: target,
  Points: points,
  Chords: chords,
  SectionType: sectionFields.type,
  Transforms: transforms,
  Lyric: lyric,
  Flow: flow,
  VocalMode: vocalMode,
};
/**
 * Built once when the module loads and put into both descriptions, so the command list that an
 * agent reads comes from the same names that `cmd` is checked against.
 */
const signatures = signaturesOf(commandNames.map(schemaOf), shapes);

/**
 * The field schema fixes only `cmd` and lets every other property through, which is why `run` has
 * to cast the list to `Command[]`.
 */
export const editTool = toolOf({
  name: 'tessik_edit',
  category: 'edit',
  description: {
    zh: `按顺序做一串修改：全部成功，或者什么都不改；用户一次就能撤销。小节从 1 数起，四分音符 960 tick。命令（? 可以不给）：\n${signatures}`,
    en: `Makes a list of changes in order: all of them or none, and one step of undo for the user. Bars count from 1, a quarter note has 960 ticks. Commands (? may be left out):\n${signatures}`,
  },
  fields: {
    commands: list(Type.Object({ cmd: oneOf(...commandNames) }, { additionalProperties: true }), { minItems: 1 }),
    label: optional(text),
  },
  async run(song, { commands, label }, { actor, signal, label: name }) {
    // This has to finish before the transaction starts: what gets committed is the list that it
    // returns, not the one that came in.
    const ready = await song.withSound(commands as unknown as Command[], { actor, signal });
    // With `||` an empty label falls back to the label from the context too, not just a missing
    // one.
    return told(song.transact(ready, { actor, label: label || name }));
  },
});

export const writeBarClipTool = toolOf({
  name: 'tessik_write_bar_clip',
  category: 'edit',
  description: {
    zh: '在一条轨上写一个片段的全部音符。同样小节的片段会被换掉内容；和别的片段重叠会被拒绝。onsetTickInBar 从小节开头算起，四分音符 960 tick；跨小节的音每小节一段，用同一个 tie 连起来。',
    en: 'Writes all notes of one clip on a track. A clip of the same bars gets the new content; overlapping another clip is refused. onsetTickInBar counts from the start of the bar, a quarter note has 960 ticks; a note that crosses a bar line is one piece per bar with the same tie.',
  },
  fields: barClip,
  run(song, args, { actor, label }) {
    const command = { cmd: 'writeBarClip', ...(args as object) } as Command;
    const { commit, version } = song.transact([command], { actor, label });
    // `transact` doesn't hand back the clip, so it is looked up afterwards by track and exact
    // bars. The same search finds a clip that was there before and one that was just made.
    const clip = song
      .rowsOf('clips', args.trackId)
      .find((one) => one.startBar === args.startBar && one.endBar === args.endBar);
    return { ok: true, version, clipId: clip?.id, issues: commit?.issues ?? [] };
  },
});

/**
 * The order of the keys matters. The spread makes all section fields optional, and the three keys
 * after it override that, so type and bars must be given even when a section is only changed.
 */
const sectionChange = record({
  id: optional(id),
  ...each(sectionFields, optional),
  type: sectionFields.type,
  startBar: bar,
  endBar: bar,
});
const newTrack = record({ name: text, role: optional(text), kind: trackFields.kind });

/**
 * The arguments as `blueprintCommands` reads them. An undefined field means that this part of the
 * song is to be left alone.
 */
interface Blueprint {
  title?: string;
  primaryLanguage?: string;
  totalBars?: number;
  bpm?: number;
  meter?: { bar: number; numerator: number; denominator: number }[];
  sections?: (Extract<Command, { cmd: 'addSection' }>['section'] & { id?: string })[];
  tracks?: { name: string; role?: string; kind: 'audio' | 'instrument' | 'vocal' }[];
}

/** The commands by which a song gets its outline. What is not named stays as it is. */
function blueprintCommands(song: Song, wanted: Blueprint): Command[] {
  // The present meters and tempo points are needed because `setMeters` and `setTempo` are given
  // whole lists, into which the wanted values are merged below.
  const { timelineMap } = song.tables.project[PROJECT_ROW];
  const { title, primaryLanguage, totalBars, bpm, meter, sections = [], tracks = [] } = wanted;
  const commands: Command[] = [];
  // The test is for undefined, so an empty title is still sent as a change.
  if (title !== undefined || primaryLanguage !== undefined)
    commands.push({
      cmd: 'setMetadata',
      ...(title !== undefined && { title }),
      ...(primaryLanguage !== undefined && { primaryLanguage }),
    });
  // A given change takes the place of the one at the same bar, and the rest are kept. With changes
  // at bars 1 and 9 in the song and 9 and 17 given, the list holds the old 1 and the new 9 and 17.
  // An empty list does nothing.
  if (meter?.length) {
    const given = new Set(meter.map((change) => change.bar));
    const others = timelineMap.meterChanges.filter((change) => !given.has(change.bar));
    commands.push({ cmd: 'setMeters', changes: [...others, ...meter] });
  }
  // Only the first tempo point gets the new value. With 120 at bar 1 and 90 at bar 17, a bpm of
  // 100 gives 100 and 90. A song without points gets one at bar 1.
  if (bpm !== undefined) {
    const [first, ...others] = timelineMap.tempoAutomation;
    commands.push({ cmd: 'setTempo', points: [{ ...(first ?? { position: { bar: 1 } }), bpm }, ...others] });
  }
  // An id that the song knows leads to an update. An unknown id is kept for the new section, and
  // without an id the key is left out. The lookup sees the song as it was before any of these
  // commands ran.
  for (const { id: sectionId, ...section } of sections)
    commands.push(
      sectionId !== undefined && song.tables.sections[sectionId]
        ? { cmd: 'updateSection', sectionId, ...section }
        : { cmd: 'addSection', section: { ...section, ...(sectionId !== undefined && { id: sectionId }) } },
    );
  for (const track of tracks) commands.push({ cmd: 'addTrack', track });
  if (totalBars !== undefined) commands.push({ cmd: 'setTotalBars', totalBars });
  return commands;
}

export const blueprintTool = toolOf({
  name: 'tessik_set_blueprint',
  category: 'edit',
  description: {
    zh: '定下歌的骨架：标题、歌词语言、总小节数、速度、拍号、段落和新轨道。没给的保持原样；段落带 id 就是修改已有的，轨道总是新建。',
    en: 'Sets the outline of the song: title, language of the lyrics, number of bars, tempo, meter, sections and new tracks. What is left out stays as it is; a section with an id changes that one, tracks are always new.',
  },
  fields: {
    title: optional(text),
    primaryLanguage: optional(text),
    totalBars: optional(bar),
    bpm: optional(tempo),
    meter: optional(list(meterChange)),
    sections: optional(list(sectionChange)),
    tracks: optional(list(newTrack)),
  },
  run(song, args, { actor, label }) {
    return told(song.transact(blueprintCommands(song, args as Blueprint), { actor, label }));
  },
});
