/*
 * Turns a song's tracks into the tree of objects that an AAF file consists of. `fileOf` first
 * makes the mobs of each distinct sound, then builds one slot per track whose clips point to those
 * masters, and joins them with a timecode slot in the top-level composition. Gains and pans become
 * effects wrapped around segments, from the clip outwards to the track. The result is a storage
 * tree, ready to be written as a container.
 */
import { randomUUID } from 'node:crypto';
import type { FrameRate } from '@lumivane/core/music';
import type { Storage } from './container.ts';
import { AMPLITUDE, COMBINER, dictionary, GAIN, metaDictionary, PAN, PANNING, SOUND } from './dictionary.ts';
import { clipOf, mob, newMobId, type Setting, type Sound, soundMobs, soundSlot, timeSlot, timeStamp } from './mobs.ts';
import { type AafObject, object, rootOf } from './objects.ts';
import { type Span, sequenceOf } from './sequence.ts';
import { ratioOf } from './values.ts';

export interface PlacedSound extends Span {
  sound: Sound;
  /** Its first frame that is heard. */
  offset: number;
  /**
   * A linear factor, where 1 leaves the sound as it is.
   */
  gain: number;
}

export interface AafTrack {
  name: string;
  /** Both channels of its sounds lie side by side. */
  isStereo: boolean;
  gain: number;
  /** From 0, left, to 1. */
  pan: number;
  clips: PlacedSound[];
}

export interface Composition extends Pick<Setting, 'title' | 'sampleRate' | 'isEmbedded'> {
  /** When the song's first sample sounds, in frames of this rate. */
  timecode: { rate: FrameRate; start: number };
  tracks: AafTrack[];
  /** Frames that it lasts at least. */
  length: number;
}

const PRODUCT = 'c7a7c2a5-6f0a-4a52-9d9e-2b4d6a1c0e11';
const INTERCHANGE = '0d011201-0100-0000-060e-2b3404010105';

/** Puts an effect with one value around a segment. */
function around(segment: AafObject, operation: string, parameter: string, value: number): AafObject {
  // The effect takes the length of the segment that it wraps, so wrapping moves nothing in time.
  // Operation and parameter must be ids that `dictionary` defines, since the file refers to them
  // by id.
  return object('OperationGroup', {
    Operation: operation,
    InputSegments: [segment],
    Parameters: [object('ConstantValue', { Value: ratioOf(value), Definition: parameter })],
    DataDefinition: SOUND,
    Length: segment.fields.Length,
  });
}

/**
 * Factors within a millionth of 1 get no effect, which keeps untouched clips plain.
 */
const louder = (segment: AafObject, gain: number) =>
  Math.abs(gain - 1) < 1e-6 ? segment : around(segment, GAIN, AMPLITUDE, gain);

/** A track's clips with its levels around them. */
function segmentOf(
  { clips, gain, pan, isStereo }: AafTrack,
  length: number,
  masters: ReadonlyMap<Sound, Buffer>,
): AafObject {
  const sequence = sequenceOf(clips, length, (clip) => {
    const { sound, offset } = clip;
    // A mono sound on a stereo track gives its one channel to both sides: `Math.min(2, 1)` is 1.
    const channel = (number: number) =>
      clipOf(masters.get(sound)!, Math.min(number, sound.channels), offset, clip.length);
    if (!isStereo) return louder(channel(1), clip.gain);
    // The order of the inputs decides the side: left first, then right.
    const both = { Operation: COMBINER, InputSegments: [channel(1), channel(2)] };
    return louder(object('OperationGroup', { ...both, DataDefinition: SOUND, Length: clip.length }), clip.gain);
  });
  // Pan lies inside and gain outside. A pan of exactly 0.5 is the middle and needs no effect.
  return louder(pan === 0.5 ? sequence : around(sequence, PANNING, PAN, pan), gain);
}

/**
 * The product id is the same in all files, while the generation id is new for each export.
 */
function maker(now: number[][]): AafObject {
  const version = [1, 0, 0, 0, 1];
  return object('Identification', {
    CompanyName: 'Lumivane',
    ProductName: 'Lumivane',
    ProductVersion: version,
    ProductVersionString: '1.0',
    ProductID: PRODUCT,
    Date: now,
    ToolkitVersion: version,
    Platform: process.platform,
    GenerationAUID: randomUUID(),
  });
}

/** The song as the objects of an AAF file. */
export function fileOf({ timecode, tracks, length: least, ...shared }: Composition): Storage {
  // Taken once, so that all objects of the file carry the same time.
  const now = timeStamp(new Date());
  const setting = { ...shared, frameRate: timecode.rate, now };
  const clips = tracks.flatMap((track) => track.clips);
  // The song reaches to the end of its last clip, but lasts at least the wanted length: a clip
  // from 900 for 300 frames stretches 1000 to 1200.
  const length = clips.reduce((last, { start, length }) => Math.max(last, start + length), least);
  // Clips that share a sound object share its mobs and its essence too. Sounds are told apart by
  // identity, so equal copies would be stored twice.
  const sounds = new Map(
    [...new Set(clips.map(({ sound }) => sound))].map((sound) => [sound, soundMobs(sound, setting)]),
  );
  const masters = new Map([...sounds].map(([sound, { master }]) => [sound, master]));
  // Slot id 1 belongs to the timecode, so the tracks' ids start at 2 while their own numbers start
  // at 1.
  const composed = tracks.map((track, index) =>
    soundSlot(index + 2, track.name, setting, segmentOf(track, length, masters), index + 1),
  );
  const song = mob('CompositionMob', setting, {
    id: newMobId(),
    name: setting.title,
    slots: [timeSlot(1, timecode.start, setting, length), ...composed],
    UsageCode: 'Usage_TopLevel',
  });
  const made = [...sounds.values()];
  const header = object('Header', {
    ByteOrder: 0x4949,
    LastModified: now,
    Content: object('ContentStorage', {
      Mobs: [...made.flatMap(({ mobs }) => mobs), song],
      EssenceData: made.flatMap(({ essence }) => essence),
    }),
    Dictionary: dictionary(),
    Version: [1, 1],
    IdentificationList: [maker(now)],
    ObjectModelVersion: 1,
    OperationalPattern: INTERCHANGE,
  });
  return rootOf(metaDictionary(), header);
}
