/*
 * Turns the tables of a song into two XML texts and a map that tells which sound files belong in
 * the archive under which names. It touches no disk: the caller supplies the sound formats and
 * packs the files. Elements are built as strings from the inside out, and ticks become
 * quarter-note beats through one shared rounding. Tracks, lanes and channels refer to each other
 * by id, so every id has to come from the same helper. The file map fills while the audio clips
 * are written, and is complete only after the lanes are built.
 */
import { extname } from 'node:path';
import {
  type AudioClipRow,
  audioClipEndTick,
  barStartTick,
  buildBarMap,
  MASTER,
  PROJECT_ROW,
  type StripRow,
  secondsAt,
  type Tables,
  tempoSegments,
  tickOf,
} from '@lumivane/core/music';

type Attributes = Record<string, string | number | boolean | undefined>;

/**
 * Removes the control characters that XML 1.0 forbids but keeps tab, line feed and carriage
 * return. Markup characters become numeric references: `&` is written as `&#38;`.
 */
const escaped = (value: string) =>
  value
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, '')
    .replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

/** An XML element; children are written as they stand. */
function tag(name: string, attributes: Attributes = {}, ...children: string[]): string {
  // Only `undefined` drops an attribute; `false` and 0 are written out.
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${escaped(String(value))}"`)
    .join('');
  const inside = children.join('');
  return inside === '' ? `<${name}${written}/>` : `<${name}${written}>${inside}</${name}>`;
}

/** Ids in XML are names, which have no blanks. */
const idOf = (kind: string, id: string) =>
  `${kind}-${id.replace(/[^\w-]/g, (character) => `.${character.charCodeAt(0).toString(16)}.`)}`;

/** How a sound file is stored. */
export interface SoundFormat {
  channels: number;
  sampleRate: number;
}

export interface DawProject {
  project: string;
  metadata: string;
  /** Names in the archive, by the paths that the song has for them. */
  files: Map<string, string>;
}

/** The song as DAWproject: tempo, meters, sections, tracks with levels, notes and recordings. No effects. */
export function dawProjectOf(tables: Tables, formats: ReadonlyMap<string, SoundFormat> = new Map()): DawProject {
  const { metadata, timelineMap, trackOrder } = tables.project[PROJECT_ROW];
  const { ppq } = metadata;
  const bars = buildBarMap(timelineMap, ppq);
  const segments = tempoSegments(timelineMap, bars);
  // Six decimals are kept, so at 960 ticks a quarter 900 ticks give 0.9375 and 320 give 0.333333.
  const beats = (tick: number) => Math.round((tick / ppq) * 1e6) / 1e6;
  const files = new Map<string, string>();
  // A path keeps the name it got first, so a recording used by many clips is stored once. The
  // running number keeps files of the same name from different folders apart: the first,
  // `x/A.WAV`, becomes `audio/1.wav`.
  const fileFor = (path: string): string => {
    let name = files.get(path);
    if (name === undefined) {
      name = `audio/${files.size + 1}${extname(path).toLowerCase()}`;
      files.set(path, name);
    }
    return name;
  };

  // A track without a strip gets a centred fader at 0 dB. An output that names no bus goes to the
  // master, and the master itself has no destination. Pan moves from -1..1 to 0..1, so -0.5
  // becomes 0.25. Decibels become a linear factor: -6 gives 0.501187, and +12 gives 3.981072, just
  // below the stated maximum of 4.
  const channel = (strip: StripRow | undefined, role: 'regular' | 'master' | 'effect', id: string) => {
    const { faderDb = 0, pan = 0, mute = false, solo = false, output } = strip ?? {};
    const bus = typeof output === 'object' ? output.bus : MASTER;
    const destination = role === 'master' ? undefined : idOf('channel', bus);
    return tag(
      'Channel',
      { id: idOf('channel', id), audioChannels: 2, role, solo, destination },
      tag('Mute', { id: idOf('mute', id), name: 'Mute', value: mute }),
      tag('Pan', { id: idOf('pan', id), name: 'Pan', unit: 'normalized', min: 0, max: 1, value: (pan + 1) / 2 }),
      tag('Volume', {
        id: idOf('volume', id),
        name: 'Volume',
        unit: 'linear',
        min: 0,
        max: 4,
        value: Math.round(10 ** (faderDb / 20) * 1e6) / 1e6,
      }),
    );
  };

  // An id in the order that has no track row is passed over.
  const tracks = trackOrder.flatMap((id) => tables.tracks[id] ?? []);
  const buses = Object.values(tables.strips).filter(({ kind }) => kind === 'aux');
  const structure = [
    ...tracks.map(({ id, name, kind }) => {
      const contentType = kind === 'audio' ? 'audio' : 'notes';
      return tag(
        'Track',
        { id: idOf('track', id), name, contentType, loaded: true },
        channel(tables.strips[id], 'regular', id),
      );
    }),
    ...buses.map((strip) => {
      const fields = { id: idOf('track', strip.id), name: strip.name ?? strip.id, contentType: 'audio', loaded: true };
      return tag('Track', fields, channel(strip, 'effect', strip.id));
    }),
    tag(
      'Track',
      { id: idOf('track', MASTER), name: 'Master', contentType: 'audio notes', loaded: true },
      channel(tables.strips[MASTER], 'master', MASTER),
    ),
  ];

  // Note times count from the start of their clip, not of the song. Notes without a pitch are left
  // out.
  const noteClips = (trackId: string) =>
    Object.values(tables.clips)
      .filter((clip) => clip.trackId === trackId)
      .sort((a, b) => a.startBar - b.startBar)
      .map(({ id, startBar, endBar }) => {
        const start = barStartTick(bars, startBar);
        const notes = Object.values(tables.notes).filter((note) => note.clipId === id && note.midiPitch !== undefined);
        const written = notes.map(({ bar, onsetTickInBar, durationTicks, midiPitch, velocity }) =>
          tag('Note', {
            time: beats(barStartTick(bars, bar) + onsetTickInBar - start),
            duration: beats(durationTicks),
            channel: 0,
            key: midiPitch,
            vel: Math.round((velocity / 127) * 1000) / 1000,
          }),
        );
        // `endBar` belongs to the clip, hence the bar after it marks the end: bars 2 to 2 in 4/4
        // last 4 beats.
        const duration = beats(barStartTick(bars, endBar + 1) - start);
        return tag('Clip', { time: beats(start), duration, playStart: 0 }, tag('Notes', {}, ...written));
      });

  /** A clip for each piece of a take that is heard. */
  const heardOf = (clip: AudioClipRow): AudioClipRow[] => {
    // A clip that follows the tempo is kept whole, whatever its comp says.
    if (clip.loopMode?.followTempo) return [clip];
    const takes = new Map((clip.takes ?? []).map((take) => [take.id, take]));
    const comp = (clip.comp ?? []).toSorted((a, b) => a.tick - b.tick);
    const clipEnd = audioClipEndTick(clip, segments, ppq);
    const secondsBetween = (from: number, to: number) => secondsAt(segments, to, ppq) - secondsAt(segments, from, ppq);
    // Each comp point holds until the next one, and the last until the clip ends. With a clip from
    // 960 to 3360 and points at 960 and 1920, the pieces are 960 to 1920 and 1920 to 3360.
    const pieces = comp.flatMap(({ tick, takeId }, index): AudioClipRow[] => {
      const take = takes.get(takeId);
      // The first piece reaches back to the start of the clip even if its point comes later, so
      // the beginning has a take.
      const startTick = index === 0 ? clip.startTick : Math.max(clip.startTick, tick);
      const endTick = Math.min(clipEnd, comp[index + 1]?.tick ?? clipEnd);
      // Leaves out points that name an unknown take, and pieces with no length inside the clip,
      // such as the first of two points at one tick.
      if (!take || endTick <= startTick) return [];
      const { path, sampleRate } = take;
      // Goes as far into the take as the song has moved since the take began. At 150 bpm, 960
      // ticks are 0.4 s, or 17640 samples at 44100 Hz. The time comes from the tempo map, so a
      // tempo change in between counts too.
      const offsetSamples = take.offsetSamples + secondsBetween(take.startTick, startTick) * sampleRate;
      const lengthSamples = secondsBetween(startTick, endTick) * sampleRate;
      return [{ ...clip, startTick, offsetSamples, lengthSamples, source: { path, sampleRate } }];
    });
    // Without a comp, or when no piece is left, the clip plays its own source.
    return pieces.length > 0 ? pieces : [clip];
  };

  const audioClip = (clip: AudioClipRow): string => {
    const { startTick, offsetSamples, lengthSamples, source, loopMode } = clip;
    const end = audioClipEndTick(clip, segments, ppq);
    // Sample counts belong to the rate of the source, not to a rate of the song.
    const offset = offsetSamples / source.sampleRate;
    const seconds = lengthSamples / source.sampleRate;
    const place = { time: beats(startTick), duration: beats(end - startTick) };
    // The duration runs from the start of the file to the end of the part in use, because
    // `playStart` is counted from there too. A file of unknown format is taken as stereo at the
    // rate of its source.
    const audio = tag(
      'Audio',
      {
        algorithm: loopMode?.followTempo ? 'stretch' : 'raw',
        duration: offset + seconds,
        ...(formats.get(source.path) ?? { channels: 2, sampleRate: source.sampleRate }),
      },
      tag('File', { path: fileFor(source.path) }),
    );
    if (!loopMode?.followTempo) return tag('Clip', { ...place, contentTimeUnit: 'seconds', playStart: offset }, audio);
    // For a stretched clip the content is measured in beats at its own tempo. An offset of 0.5 s
    // and a length of 1.5 s at 120 bpm give `whole` = 4 and `playStart` = 1. The factor `ppq` only
    // cancels the division inside `beats`.
    const whole = beats(((offset + seconds) * loopMode.sourceBpm * ppq) / 60);
    const playStart = beats((offset * loopMode.sourceBpm * ppq) / 60);
    // Two points are enough for a constant tempo: they lay the seconds of the file on a straight
    // line of beats.
    const warps = tag(
      'Warps',
      { timeUnit: 'beats', contentTimeUnit: 'seconds' },
      audio,
      tag('Warp', { time: 0, contentTime: 0 }),
      tag('Warp', { time: whole, contentTime: offset + seconds }),
    );
    return tag('Clip', { ...place, contentTimeUnit: 'beats', playStart }, warps);
  };

  const lanes = tracks.map(({ id, kind }) => {
    const sounds = Object.values(tables.audioClips).filter(({ trackId }) => trackId === id);
    // Sorted after the split, since one clip may yield several pieces.
    const heard = sounds.flatMap(heardOf).sort((a, b) => a.startTick - b.startTick);
    const clips = kind === 'audio' ? heard.map(audioClip) : noteClips(id);
    return tag('Lanes', { track: idOf('track', id) }, tag('Clips', {}, ...clips));
  });
  const markers = Object.values(tables.sections)
    .sort((a, b) => a.startBar - b.startBar)
    .map(({ type, startBar }) => tag('Marker', { time: beats(barStartTick(bars, startBar)), name: type }));
  const tempos = timelineMap.tempoAutomation.map(({ position, bpm, curve }) =>
    tag('RealPoint', {
      time: beats(tickOf(bars, position)),
      value: bpm,
      interpolation: curve === 'linear' ? 'linear' : 'hold',
    }),
  );
  const meters = bars.meters.map(({ bar, numerator, denominator }) =>
    tag('TimeSignaturePoint', { time: beats(barStartTick(bars, bar)), numerator, denominator }),
  );
  // The transport shows the first meter and the starting tempo; later changes are in the
  // automation below. There has to be at least one meter and one tempo segment.
  const [{ numerator, denominator }] = bars.meters;
  const head = '<?xml version="1.0" encoding="UTF-8"?>\n';
  const project = tag(
    'Project',
    { version: '1.0' },
    tag('Application', { name: 'Lumivane', version: '1.0' }),
    tag(
      'Transport',
      {},
      tag('Tempo', { id: 'tempo', name: 'Tempo', unit: 'bpm', min: 20, max: 400, value: segments[0].from }),
      tag('TimeSignature', { id: 'meter', numerator, denominator }),
    ),
    tag('Structure', {}, ...structure),
    tag(
      'Arrangement',
      { id: 'arrangement' },
      tag('Lanes', { timeUnit: 'beats' }, ...lanes),
      ...(markers.length > 0 ? [tag('Markers', { timeUnit: 'beats' }, ...markers)] : []),
      tag('TempoAutomation', { timeUnit: 'beats', unit: 'bpm' }, tag('Target', { parameter: 'tempo' }), ...tempos),
      tag('TimeSignatureAutomation', { timeUnit: 'beats' }, tag('Target', { parameter: 'meter' }), ...meters),
    ),
  );
  // `tag` escapes attributes but not children, so the title is escaped here.
  return {
    project: head + project,
    metadata: head + tag('MetaData', {}, tag('Title', {}, escaped(metadata.title))),
    files,
  };
}
