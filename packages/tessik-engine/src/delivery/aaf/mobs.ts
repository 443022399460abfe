import { randomBytes } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import { FRAME_RATES, type FrameRate } from '@lumivane/core/music';
import { AAF_CONTAINER, SOUND, TIMECODE } from './dictionary.ts';
import { type AafObject, object } from './objects.ts';
import type { WavFile } from './wav-file.ts';

export interface Sound extends WavFile {
  name: string;
}

/** What all objects of one file share. */
export interface Setting {
  title: string;
  sampleRate: number;
  frameRate: FrameRate;
  /** When the file was made, as it is stored. */
  now: number[][];
  /** Sounds within the file; otherwise it tells where they lie. */
  isEmbedded: boolean;
}

const NOBODY = Buffer.alloc(32);

export const newMobId = (): Buffer =>
  Buffer.concat([Buffer.from('060a2b340101010501010f1013000000', 'hex'), randomBytes(16)]);

export function timeStamp(date: Date): number[][] {
  const time = [date.getUTCHours(), date.getUTCMinutes(), date.getUTCSeconds()];
  return [
    [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()],
    [...time, Math.floor(date.getUTCMilliseconds() / 10)],
  ];
}

/** A stretch of a channel of something else. */
export const clipOf = (id: Buffer, channel: number, start: number, length: number): AafObject =>
  object('SourceClip', {
    StartTime: start,
    SourceID: id,
    SourceMobSlotID: channel,
    DataDefinition: SOUND,
    Length: length,
  });

/** Texts end at the first zero, and their size is a number of 16 bits. */
const shown = (name: string) => name.replace(/[\u0000-\u001f]+/g, ' ').slice(0, 500);

/** Something with tracks: a sound's file, or the song. */
export const mob = (
  is: string,
  { now }: Setting,
  { id, name, slots, ...more }: { id: Buffer; name: string; slots: AafObject[] } & AafObject['fields'],
): AafObject =>
  object(is, {
    ...(more as AafObject['fields']),
    MobID: id,
    Name: shown(name),
    Slots: slots,
    LastModified: now,
    CreationTime: now,
  });

const slot = (id: number, name: string, rate: number[], segment: AafObject, track: number) =>
  object('TimelineMobSlot', {
    EditRate: rate,
    Origin: 0,
    SlotID: id,
    SlotName: shown(name),
    Segment: segment,
    PhysicalTrackNumber: track,
  });

export const soundSlot = (
  id: number,
  name: string,
  { sampleRate }: Setting,
  segment: AafObject,
  track = id,
): AafObject => slot(id, name, [sampleRate, 1], segment, track);

/** A track that tells the time, for so many frames of sound. */
export function timeSlot(id: number, start: number, { frameRate, sampleRate }: Setting, frames: number): AafObject {
  const { count, ntsc, drop = false }: { count: number; ntsc?: boolean; drop?: boolean } = FRAME_RATES[frameRate];
  const [images, seconds] = ntsc ? [count * 1000, 1001] : [count, 1];
  const clock = object('Timecode', {
    Start: start,
    FPS: count,
    Drop: drop,
    DataDefinition: TIMECODE,
    Length: Math.ceil((frames * images) / seconds / sampleRate),
  });
  return slot(id, 'TC1', [images, seconds], clock, 1);
}

/** A sound as three things: the tape it comes from, its file, and what clips refer to. */
export function soundMobs(sound: Sound, setting: Setting): { master: Buffer; mobs: AafObject[]; essence: AafObject[] } {
  const { name, path, bytes, frames, channels, summary } = sound;
  const { isEmbedded, sampleRate, title } = setting;
  const [tape, file, master] = [newMobId(), newMobId(), newMobId()];
  const wave = object('WAVEDescriptor', {
    Summary: summary,
    SampleRate: [sampleRate, 1],
    Length: frames,
    ContainerFormat: AAF_CONTAINER,
    ...(!isEmbedded && { Locator: [object('NetworkLocator', { URLString: pathToFileURL(path).href })] }),
  });
  const whole = (id: Buffer, channel: number) => clipOf(id, channel, 0, frames);
  const mobs = [
    mob('SourceMob', setting, {
      id: tape,
      name: title,
      slots: [soundSlot(1, 'A1', setting, whole(NOBODY, 0)), timeSlot(2, 0, setting, frames)],
      EssenceDescription: object('TapeDescriptor'),
    }),
    mob('SourceMob', setting, {
      id: file,
      name,
      slots: [soundSlot(1, 'A1', setting, whole(tape, 1))],
      EssenceDescription: wave,
    }),
    mob('MasterMob', setting, {
      id: master,
      name,
      slots: Array.from({ length: channels }, (_, index) =>
        soundSlot(index + 1, `A${index + 1}`, setting, whole(file, 1)),
      ),
    }),
  ];
  return { master, mobs, essence: isEmbedded ? [object('EssenceData', { MobID: file, Data: { path, bytes } })] : [] };
}
