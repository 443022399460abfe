/*
 * Turns the song's tables into the bytes of a MIDI file. Events are first collected with absolute
 * ticks, in whatever order they are found; inOrder then sorts the events of a track and converts
 * them to the distances the format stores. Tempo and meters go to a first track of their own, and
 * audio tracks are left out. Channels are handed out by a counter that lives for one file, so a
 * track must ask for its place just once.
 */
import {
  barStartTick,
  buildBarMap,
  PROJECT_ROW,
  type Tables,
  type TrackRow,
  tempoSegments,
  tempoSteps,
  valueAtTick,
} from '@lumivane/core/music';
import { type MidiEvent, writeMidi } from 'midi-file';
import { isKit } from '../samplers/index.ts';
import { choosePreset, controllerOf, DRUMS, type Locate, programOf, readPresets } from '../sound/index.ts';

/**
 * An event at its absolute tick. At the same tick names, meters and ports have order 0, programs
 * and tempos 1, note ends 2, controllers 3, lyrics 4 and note starts 5.
 */
interface Placed {
  tick: number;
  /** Of one tick, what ends goes before what begins. */
  order: number;
  /**
   * The distance to the event before is only known after sorting.
   */
  event: Omit<MidiEvent, 'deltaTime'>;
}

/**
 * The cast switches off the type check of the event's fields, so a misspelt one won't be noticed
 * by the compiler.
 */
const placed = (tick: number, order: number, event: Record<string, unknown>): Placed => ({
  tick,
  order,
  event: event as unknown as Omit<MidiEvent, 'deltaTime'>,
});

function inOrder(events: Placed[]): MidiEvent[] {
  let last = 0;
  // A key struck again at the tick where it ends must be released first, or the release would
  // silence the new note.
  const sorted = events.toSorted((a, b) => a.tick - b.tick || a.order - b.order);
  const written = sorted.map(({ tick, event }) => {
    // Ticks 0, 480 and 480 become distances 0, 480 and 0.
    const deltaTime = tick - last;
    last = tick;
    return { ...event, deltaTime } as MidiEvent;
  });
  return [...written, { deltaTime: 0, meta: true, type: 'endOfTrack' } as MidiEvent];
}

/** The text events of MIDI files are bytes; UTF-8 is what programs of today read. */
const bytesOf = (text: string) => Buffer.from(text, 'utf8').toString('latin1');

interface Place {
  port: number;
  channel: number;
}

/**
 * Counted from zero: it is the channel General MIDI calls 10.
 */
const DRUM_CHANNEL = 9;
const MELODIC = Array.from({ length: 16 }, (_, channel) => channel).filter((channel) => channel !== DRUM_CHANNEL);

/** A channel for each track, since each has a program of its own: past the fifteenth on another port. */
function channels(): (program: number, isDrums: boolean) => Place {
  // Drum programs in order of appearance; the index is the port. Tracks with the same drum program
  // share one place, unlike melodic tracks.
  const kits: number[] = [];
  let melodic = 0;
  return (program, isDrums) => {
    if (!isDrums) {
      // The fifteenth melodic track, index 14, gets port 0 and channel 15; the next one gets port
      // 1 and channel 0.
      const index = melodic++;
      return { port: Math.floor(index / MELODIC.length), channel: MELODIC[index % MELODIC.length] };
    }
    if (!kits.includes(program)) kits.push(program);
    return { port: kits.indexOf(program), channel: DRUM_CHANNEL };
  };
}

/** The song as a MIDI file (format 1): tempo and meters, then each track with its notes, lyrics and controllers. */
export function midiFile(tables: Tables, locate: Locate): Uint8Array {
  const { metadata, timelineMap, trackOrder } = tables.project[PROJECT_ROW];
  const bars = buildBarMap(timelineMap, metadata.ppq);
  // The first tick after the last bar, used as an exclusive bound for tempo and controllers.
  const end = barStartTick(bars, bars.totalBars + 1);
  const conductor: Placed[] = [placed(0, 0, { meta: true, type: 'trackName', text: bytesOf(metadata.title) })];
  for (const { bar, numerator, denominator } of bars.meters) {
    conductor.push(
      placed(barStartTick(bars, bar), 0, {
        meta: true,
        type: 'timeSignature',
        numerator,
        denominator,
        metronome: 24,
        thirtyseconds: 8,
      }),
    );
  }
  const { ppq } = metadata;
  // A tempo event holds until the next, so a ramp has to be written as a row of small steps.
  for (const { tick, bpm } of tempoSteps(tempoSegments(timelineMap, bars), end, ppq)) {
    // 120 bpm become 500000 microseconds.
    const microsecondsPerBeat = Math.round(60_000_000 / bpm);
    conductor.push(placed(Math.round(tick), 1, { meta: true, type: 'setTempo', microsecondsPerBeat }));
  }

  const presets = readPresets();
  // Shared by the tracks below; one made for each track would give them all the same channel.
  const channelFor = channels();
  const tracks = trackOrder
    .map((id) => tables.tracks[id])
    .filter((track) => track && track.kind !== 'audio')
    .map((track) => {
      const preset = choosePreset(presets, programOf(track.instrument));
      const { kind, instrument } = track;
      // Undefined for tracks without an instrument, which the bank of the preset then decides. A
      // plain false stays false, so a sampled instrument that is no kit gets a melodic channel
      // whatever the preset says.
      const sampled = kind === 'instrument' && instrument ? isKit(instrument, locate) : undefined;
      // General MIDI knows no such kit: its standard one has the same drums on the same keys.
      const program = sampled ? 0 : (preset?.program ?? 0);
      const isDrums = sampled ?? (kind === 'instrument' && preset?.bank === DRUMS);
      return inOrder(trackEvents(tables, track, channelFor(program, isDrums), program));
    });
  // One more for the track with tempo and meters.
  const header = { format: 1 as const, numTracks: tracks.length + 1, ticksPerBeat: metadata.ppq };
  return Uint8Array.from(writeMidi({ header, tracks: [inOrder(conductor), ...tracks] }));

  function trackEvents(all: Tables, track: TrackRow, { port, channel }: Place, programNumber: number): Placed[] {
    const events = [
      placed(0, 0, { meta: true, type: 'trackName', text: bytesOf(track.name) }),
      ...(port > 0 ? [placed(0, 0, { meta: true, type: 'portPrefix', port })] : []),
      placed(0, 1, { type: 'programChange', channel, programNumber }),
    ];
    for (const note of Object.values(all.notes)) {
      // Notes know their clip, not their track. One whose clip is gone is left out.
      if (all.clips[note.clipId]?.trackId !== track.id) continue;
      const tick = barStartTick(bars, note.bar) + note.onsetTickInBar;
      // Written before the pitch is checked, so a sung syllable without a pitch still keeps its
      // text.
      if (note.lyric?.text)
        events.push(placed(tick, 4, { meta: true, type: 'lyrics', text: bytesOf(note.lyric.text) }));
      if (note.midiPitch === undefined) continue;
      const key = { channel, noteNumber: note.midiPitch };
      events.push(placed(tick, 5, { type: 'noteOn', ...key, velocity: note.velocity }));
      events.push(placed(tick + note.durationTicks, 2, { type: 'noteOff', ...key, velocity: 0 }));
    }
    return [...events, ...controllerEvents(all, track.id, channel)];
  }

  // Samples the track's lanes at even steps and writes a value only where it changes.
  function controllerEvents(all: Tables, trackId: string, channel: number): Placed[] {
    const events: Placed[] = [];
    for (const { id, target, off } of Object.values(all.lanes)) {
      if (off || target.kind !== 'controller' || target.trackId !== trackId) continue;
      const controller = controllerOf(target.controller);
      if (!controller) continue;
      // The points come from a table that promises no order in time, so they are sorted here.
      const points = Object.values(all.controlPoints)
        .filter(({ laneId }) => laneId === id)
        .toSorted((a, b) => a.tick - b.tick);
      // NaN means that nothing was written yet. Until then a value equal to the default is
      // skipped; later it is written like any other, so that a lane returns to its default in a
      // gap.
      let last = Number.NaN;
      // Thirty-two values for each beat are as smooth as synthesisers are.
      for (let tick = 0; tick < end; tick += ppq / 32) {
        // Where the lane has no value the controller's default stands in.
        const value = Math.round(valueAtTick(points, tick) ?? controller.default);
        if (value === last || (Number.isNaN(last) && value === controller.default)) continue;
        last = value;
        // Pitch bend and aftertouch have MIDI messages of their own; the rest go out under their
        // controller number.
        if (target.controller === 'pitch_bend') events.push(placed(tick, 3, { type: 'pitchBend', channel, value }));
        else if (controller.number === undefined)
          events.push(placed(tick, 3, { type: 'channelAftertouch', channel, amount: value }));
        else events.push(placed(tick, 3, { type: 'controller', channel, controllerType: controller.number, value }));
      }
    }
    return events;
  }
}
